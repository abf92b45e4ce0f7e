// What git ignores belongs to no version: secrets, data, packages. Git itself takes it for expendable,
// and overwrites it by the file of an older version that still had it.
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { safeRef } from "./arguments.ts";
import { gitFolderOf, sharedGitFolderOf } from "./git-folder.ts";
import { readHead } from "./head.ts";
import { LocalExcludes, toExcludeRule } from "./local-excludes.ts";
import { describeLock, isLocked } from "./locks.ts";
import { ignoreInsideSubmodules, readGit, runGit, runGitChecked } from "./run.ts";
import { withTemporaryIndex } from "./temporary-index.ts";
import {
  type IndexEntry,
  listIndex,
  listFilesOf,
  markUntouched,
  onlyOnDisk,
  restoreUsersMarks,
  setMark,
} from "./untouched-files.ts";

/**
 * Runs a step that replaces the files of the working tree by those of `ref`. Ignored files stay as
 * they are: where that version has a file of the same name, git is told not to look at ours
 * (skip-worktree). They also stay ignored where the rules of that version don't say so.
 */
export async function sparingIgnoredFiles(
  path: string,
  ref: string,
  replaceFiles: () => Promise<void>,
): Promise<void> {
  // Git looks for this lock only when it has replaced the files.
  if (await isLocked(join(gitFolderOf(path), "HEAD.lock")))
    throw new VelkrinStudioError(describeLock("HEAD.lock"), ErrorKind.Conflict);
  const [index, others, files] = await Promise.all([
    listIndex(path),
    listIgnored(path),
    listFilesOf(path, ref),
  ]);
  const spared = index.marked;
  const ignored = [...others, ...namesOf(spared)];
  const target = await findInTheWay(path, ignored, files);
  const isConcerned = spared.length + target.length > 0 || !hasSameRules(index.all, files);
  if (ignored.length === 0 || !isConcerned) {
    await replaceFiles();
    return;
  }
  const rules = new KeptRules(path, ignored);
  await rules.keepAll();
  await markUntouched(path, namesOf(spared), target);
  try {
    await replaceFiles();
  } catch (error) {
    await markUntouched(path, namesOf(target), spared);
    await restoreUsersMarks(path, spared, index.overlooked);
    throw error;
  } finally {
    await rules.dropNeedless();
  }
  await restoreUsersMarks(path, target, index.overlooked);
}

/** What git spares on a branch, besides what the rules of its newest version ignore. */
interface Spared {
  head: string;
  rules: string[];
  marked: string[];
}

const noteOf = (path: string) => join(gitFolderOf(path), "morvint-spared");

/** To be called before another version takes the place of the branch's newest for a while. */
export async function noteSparedFiles(path: string): Promise<void> {
  await gitForgetForeignRules({ path });
  const head = await readHeadOfBranch(path);
  if (head === null) return;
  const marked = namesOf((await listIndex(path)).marked);
  const note: Spared = { head, rules: await keptRulesOf(path).read(), marked };
  await writeWholeFile(noteOf(path), JSON.stringify(note));
}

/**
 * Once the noted version is back, forgets what only the other one ignored: git would go on sparing
 * such files, and no version would hold what is changed in them.
 */
export async function gitForgetForeignRules({ path }: { path: string }): Promise<void> {
  const text = await readFile(noteOf(path), "utf8").catch(() => null);
  if (text === null) return;
  const { head, rules, marked } = JSON.parse(text) as Spared;
  if ((await readHeadOfBranch(path)) !== head) return;
  const hasItsRules = ["diff", "--quiet", "HEAD", "--", ":(glob)**/.gitignore"];
  if ((await runGit(hasItsRules, path)).exitCode !== 0) return;
  const foreign = (await listIndex(path)).marked.filter(({ file }) => !marked.includes(file));
  await setMark(path, "--no-skip-worktree", foreign);
  await keptRulesOf(path).write(rules);
  await rm(noteOf(path));
}

