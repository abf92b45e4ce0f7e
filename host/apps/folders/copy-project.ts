import { type Dirent, existsSync } from "node:fs";
import {
  chmod,
  link,
  lstat,
  mkdir,
  readdir,
  readlink,
  realpath,
  rm,
  stat,
  symlink,
  utimes,
} from "node:fs/promises";
import { basename, dirname, join, normalize, posix, relative, sep } from "node:path";
import { copyFileWithRoom } from "#host/base/copy-file.ts";
import { isMadeAgain } from "#host/base/generated-files.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { writeLog } from "#host/git/database-logs.ts";
import { gitFolderOf, sharedGitFolderOf } from "#host/git/git-folder.ts";
import { runGit } from "#host/git/run.ts";
import { measureTree } from "../files/copy-tree.ts";
import { addRulesOf, type IgnoreRules, isIgnoredBy, pathStart } from "../files/gitignore.ts";
import { packagesAndCaches } from "../files/packages-and-caches.ts";
import { type PartOfRepository, toIgnoreRules } from "../files/part-of-repository.ts";

/**
 * Copies a project without its installed packages. Where the project's folder is a link, the copy is
 * one of what the link leads to: otherwise both would be the same files.
 */
export async function copyProject(
  source: string,
  target: string,
  { withHistory }: { withHistory: boolean },
): Promise<void> {
  const filter = without(withHistory ? ["node_modules"] : ["node_modules", ".git"]);
  const root = await realpath(source);
  await repeatProject(root, target, filter, { placeFile: copy, isCopy: true });
  if (withHistory) await copyHistoryOfWorktree(root, target);
  await settleRepository(target);
}

/**
 * As `copyProject` with its history, but also without what the `.gitignore` files rule out, apart from
 * what the caller has chosen of `listIgnored`.
 */
export async function copyAppTree(
  source: string,
  target: string,
  {
    withIgnored = [],
    part = null,
  }: { withIgnored?: readonly string[] | undefined; part?: PartOfRepository | null } = {},
): Promise<void> {
  const root = await realpath(source);
  await mkdir(join(target, ".."), { recursive: true });
  const chosen = new Set(withIgnored.map((path) => join(root, path)));
  const filter = withoutIgnored(await rulesOf(root, part), chosen);
  const copying = { placeFile: copy, isCopy: true, resolvesInnerLinks: true };
  await repeatProject(root, target, filter, { ...copying, repository: part?.repository });
  await copyHistoryOfWorktree(root, target);
  await settleRepository(target);
}

/**
 * Lets a project stand in a second place, without its installed packages, so that the first one can
 * go. Both share their files: that needs no space on the disk, and nothing is lost that is written
 * meanwhile. Only for another disk the files are copied. Of a link, just the link is repeated.
 */
export async function linkProject(source: string, target: string): Promise<void> {
  if ((await lstat(source)).isSymbolicLink()) await symlink(await realpath(source), target);
  else await repeatProject(source, target, without(["node_modules"]), { placeFile: linkOrCopy });
}

/**
 * Drops a submodule's or a worktree's pointer: the copy would change the original. In a repository, git
 * would read every file again at each status, since it knows none of the copies.
 */
async function settleRepository(folder: string): Promise<void> {
  const git = join(folder, ".git");
  const status = await lstat(git).catch(() => null);
  if (status?.isDirectory()) {
    // Some repositories name their folder, as those of submodules do: git would change that from the copy.
    await runGit(["config", "--unset-all", "core.worktree"], folder);
    await runGit(["update-index", "-q", "--refresh"], folder);
  } else if (status) await rm(git);
}

/** The rest of a repository is the state of its first worktree, such as a merge. */
const sharedByWorktrees = [
  "config",
  "hooks",
  "info",
  // Large files of all versions; a copy has no remote to fetch them from.
  "lfs",
  "logs",
  "objects",
  "packed-refs",
  "refs",
  "shallow",
];

/** Of a worktree, only a pointer was copied. Its repository stays with the original, and the copy gets one like it. */
async function copyHistoryOfWorktree(source: string, target: string): Promise<void> {
  const [own, shared] = [gitFolderOf(source), sharedGitFolderOf(source)];
  // Without its submodules' own repositories, which stay there, git would see no change in them.
  if (own === shared || existsSync(join(own, "modules"))) return;
  const repository = join(target, ".git");
  const copying = { placeFile: copy, isCopy: true };
  const history: Filter = {
    keeps: (name) => sharedByWorktrees.includes(name),
    enter: () => withoutLocks,
  };
  await repeatProject(shared, repository, history, copying);
  const state = without(["commondir", "gitdir", "index.lock", "locked"]);
  await repeatProject(own, repository, state, copying);
  // Some keep a repository that has nothing but worktrees.
  await runGit(["config", "core.bare", "false"], target);
}

