import { lstat } from "node:fs/promises";
import { join, posix } from "node:path";
import { errorMessage, preconditionError } from "#bridge/shared/errors.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import {
  largeFileLimit,
  readProjectFile,
  removeProjectEntry,
  writeProjectFile,
} from "#host/base/project-folder.ts";
import { writeTrackedLogs } from "./database-logs.ts";
import { gitFolderOf } from "./git-folder.ts";
import { gitConflictedFiles } from "./merges.ts";
import { ensureRepoConfig } from "./repo-config.ts";
import { readGit, runGitChecked } from "./run.ts";
import { listStaged, whileUnstaged } from "./staged.ts";
import { listOutdatedSubmodules } from "./submodules.ts";
import { openRepositories } from "./temporary-index.ts";

interface PathsOfRepository {
  path: string;
  /** Files or folders, with forward slashes; "." for all. */
  filepaths: Iterable<string>;
}

/**
 * Stages what changed at these paths, except ignored files and outdated submodules, however many they are.
 */
export async function gitStagePaths({
  path,
  filepaths,
  onlyTracked = false,
}: PathsOfRepository & { onlyTracked?: boolean }): Promise<void> {
  await ensureRepoConfig({ path });
  await writeTrackedLogs(path, { withNew: !onlyTracked });
  const options = ["--modified", ...(onlyTracked ? [] : ["--others", "--exclude-standard"])];
  const changed = await listFiles(path, options, filepaths);
  // Git calls a file unchanged that only one side has, as where both have renamed it.
  const conflicted = (await gitConflictedFiles({ path })).filter(isBelow(filepaths));
  const outdated = await listOutdatedSubmodules(path);
  const wanted = [...new Set([...changed, ...conflicted])].filter((file) => !outdated.has(file));
  // What a folder held goes with it when a link takes its place. Git refuses to look for it there.
  const links = await mapConcurrently(wanted, 32, async (file) => {
    const status = await lstat(join(path, file)).catch(() => null);
    return status?.isSymbolicLink() ? [file] : [];
  });
  const isReplaced = isBelow(links.flat());
  const present = wanted.filter((file) => !isReplaced(posix.dirname(file)));
  await updateIndex(path, ["--add", "--remove", "--replace"], present);
}

/** Runs a commit of these paths alone. What else is staged stays so, and all of it if that fails. */
export async function withOnlyStaged<T>(
  { path, filepaths }: PathsOfRepository,
  commit: () => Promise<T>,
): Promise<T> {
  const isWanted = isBelow(filepaths);
  const others = (await listStaged(path)).filter(({ file }) => !isWanted(file));
  return whileUnstaged(path, others, () =>
    stagedOnlyForCommit(path, async () => {
      await gitStagePaths({ path, filepaths });
      return commit();
    }),
  );
}

/** Runs what stages files and commits them. If that fails, as when a hook refuses it, the index is as before. */
export async function stagedOnlyForCommit<T>(path: string, commit: () => Promise<T>): Promise<T> {
  const folder = gitFolderOf(path);
  const options = { maxBytes: largeFileLimit };
  const index = await readProjectFile(folder, "index", options).catch(() => undefined);
  try {
    return await commit();
  } catch (error) {
    if (index) await writeProjectFile(folder, "index", index);
    // Nothing was ever staged.
    else if (index === null) await removeProjectEntry(folder, "index");
    throw error;
  }
}

/** Takes these paths out of the index and leaves the disk alone. */
export async function gitUntrackPaths({
  path,
  filepaths,
}: {
  path: string;
  filepaths: readonly string[];
}): Promise<void> {
  if (filepaths.length === 0) return;
  await updateIndex(path, ["--force-remove"], await listFiles(path, ["--cached"], filepaths));
}

/** Filters here: git compares every file with every pathspec, which is slow for thousands. */
async function listFiles(
  path: string,
  options: string[],
  filepaths: Iterable<string>,
): Promise<string[]> {
  const isWanted = isBelow(filepaths);
  const listed = await readGit(
    ["ls-files", "-z", "--deduplicate", ...options],
    path,
    "Failed to list files",
  );
  const files = await openRepositories(path, listed.split("\0").filter(Boolean));
  return files.filter((file) => isWanted(withoutSlash(file)));
}

/** Tells whether a file is one of the paths, or in a folder that is. */
function isBelow(filepaths: Iterable<string>): (file: string) => boolean {
  const wanted = new Set(Array.from(filepaths, withoutSlash));
  const isWanted = (file: string): boolean =>
    wanted.has(file) || (file !== "." && isWanted(posix.dirname(file)));
  return isWanted;
}

/** Git lists a new folder, and a repository, with a slash at its end. */
const withoutSlash = (file: string) => file.replace(/\/$/, "");

/** A container leaves such files in the project, as those of its database. */
const unreadable = /open\("(.+)"\): Permission denied/;

async function updateIndex(path: string, options: string[], files: string[]): Promise<void> {
  if (files.length === 0) return;
  const args = ["update-index", ...options, "-z", "--stdin"];
  // Where a folder has taken the place of a file, git has to remove that before it adds what is inside.
  const stdin = files
    .toSorted()
    .map((file) => `${withoutSlash(file)}\0`)
    .join("");
  await runGitChecked(args, path, "Failed to stage files", { stdin }).catch((error: unknown) => {
    const [, file] = unreadable.exec(errorMessage(error)) ?? [];
    if (!file) throw error;
    throw preconditionError(
      `Your user may not read ${file}, so no version can hold it. Add it to .gitignore, or change its permissions.`,
    );
  });
}