/** Null while no branch is checked out. */
async function readHeadOfBranch(path: string): Promise<string | null> {
  const head = await readHead(path);
  if (head) return head.branch === null ? null : head.commit;
  const branch = await runGit(["symbolic-ref", "--quiet", "HEAD"], path);
  if (branch.exitCode !== 0) return null;
  return (await readGit(["rev-parse", "HEAD"], path, "Failed to get current commit")).trim();
}

/** Has the next commit treat the spared files as `head` did, which tracked none that it ignored. */
export async function resetSparedFiles(path: string, head: string): Promise<void> {
  const { marked, overlooked } = await listIndex(path);
  const spared = namesOf(marked);
  if (spared.length === 0) return;
  const tracked = (await listFilesOf(path, head)).filter(({ file }) => spared.includes(file));
  await markUntouched(path, spared, tracked);
  await restoreUsersMarks(path, tracked, overlooked);
}

/** Whether the working tree differs from a commit in nothing but ignored files. */
export async function hasFilesOf(path: string, ref: string): Promise<boolean> {
  const options = ["--name-only", "--no-renames", "-z", ignoreInsideSubmodules];
  const args = ["diff", ...options, safeRef(ref), "--"];
  const changed = (await readGit(args, path, "Failed to compare files"))
    .split("\0")
    .filter(Boolean);
  if (changed.length === 0) return true;
  const inTheWay = await findInTheWay(path, await listIgnored(path), await listFilesOf(path, ref));
  const names = new Set(namesOf(inTheWay));
  return changed.every((file) => names.has(file));
}

/** Refuses a merge of `ref`, or a rebase onto it, that would replace ignored files. */
export async function assertSparesIgnored(
  path: string,
  ref: string,
  during: "merge" | "rebase",
): Promise<void> {
  const ignored = await listIgnored(path);
  if (ignored.length === 0) return;
  let files = await listFilesOf(path, ref);
  if (during === "merge") {
    // A file that only our side has given up stays given up. Without a common past all files count.
    const args = ["diff", "--name-only", "--no-renames", "-z", `HEAD...${safeRef(ref)}`, "--"];
    const { exitCode, stdout } = await runGit(args, path);
    const changed = new Set(stdout.split("\0"));
    if (exitCode === 0) files = files.filter(({ file }) => changed.has(file));
  }
  const found = await findInTheWay(path, ignored, files);
  if (found.length > 0) throw refusalFor(namesOf(found));
}

/**
 * The files of `from` that `to` does not have, and which only its rules ignore. They may have been
 * there before: a commit that replaces `.gitignore` seems to have made all that was ignored until
 * then, such as data.
 */
export async function gitFindUncovered({
  path,
  from,
  to,
}: Record<"path" | "from" | "to", string>): Promise<Set<string>> {
  const [files, others] = await Promise.all([listFilesOf(path, from), listFilesOf(path, to)]);
  const known = new Set(namesOf(others));
  const added = namesOf(files).filter((file) => !known.has(file));
  if (added.length === 0 || hasSameRules(files, others)) return new Set();
  const ignored = await listIgnoredBy(path, from, files.filter(hasRules), added);
  const uncovered = await listIgnoredBy(path, to, others.filter(hasRules), added);
  return new Set([...uncovered].filter((file) => !ignored.has(file)));
}