const rulesOf = (root: string, part: PartOfRepository | null): Promise<IgnoreRules> =>
  addRulesOf(root, part ? toIgnoreRules(part) : []);

/** Decides on the entries of one folder that git does not track. */
interface Filter {
  keeps(name: string, path: string, isDirectory: boolean): boolean;
  enter(folder: string): Filter | Promise<Filter>;
}

function without(names: readonly string[]): Filter {
  const filter: Filter = { keeps: (name) => !names.includes(name), enter: () => filter };
  return filter;
}

const everything = without([]);
/** What locks the original, or a submodule of it, for a moment would lock the copy for good. */
const withoutLocks = without(["index.lock"]);
/** Worktrees are at the original: git would check none of their branches out in the copy. */
const withoutWorktrees: Filter = {
  keeps: (name) => name !== "worktrees" && !name.endsWith(".lock"),
  enter: () => withoutLocks,
};
const withoutPackages = without(["node_modules"]);
const nothing: Filter = { keeps: () => false, enter: () => nothing };

/** What SQLite keeps beside a database; without it, the last changes are lost. */
const databaseJournal = /-(?:wal|shm|journal)$/;

function withoutIgnored(rules: IgnoreRules, chosen: ReadonlySet<string>): Filter {
  const isChosen = (path: string) =>
    [path, path.replace(databaseJournal, "")].some((one) => chosen.has(normalize(one)));
  return {
    keeps: (name, path, isDirectory) =>
      name === ".git" ||
      (name !== "node_modules" && (!isIgnoredBy(rules, path, isDirectory) || isChosen(path))),
    enter: async (folder) =>
      chosen.has(normalize(folder))
        ? withoutPackages
        : withoutIgnored(await addRulesOf(folder, rules), chosen),
  };
}

export interface IgnoredEntry {
  /** Below the project's folder, with forward slashes. */
  path: string;
  bytes: number;
}

/**
 * What `copyAppTree` leaves out unless it is told otherwise, though no program may make it again: secrets,
 * local databases, uploads, and the built parts of a workspace.
 */
export async function listIgnored(
  root: string,
  part: PartOfRepository | null,
): Promise<IgnoredEntry[]> {
  const tracked = await trackedPaths(root, part?.repository);
  const found: IgnoredEntry[] = [];
  const search = async (folder: string, filter: Filter): Promise<void> => {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const { name } = entry;
      if (name === ".git" || packagesAndCaches.has(name)) continue;
      const full = join(folder, name);
      if (filter.keeps(name, full, entry.isDirectory())) {
        if (entry.isDirectory()) await search(full, await filter.enter(full));
        continue;
      }
      const path = relative(root, full).replaceAll(sep, "/");
      const isTracked = !entry.isDirectory() && tracked.has(Buffer.from(path).toString("latin1"));
      if (isTracked || isMadeAgain(path) || databaseJournal.test(name)) continue;
      // What belongs to another user, such as the data of a container, can't be copied.
      const bytes = await measureTree(full).catch(() => null);
      if (bytes !== null) found.push({ path, bytes });
    }
  };
  await search(root, withoutIgnored(await rulesOf(root, part), new Set()));
  return found;
}

/** Whether a `.git` that is a file leads out of the copy: git would change the original by it. */
function leadsToOriginal(copied: string, folder: string): boolean {
  const git = gitFolderOf(folder);
  return !isWithin(copied, git) || basename(dirname(git)) === "worktrees";
}

type PlaceFile = (from: Buffer, to: Buffer) => Promise<void>;

const copy: PlaceFile = async (from, to) => {
  await copyFileWithRoom(from, to);
  // By their times, an app knows which of its pictures is the newest.
  const { atime, mtime } = await stat(from);
  await utimes(to, atime, mtime);
};

const linkOrCopy: PlaceFile = (from, to) => link(from, to).catch(() => copy(from, to));

/** More at once would keep the rest of the host waiting for the disk. */
const entriesAtOnce = 64;

