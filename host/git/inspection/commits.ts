import { type BoundedGitOutput, joinOutputs } from "./bounded-output.ts";
import { type ChangedFile, listChangedFiles } from "./diff.ts";
import { findEmptyTree } from "../refs.ts";
import {
  checkOptionalPath,
  inspect,
  listVersionIds,
  resolveRevision,
  splitRecords,
} from "./inspect.ts";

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
  const options = ["-z", `--max-count=${maxCount}`, commitFormat];
  const run = await inspect(
    path,
    ["log", ...options, "--end-of-options", hash, ...(file ? ["--", file] : [])],
    "Failed to read Git log",
    { allowTruncation: true },
  );
  const versions = await listVersionIds(path);
  const commits = splitRecords(run).map((record) =>
    record.trim().replace(/^commit (\w+)\n.*\n.*/, (header, id: string) => {
      const number = versions.indexOf(id) + 1;
      return number > 0 ? `${header}\nVersion: ${number}` : header;
    }),
  );
  return joinOutputs(commits, run.truncated);
}

/** A commit with its changes against its first parent. */
export async function showGitCommit({
  revision,
  ...options
}: {
  path: string;
  revision: string;
  filePath?: string;
}): Promise<{ header: string; files: ChangedFile[] }> {
  const { path } = options;
  const hash = await resolveRevision(path, revision);
  const header = await inspect(
    path,
    ["show", "-s", commitFormat, "--end-of-options", hash],
    "Failed to read Git commit metadata",
    { allowTruncation: true },
  );
  const files = await listChangedFiles([await findBase(path, hash), hash], options);
  return { header: header.stdout.trim(), files };
}

/** The first parent, or the empty tree for a root commit. */
async function findBase(repo: string, hash: string): Promise<string> {
  const args = ["rev-list", "--parents", "-n", "1", "--end-of-options", hash];
  const { stdout } = await inspect(repo, args, "Failed to inspect commit parents");
  return stdout.trim().split(" ")[1] ?? findEmptyTree(repo);
}