async function listIgnoredBy(
  path: string,
  ref: string,
  rules: IndexEntry[],
  files: readonly string[],
): Promise<Set<string>> {
  const folder = await mkdtemp(join(tmpdir(), "git-rules-"));
  try {
    const write = ["checkout-index", "-z", "--stdin", `--prefix=${folder}/`];
    await withTemporaryIndex(path, ref, (env) =>
      runGitChecked(write, path, "Failed to read .gitignore", ErrorKind.External, {
        env,
        stdin: namesOf(rules).join("\0"),
      }),
    );
    return await checkIgnored(path, files, `--work-tree=${folder}`);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function checkIgnored(path: string, files: readonly string[], ...options: string[]) {
  const args = [...options, "check-ignore", "--no-index", "-z", "--stdin"];
  const stdin = files.map((file) => `${file}\0`).join("");
  return new Set((await runGit(args, path, { stdin })).stdout.split("\0"));
}

export const isIgnoreFile = (file: string) => /(^|\/)\.gitignore$/.test(file);
const hasRules = ({ file }: IndexEntry) => isIgnoreFile(file);

/** Whether git ignores the same files before and after a step. */
function hasSameRules(before: readonly IndexEntry[], after: readonly IndexEntry[]): boolean {
  const [one, other] = [before, after].map((entries) =>
    entries
      .filter(hasRules)
      .map(({ state, file }) => `${/\w{40,}/.exec(state)?.[0]} ${file}`)
      .join("\n"),
  );
  return one === other;
}

const namesOf = (entries: readonly IndexEntry[]) => entries.map(({ file }) => file);

/** The files of a commit in whose places ignored ones lie. */
async function findInTheWay(
  path: string,
  ignored: readonly string[],
  files: readonly IndexEntry[],
): Promise<IndexEntry[]> {
  const known = new Set(ignored);
  const foldersAround = new Set(ignored.flatMap(foldersOf));
  // A folder where the commit has a file, or the other way round.
  const blocked = files.filter(
    ({ file }) =>
      foldersAround.has(`${file}/`) ||
      foldersOf(file).some((folder) => known.has(folder.slice(0, -1))),
  );
  if (blocked.length > 0) throw refusalFor(namesOf(blocked));
  return onlyOnDisk(
    path,
    files.filter(
      ({ file }) => known.has(file) || foldersOf(file).some((folder) => known.has(folder)),
    ),
  );
}

/** "a/", "a/b/" for "a/b/c"; a folder counts as one of its own. */
function foldersOf(path: string): string[] {
  return Array.from(path.matchAll(/\//g), ({ index }) => path.slice(0, index + 1));
}

function refusalFor(files: readonly string[]): VelkrinStudioError {
  const names = files.slice(0, 5).join(", ") + (files.length > 5 ? ", ..." : "");
  return new VelkrinStudioError(
    `This would replace files of yours that git ignores here: ${names}. Rename them or move them away, and try again.`,
    ErrorKind.Conflict,
  );
}

async function listIgnored(path: string): Promise<string[]> {
  const options = ["--porcelain", "-z", "--ignored=matching", "--untracked-files=normal"];
  const args = ["--no-optional-locks", "status", ignoreInsideSubmodules, ...options];
  const output = await readGit(args, path, "Failed to list ignored files");
  return output.split("\0").flatMap((line) => (line.startsWith("!! ") ? line.slice(3) : []));
}

/** The files and folders that only the rules of another version or of discarded changes ignored. */
export async function listKeptIgnored(path: string): Promise<string[]> {
  const rules = await keptRulesOf(path).read();
  return rules.map((rule) => rule.slice(1).replaceAll(/\\(.)/g, "$1"));
}

function keptRulesOf(path: string): LocalExcludes {
  const folder = gitFolderOf(path);
  // Linked working trees share the file, and each previews and restores versions of its own.
  const tree = folder === sharedGitFolderOf(path) ? "" : ` in ${basename(folder)}`;
  return new LocalExcludes(path, `Ignored before another version was checked out${tree}`);
}

/** Ignore rules for files that the rules of another version may not know. */
class KeptRules {
  readonly #path: string;
  readonly #excludes: LocalExcludes;
  readonly #ignored: readonly string[];

  constructor(path: string, ignored: readonly string[]) {
    this.#path = path;
    this.#excludes = keptRulesOf(path);
    this.#ignored = ignored;
  }

  async keepAll(): Promise<void> {
    const rules = new Set(await this.#excludes.read());
    for (const file of this.#ignored)
      if (!foldersOf(file).some((folder) => rules.has(toExcludeRule(folder))))
        rules.add(toExcludeRule(file));
    await this.#excludes.write([...rules]);
  }

  async dropNeedless(): Promise<void> {
    const rules = await this.#excludes.read();
    await this.#excludes.write([]);
    const known = await checkIgnored(this.#path, this.#ignored);
    const forgotten = this.#ignored.filter((file) => !known.has(file));
    const needed = new Set(
      forgotten.flatMap((file) => [file, ...foldersOf(file)].map(toExcludeRule)),
    );
    await this.#excludes.write(rules.filter((rule) => needed.has(rule)));
  }
}
