import { type BoundedGitOutput, joinOutputs } from "./bounded-output.ts";
import { renderGitDiff } from "./diff.ts";
import { checkOptionalPath, inspect, resolveRevision, splitRecords } from "./inspect.ts";

const commitFormat = "--format=commit %H%nAuthor: %an <%ae>%nDate: %aI%n%n%B";

export async function readGitLog({
  path,
  revision = "HEAD",
  maxCount = 20,
  filePath,
}: {
  path: string;
  revision?: string;
  maxCount?: number;
  filePath?: string;
}): Promise<BoundedGitOutput> {
  const hash = await resolveRevision(path, revision);
  const file = checkOptionalPath(path, filePath);
  const options = ["-z", `--max-count=${maxCount}`, "--no-show-signature", commitFormat];
  const run = await inspect(
    path,
    ["log", ...options, "--end-of-options", hash, ...(file ? ["--", file] : [])],
    "Failed to read Git log",
    { allowTruncation: true },
  );
  const commits = splitRecords(run).map((record) => record.trim());
  return joinOutputs(commits, run.truncated);
}

/** A commit with its changes against its first parent; `patch` holds the changes alone. */
export async function showGitCommit({
  path,
  revision,
}: {
  path: string;
  revision: string;
}): Promise<BoundedGitOutput & { patch: string }> {
  const hash = await resolveRevision(path, revision);
  const header = await inspect(
    path,
    ["show", "-s", "--no-show-signature", commitFormat, "--end-of-options", hash],
    "Failed to read Git commit metadata",
    { allowTruncation: true },
  );
  const diff = await renderGitDiff(path, [await findBase(path, hash), hash]);
  const truncated = header.truncated || diff.truncated;
  return { ...joinOutputs([header.stdout.trim(), diff.content], truncated), patch: diff.content };
}

/** The first parent, or the empty tree for a root commit. */
async function findBase(repo: string, hash: string): Promise<string> {
  const args = ["rev-list", "--parents", "-n", "1", "--end-of-options", hash];
  const { stdout } = await inspect(repo, args, "Failed to inspect commit parents");
  const parent = stdout.trim().split(" ")[1];
  if (parent) return parent;
  const emptyTree = await inspect(
    repo,
    ["hash-object", "-t", "tree", "--stdin"],
    "Failed to calculate the empty Git tree",
    { stdin: "" },
  );
  return emptyTree.stdout.trim();
}
