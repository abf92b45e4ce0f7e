import { LocalExcludes, toExcludeRule } from "./local-excludes.ts";
import { ignoreInsideSubmodules, readGit, runGit } from "./run.ts";

/** Which of the files git ignores. */
export async function selectIgnored(
  path: string,
  files: readonly string[],
  command = ["check-ignore"],
): Promise<Set<string>> {
  if (files.length === 0) return new Set();
  const args = [...command, "-z", "--stdin"];
  const { stdout } = await runGit(args, path, { stdin: files.join("\0") });
  return new Set(stdout.split("\0").filter(Boolean));
}

/** Without the rules that hold for all projects, ours among them. */
const byProject = ["-c", "core.excludesFile="];

/**
 * Runs a step that may replace `.gitignore`, and may fail after that. What was ignored before stays so: it
 * may be secret, and the next version would hold it. Returns the files and folders that no rule of the
 * project ignores any more.
 */
export async function keepingIgnored(path: string, step: () => Promise<void>): Promise<string[]> {
  const options = ["--porcelain", "-z", "--ignored=matching", "--untracked-files=normal"];
  const status = ["--no-optional-locks", "status", ignoreInsideSubmodules];
  const args = [...byProject, ...status, ...options];
  const output = await readGit(args, path, "Failed to list ignored files");
  const ignored = output
    .split("\0")
    .flatMap((line) => (line.startsWith("!! ") ? line.slice(3) : []));
  let forgotten: string[] = [];
  try {
    await step();
  } finally {
    const known = await selectIgnored(path, ignored, [...byProject, "check-ignore"]);
    forgotten = ignored.filter((file) => !known.has(file));
    const excludes = new LocalExcludes(path, "Ignored before another version was checked out");
    await excludes.add(forgotten.map(toExcludeRule));
  }
  return forgotten;
}
