import { existsSync } from "node:fs";
import { join, posix } from "node:path";
import { sharedGitFolderOf } from "./git-folder.ts";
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

/** What lies there and was ignored before, while the version that is checked out has no rule for it. */
const keptRules = (path: string) =>
  new LocalExcludes(path, "Ignored before another version was checked out");

export const hasKeptRules = async (path: string) => (await keptRules(path).read()).length > 0;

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
    const excludes = keptRules(path);
    const former = new Set(await excludes.read());
    const files = await sparingNewFiles(path, await selectForgotten(path, ignored, former));
    const rules = [...(await selectAbsent(path, former)), ...toRules(files)];
    // A rule that the project has again is its own to remove. Other worktrees may need ours still.
    const isShared = existsSync(join(sharedGitFolderOf(path), "worktrees"));
    await (isShared ? excludes.add(rules) : excludes.write([...new Set(rules)]));
    forgotten = files.filter((file) => !former.has(toExcludeRule(file)));
  }
  return forgotten;
}

/** What is not there now may come again, as an export that a program writes anew. */
async function selectAbsent(path: string, ours: ReadonlySet<string>): Promise<string[]> {
  const absent = [...ours]
    .map((rule) => rule.slice(1).replaceAll(/\\(.)/g, "$1"))
    // The others are for many files, of which some are there.
    .filter((file) => ours.has(toExcludeRule(file)) && !existsSync(join(path, file)));
  return (await selectForgotten(path, absent, ours)).map(toExcludeRule);
}

const fewFiles = 500;
const fewRules = 5000;

/**
 * Git compares each file with each rule: with one for each of many uploads, it would compute for minutes. Where each
 * customer has a folder of his own, one rule is for all of them.
 */
function toRules(files: readonly string[], spansFolders = false): string[] {
  const alike = Map.groupBy(files, (file) => {
    const { dir, base, ext } = posix.parse(file);
    const names = ext ? `*${toExcludeRule(ext).slice(1)}` : "?".repeat(Buffer.byteLength(base));
    const folder = spansFolders ? dir.split("/", 1)[0] : dir;
    return toExcludeRule(folder ? `${folder}/` : "") + (spansFolders ? "**/" : "") + names;
  });
  const rules = [...alike].flatMap(([rule, some]) =>
    some.length <= fewFiles ? some.map(toExcludeRule) : rule,
  );
  return rules.length > fewRules && !spansFolders ? toRules(files, true) : rules;
}

/** Which of the files git would not ignore without these rules of ours. */
async function selectForgotten(
  path: string,
  files: readonly string[],
  ours: ReadonlySet<string>,
): Promise<string[]> {
  if (files.length === 0) return [];
  const args = [...byProject, "check-ignore", "--verbose", "-z", "--stdin"];
  const { stdout } = await runGit(args, path, { stdin: files.join("\0") });
  const fields = stdout.split("\0");
  const known = new Set<string>();
  for (let i = 0; i + 3 < fields.length; i += 4) {
    const [source = "", , rule = "", file = ""] = fields.slice(i, i + 4);
    const isOurs = source.endsWith("info/exclude") && ours.has(rule);
    if (!isOurs && !rule.startsWith("!")) known.add(file);
  }
  return files.filter((file) => !known.has(file));
}

/**
 * Of a folder that has files in this version, names only what lies there beside them: new ones belong to the
 * project, too.
 */
async function sparingNewFiles(path: string, files: readonly string[]): Promise<string[]> {
  if (!files.some((file) => file.endsWith("/"))) return [...files];
  const args = ["ls-files", "--others", "--directory", "-z"];
  const others = (await readGit(args, path, "Failed to list new files")).split("\0");
  return files.flatMap((file) => {
    const inside = file.endsWith("/") ? others.filter((other) => other.startsWith(file)) : [];
    return inside.length > 0 ? inside : file;
  });
}
