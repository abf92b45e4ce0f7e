import { readdir, readlink, realpath, stat, statfs } from "node:fs/promises";
import { dirname, isAbsolute, join, resolve, sep } from "node:path";
import { preconditionError } from "#bridge/shared/errors.ts";
import { largeFileLimit, readProjectText } from "#host/base/project-folder.ts";
import { isMissing } from "#host/base/safe-paths.ts";

/** Returns the values that a configuration file has for a key. */
type ReadConfig = (file: string, key: string) => Promise<string>;

/**
 * Refuses a project that uses the repository of another one: a model would read its history, and our
 * commits would change it. A repository that lies elsewhere has to name the project, as git lets those
 * of worktrees and submodules do. Asked without git, which corrects such names by itself.
 */
export async function assertOwnRepository(
  project: string,
  readConfig: ReadConfig,
  appsAreIsolated: boolean,
): Promise<void> {
  try {
    const { folder, git, repository, shared } = await findRepository(project);
    const isOwn =
      (!shared || dirname(repository) === join(shared, "worktrees")) &&
      (repository === git || (await findProject(repository, readConfig)) === folder);
    if (!isOwn)
      throw preconditionError(
        `${project} uses the repository at ${shared ?? repository}, which does not name it. If it is the project's own, set core.worktree to ${folder} in the file "config" there. Otherwise remove ${git}.`,
      );
    const replaceable = [repository, shared ?? []].flat().find((one) => isAmongFiles(one, folder));
    if (appsAreIsolated && replaceable)
      throw preconditionError(
        `A version of ${project} could replace the settings of its repository at ${replaceable}, and so name programs to run on this machine, where the app itself may not run. Please move the repository to ${git}.`,
      );
    await assertNoLinks(repository);
    if (shared) await assertNoLinks(shared);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
}

/** A merge writes there, and may start git again. Below a `.git`, it writes no file. */
const isAmongFiles = (repository: string, folder: string) =>
  repository.startsWith(join(folder, sep)) && !repository.split(sep).includes(".git");

/** Where the repository of a project really is, and for a worktree also the one that it belongs to. */
export async function findRepository(project: string) {
  const folder = await realpath(project);
  const git = join(folder, ".git");
  const repository = (await followFile(folder, ".git")) ?? (await followPath(git));
  return { folder, git, repository, shared: await followFile(repository, "commondir") };
}

/**
 * Returns the place that a file of git's names, exactly as git finds it: a stranger may have chosen
 * each character. Undefined without such a file.
 */
async function followFile(folder: string, name: string): Promise<string | undefined> {
  const status = await stat(join(folder, name)).catch(() => null);
  if (!status?.isFile()) return undefined;
  const text = (await readProjectText(folder, name)) ?? "";
  const path = text.replace(/^gitdir: /, "").replace(/[\r\n]+$/, "");
  // Not normalized: "link/.." is the folder above the link's target.
  return followPath(isAbsolute(path) ? path : `${folder}/${path}`);
}

const includes = [/\[include/i, "includes another file, which may name programs to run"] as const;

/** What no variable can keep git from obeying. A pull may replace an included file, and the next command runs what that names. */
const alwaysObeyed: [file: string, words: RegExp, reason: string][] = [
  ["rebase-merge/git-rebase-todo", /^\s*(x|exec)\s/m, "has commands to run"],
  ["config", ...includes],
  ["config.worktree", ...includes],
];

export async function assertNothingObeyed(project: string): Promise<void> {
  const found = await findRepository(project).catch(() => null);
  for (const place of [found?.repository ?? [], found?.shared ?? []].flat())
    for (const [file, words, reason] of alwaysObeyed)
      if (words.test((await readProjectText(place, file)) ?? ""))
        throw preconditionError(`${join(place, file)} ${reason}.`);
}

async function followPath(path: string): Promise<string> {
  await assertSameForGit(path);
  return realpath(path);
}

/** As Linux names that of `/proc`. */
const processFileSystem = 0x9fa0;
const maxLinks = 40;

/** By `/proc/self/cwd`, git would find another place than we do: it runs in the project. */
async function assertSameForGit(path: string, links = 0): Promise<void> {
  for (const { index } of `${path}/`.matchAll(/(?<=[^/])\//g)) {
    const part = path.slice(0, index);
    const system = await statfs(part).catch(() => null);
    if (system?.type === processFileSystem || links > maxLinks)
      throw preconditionError(`Git can't be led to a repository by ${path}.`);
    const target = await readlink(part).catch(() => null);
    if (target === null) continue;
    await assertSameForGit(isAbsolute(target) ? target : `${dirname(part)}/${target}`, links + 1);
  }
}

/** The folder that a repository names as its project's. */
async function findProject(repository: string, readConfig: ReadConfig): Promise<string | null> {
  const ofWorktree = await followFile(repository, "gitdir");
  if (ofWorktree) return dirname(ofWorktree);
  const named = (await readConfig(join(repository, "config"), "core.worktree")).trim();
  return named ? realpath(resolve(repository, named)) : null;
}

/** People link hooks, and a submodule is asked for itself. */
const harmless = new Set(["hooks", "modules"]);

/** Git reads such a file whole, and by a device such as `/dev/zero` it would fill the memory. */
export async function isEndless(path: string): Promise<boolean> {
  const found = await stat(path).catch(() => null);
  return found !== null && !(found.isFile() && found.size <= largeFileLimit);
}

/**
 * By a link at `.git/logs/HEAD`, each commit would add its message to a file such as `~/.bashrc`. By one
 * at `.git/objects`, git would tidy up in another project, and delete its history.
 */
async function assertNoLinks(repository: string, inner = ""): Promise<void> {
  for (const entry of await readdir(join(repository, inner), { withFileTypes: true })) {
    const path = join(inner, entry.name);
    if (harmless.has(path)) continue;
    // The objects fill hundreds of folders, in which a link leads to a single one.
    if (entry.isDirectory() && inner !== "objects") await assertNoLinks(repository, path);
    if (!entry.isSymbolicLink()) continue;
    // People link these, too, and git writes none of them through a link.
    if (inner === "info" && !(await isEndless(join(repository, path)))) continue;
    if (path === "info" && !(await isEndless(join(repository, path, "attributes")))) continue;
    // So old versions of git name the current branch.
    if (!/^refs\/(?!.*\.\.)/.test(await readlink(join(repository, path))))
      throw preconditionError(
        `Git would write to another place, or read without end, through the link ${join(repository, path)}. Please remove it.`,
      );
  }
}