/**
 * What git tracks is always carried as it is, so that a clean repository stays clean. Paths inside
 * the project are held as latin1, one character a byte: a file name need not be valid UTF-8.
 */
async function repeatProject(
  source: string,
  target: string,
  rootFilter: Filter,
  {
    placeFile,
    isCopy = false,
    resolvesInnerLinks = false,
    repository,
  }: {
    placeFile: PlaceFile;
    /** The project stays where it is, too. */
    isCopy?: boolean;
    resolvesInnerLinks?: boolean;
    repository?: string | undefined;
  },
): Promise<void> {
  const tracked = await trackedPaths(source, repository);

  /** Sockets and pipes of running programs are left out. */
  async function placeEntry(entry: Dirent<Buffer>, path: string): Promise<void> {
    const [from, to] = [below(source, path), below(target, path)];
    if (entry.isFile()) {
      await placeFile(from, to);
      const isPointer = isCopy && posix.basename(path) === ".git";
      if (isPointer && leadsToOriginal(target, dirname(to.toString()))) await rm(to);
    } else if (!entry.isSymbolicLink()) return;
    else if (resolvesInnerLinks && !tracked.has(path) && (await isFileWithin(source, from)))
      await placeFile(from, to);
    else await symlink(await readlink(from, "buffer"), to);
  }

  async function repeatFolder(folder: string, filter: Filter): Promise<void> {
    await mkdir(below(target, folder), { recursive: true });
    const listed = await readdir(below(source, folder), {
      withFileTypes: true,
      encoding: "buffer",
    });
    const entries = listed
      .map((entry) => {
        const path = posix.join(folder, entry.name.toString("latin1"));
        const [name, fullPath] = [entry.name.toString(), below(source, path).toString()];
        return {
          entry,
          path,
          name,
          fullPath,
          isKept: filter.keeps(name, fullPath, entry.isDirectory()),
        };
      })
      .filter(({ path, isKept }) => isKept || tracked.has(path));

    const files = entries.filter(({ entry }) => !entry.isDirectory());
    const names = new Set(entries.map(({ name }) => name));
    // The log of a database may be ignored, and stay behind.
    if (isCopy)
      for (const { name, fullPath } of files) if (!names.has(`${name}-wal`)) writeLog(fullPath);
    for (let start = 0; start < files.length; start += entriesAtOnce) {
      const batch = files.slice(start, start + entriesAtOnce);
      const placed = await Promise.allSettled(
        batch.map(({ entry, path }) => placeEntry(entry, path)),
      );
      // Only now: after a failure, nothing may still be writing into the target.
      for (const [index, result] of placed.entries())
        if (result.status === "rejected" && (await isThere(below(source, batch[index]!.path))))
          throw result.reason;
    }
    for (const { entry, path, name, fullPath, isKept } of entries) {
      if (!entry.isDirectory()) continue;
      // A branch may be called "node_modules", too.
      if (name === ".git") await repeatFolder(path, isCopy ? withoutWorktrees : everything);
      else await repeatFolder(path, isKept ? await filter.enter(fullPath) : nothing);
    }
    // Last: it may be a folder that nobody can write to.
    await chmod(below(target, folder), (await stat(below(source, folder))).mode);
  }

  await repeatFolder(".", rootFilter);
}

/** Running programs delete files while others are copied. */
const isThere = (path: Buffer) =>
  lstat(path).then(
    () => true,
    (error: NodeJS.ErrnoException) => error.code !== "ENOENT",
  );

function below(root: string, path: string): Buffer {
  return Buffer.concat([Buffer.from(`${root}/`), Buffer.from(path, "latin1")]);
}

/** The files that the repository tracks in the project, and the folders on the way to them. */
async function trackedPaths(project: string, repository = project): Promise<Set<string>> {
  const paths = new Set<string>();
  if (!existsSync(join(repository, ".git"))) return paths;
  const start = pathStart(repository, project);
  const args = ["ls-files", "-z", ...(start ? ["--", `:(literal)${start}`] : [])];
  const { stdout } = await runGit(args, repository, { encoding: "latin1" });
  for (const file of stdout.split("\0"))
    for (
      let path = file.slice(Buffer.byteLength(start));
      !paths.has(path);
      path = posix.dirname(path)
    )
      paths.add(path);
  return paths;
}

async function isFileWithin(root: string, path: Buffer): Promise<boolean> {
  const real = await realpath(path).catch(() => null);
  return real !== null && isWithin(root, real) && (await stat(real)).isFile();
}
