import { isDotenvPath } from "#host/base/dotenv.ts";
import { toGitPath } from "../arguments.ts";
import { ignoreInsideSubmodules, runGitReadOnly } from "../run.ts";
import { type BoundedGitOutput, joinOutputs } from "./bounded-output.ts";
import { checkOptionalPath, inspect, splitRecords } from "./inspect.ts";

const maxPaths = 500;
/** The names go onto a command line. */
const maxNameBytes = 24 * 1024;
const plainDiff = ["--no-ext-diff", "--no-textconv", ignoreInsideSubmodules];

/** One path, or the old and the new one of a rename or copy. */
type Change = string[];

interface DiffOptions {
  file?: string;
  contextLines?: number;
}

/** The uncommitted changes of tracked files. */
export async function readGitDiff({
  path,
  filePath,
  contextLines,
}: {
  path: string;
  filePath?: string;
  contextLines?: number;
}): Promise<BoundedGitOutput> {
  const options = { file: checkOptionalPath(path, filePath), contextLines };
  const head = await runGitReadOnly(["rev-parse", "--verify", "--quiet", "HEAD^{commit}"], path);
  if (head.exitCode === 0) return renderGitDiff(path, ["HEAD"], options);

  const [staged, unstaged] = await Promise.all([
    renderGitDiff(path, ["--cached"], options),
    renderGitDiff(path, [], options),
  ]);
  const section = (title: string, { content }: BoundedGitOutput) =>
    content && `## ${title}\n\n${content}`;
  return joinOutputs(
    [section("Staged", staged), section("Unstaged", unstaged)],
    staged.truncated || unstaged.truncated,
  );
}

/** Dotenv files and the application's own files are named, never shown. */
export async function renderGitDiff(
  repo: string,
  comparison: string[],
  { file, contextLines = 3 }: DiffOptions = {},
): Promise<BoundedGitOutput> {
  const listing = await listChanges(repo, comparison);
  const isWanted = (path: string) => !file || path === file || path.startsWith(`${file}/`);
  const changes = listing.changes.filter((paths) => paths.some(isWanted));
  const shown = changes.filter((paths) => !paths.some(isHidden));
  const omitted = new Set(changes.filter((paths) => paths.some(isHidden)).map((p) => p.at(-1)));
  const taken = takePaths(shown);
  const isLimited = listing.truncated || taken.length < new Set(shown.flat()).size;

  const args = ["diff", `--unified=${contextLines}`, ...plainDiff, ...comparison, "--", ...taken];
  const diff =
    taken.length > 0
      ? await inspect(repo, args, "Failed to render Git diff", { allowTruncation: true })
      : { stdout: "", truncated: false };

  const notes = [
    omitted.size > 0 &&
      `[Diff omitted for sensitive or VelkrinStudio-managed paths: ${[...omitted].join(", ")}]`,
    isLimited &&
      `[Changed-path discovery was truncated or limited to ${maxPaths} paths. Narrow the request with path.]`,
  ];
  return joinOutputs([notes.filter(Boolean).join("\n"), diff.stdout], isLimited || diff.truncated);
}

function isHidden(path: string): boolean {
  return isDotenvPath(path) || path.startsWith(".velkrinStudio/");
}

async function listChanges(repo: string, comparison: string[]) {
  const run = await inspect(
    repo,
    // "--" keeps a file named HEAD from making the comparison ambiguous.
    ["diff", "--name-status", "-z", ...plainDiff, ...comparison, "--"],
    "Failed to list changed Git paths",
    { allowTruncation: true, maxBuffer: 1024 * 1024 },
  );
  const records = splitRecords(run);
  const changes: Change[] = [];
  for (let index = 0; index < records.length;) {
    const count = /^[RC]/.test(records[index] ?? "") ? 2 : 1;
    const paths = records.slice(index + 1, index + 1 + count);
    if (paths.length < count) return { changes, truncated: true };
    changes.push(paths.map(toGitPath));
    index += count + 1;
  }
  return { changes, truncated: run.truncated };
}

function takePaths(changes: Change[]): string[] {
  const taken = new Set<string>();
  let bytes = maxNameBytes;
  for (const change of changes) {
    const paths = change.filter((path) => !taken.has(path));
    const cost = paths.reduce((sum, path) => sum + Buffer.byteLength(path) + 1, 0);
    if (taken.size + paths.length > maxPaths || cost > bytes) continue;
    for (const path of paths) taken.add(path);
    bytes -= cost;
  }
  return [...taken];
}
