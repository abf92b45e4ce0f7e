import { existsSync } from "node:fs";
import { join, sep } from "node:path";
import { externalError } from "#bridge/shared/errors.ts";
import { restoreMessagePrefix } from "#bridge/shared/git-ref.ts";
import { flushFile } from "#host/base/flush-file.ts";
import { createLogger } from "#host/base/logging.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { type Repository, safeRef } from "./arguments.ts";
import { withoutBuildPolicy } from "./build-policy.ts";
import { commitAuthorArgs } from "./commit-author.ts";
import { writeTrackedLogs } from "./database-logs.ts";
import { GitErrorCode, preconditionGitError } from "./errors.ts";
import { describeHookOutput } from "./hook-output.ts";
import { readHead } from "./head.ts";
import { gitResolveRef } from "./refs.ts";
import { excludePackagesAndData } from "./local-excludes.ts";
import { makeOwnCommit } from "./own-commits.ts";
import { ensureRepoConfig } from "./repo-config.ts";
import {
  detailOf,
  gitFailure,
  ignoreInsideSubmodules,
  readGit,
  runGit,
  runGitChecked,
} from "./run.ts";
import { gitStagePaths, gitUntrackPaths } from "./stage-paths.ts";
import { isUserVisiblePath, parseStatus, type StatusEntry } from "./status-entries.ts";
import { listMovedSubmodules, listOutdatedSubmodules } from "./submodules.ts";
import { foldersOfOthers, openRepositories, submodulesFolderOf } from "./temporary-index.ts";

const log = createLogger("git_utils");

interface FileOfRepository extends Repository {
  filepath: string;
}

/** One state of a file in git's index; a file in conflict has several. */
export interface GitIndexEntry {
  mode: string;
  oid: string;
  stage: number;
}

/** A name such as "[id].tsx" is that file, not a pattern that also matches "i.tsx". */
const literally = (...args: string[]) => ["--literal-pathspecs", ...args];

export async function gitInit({
  path,
  branch = "main",
}: Repository & { branch?: string }): Promise<void> {
  const message = `Failed to initialize git repository with branch '${branch}'`;
  // GitHub knows no other names of commits, whatever git or the user prefers.
  const env = { GIT_DEFAULT_HASH: "sha1" };
  await runGitChecked(["init", "-b", safeRef(branch)], path, message, { env });
  // Git leaves this one to the system, and without it nothing here is a repository.
  await flushFile(join(path, ".git", "HEAD"));
}

/** Of these git has staged no files. */
const embeddedRepository = /^warning: adding embedded git repository: (.+)$/gm;

export async function gitStageAll({ path }: Repository): Promise<void> {
  await ensureRepoConfig({ path });
  await writeTrackedLogs(path, { withNew: true });
  const leavesSubmodules =
    existsSync(submodulesFolderOf(path)) || (await listMovedSubmodules(path)).size > 0;
  if (!leavesSubmodules) {
    const { exitCode, stderr } = await runGit(["add", "."], path);
    const recorded = Array.from(stderr.matchAll(embeddedRepository), ([, folder = ""]) => folder);
    if (exitCode === 0 && recorded.length === 0) return;
    await gitUntrackPaths({ path, filepaths: recorded });
  }
  // Slower, but it also stages what is in a repository inside.
  await gitStagePaths({ path, filepaths: ["."] });
}

async function isIgnored(path: string, filepath: string): Promise<boolean> {
  if ((await runGit(["check-ignore", "--", filepath], path)).exitCode === 0) return true;
  // An old version may track what its branch ignores.
  return (await runGit(literally("ls-files", "-t", "--", filepath), path)).stdout.startsWith("S ");
}

/** Stages one file, or its removal; does nothing with a file that git ignores. */
export async function gitStageFile({ path, filepath }: FileOfRepository): Promise<void> {
  const file = filepath.replaceAll(sep, "/");
  if (file !== "." && (await isIgnored(path, file))) {
    log.debug(`Skipping staging of ignored file '${file}' (file is in .gitignore)`);
    return;
  }
  await ensureRepoConfig({ path });
  await runGitChecked(literally("add", "--", file), path, `Failed to stage file '${file}'`);
}

export async function gitUnstageFile({ path, filepath }: FileOfRepository): Promise<void> {
  const args = literally("reset", "HEAD", "--", filepath);
  await runGitChecked(args, path, `Failed to unstage file '${filepath}'`);
}

export async function gitRemoveFile({ path, filepath }: FileOfRepository): Promise<void> {
  const args = literally("rm", "-f", "--", filepath);
  await runGitChecked(args, path, `Failed to remove file '${filepath}'`);
}

/** Together with `gitRestoreIndexEntries`, lets a temporary change leave no trace in the index. */
export async function gitReadIndexEntries({
  path,
  filepath,
}: FileOfRepository): Promise<GitIndexEntry[]> {
  const result = await runGit(literally("ls-files", "--stage", "--", filepath), path);
  if (result.exitCode !== 0)
    throw externalError(`Failed to read the index entry for '${filepath}'. ${detailOf(result)}`);
  return result.stdout.split("\n").flatMap((line) => {
    const [mode, oid, stage] = line.trim().split(/\s+/);
    return mode && oid ? [{ mode, oid, stage: Number(stage) || 0 }] : [];
  });
}

export async function gitRestoreIndexEntries({
  path,
  filepath,
  entries,
}: FileOfRepository & { entries: GitIndexEntry[] }): Promise<void> {
  const failure = `Failed to restore the index entry for '${filepath}'`;
  const update = (args: string[], stdin?: string) =>
    runGitChecked(["update-index", ...args], path, failure, { stdin });
  await update(["--force-remove", "--", filepath]);
  if (entries.length === 0) return;
  const lines = entries.map(({ mode, oid, stage }) => `${mode} ${oid} ${stage}\t${filepath}\0`);
  await update(["-z", "--index-info"], lines.join(""));
}

/**
 * Commits what is staged, or exactly the given paths; returns the hash of the new commit. A version
 * that the application saves by itself must not fail for a rule of the project or for a key that is
 * not at hand, so only a commit of the user's own runs hooks and has to be signed where he signs.
 */
export async function gitCommit({
  path,
  message,
  amend = false,
  paths = [],
  byUser = false,
  author = [],
}: Repository & {
  message: string;
  amend?: boolean;
  paths?: string[];
  byUser?: boolean;
  /** Options that name somebody else. */
  author?: string[];
}): Promise<string> {
  // Else git compares all that is new, to print how many lines it has.
  const args = ["commit", "--quiet", "-m", message, ...author];
  if (amend) args.push("--amend");
  // Not by the option, which hooks would inherit: their own patterns would match nothing.
  if (paths.length > 0)
    args.push("--", ...paths.map((file) => `:(literal)${file.replaceAll(sep, "/")}`));
  const failure = "Failed to create commit";
  if (byUser) {
    const result = await runGit(await commitAuthorArgs(args), path, { withHooks: true });
    if (result.exitCode !== 0) {
      const reason = describeHookOutput(detailOf(result), path);
      throw externalError(
        `${failure}. ${reason || "A hook of the project has refused it and gives no reason."}`,
      );
    }
  } else await makeOwnCommit(path, args, failure);
  return gitResolveRef({ path });
}

export async function gitHasStagedChanges({ path }: Repository): Promise<boolean> {
  const result = await runGit(["diff", "--cached", "--quiet"], path);
  if (result.exitCode > 1) throw gitFailure("Failed to check staged changes", result);
  return result.exitCode === 1;
}

/** Untracked files and those that the system keeps for itself count as changes here. */
export async function gitIsClean({ path }: Repository): Promise<boolean> {
  return (await readStatus(path, "Failed to get status")).length === 0;
}

/** `action` completes the sentence "Workspace is not clean before ...". */
export async function requireCleanWorktree(path: string, action: string): Promise<void> {
  const changed = await readStatus(path, "Failed to get status");
  if (!changed.some((entry) => isUserVisiblePath(entry.path))) return;
  throw preconditionGitError(
    `Workspace is not clean before ${action}. Please commit or stash your changes manually and try again.`,
    GitErrorCode.UncommittedChanges,
  );
}

/** Whether a file is as the last commit holds it. An ignored one is in none. */
export async function gitIsPathClean({ path, filepath }: FileOfRepository): Promise<boolean> {
  const all = ["--untracked-files=all", "--ignored"];
  const args = literally("status", "--porcelain", ...all, "--", filepath);
  return (await readGit(args, path, `Failed to get status for ${filepath}`)).trim() === "";
}

/** Whether the user has gone back to this commit, or to one before it, and stays there. */
export async function gitIsBackAt({
  path,
  commit,
}: Repository & { commit: string }): Promise<boolean> {
  const leadsTo = async (one: string, other: string) =>
    (await runGit(["merge-base", "--is-ancestor", one, other], path)).exitCode === 0;
  if ((await readHead(path))?.commit === commit) return false;
  // Whoever rewrites the history keeps the later changes under other names.
  if (!(await leadsTo(commit, "HEAD"))) return false;
  let version = "HEAD";
  do {
    const search = ["-1", "--format=%s", `--grep=${restoreMessagePrefix}`];
    const { stdout } = await runGit(["log", ...search, `${commit}..${version}`, "--"], path);
    const [, after, restored] = /(after )?version ([0-9a-f]{40,64})$/.exec(stdout.trim()) ?? [];
    // One that begins with other words has undone a restore.
    if (!restored || !stdout.startsWith(restoreMessagePrefix)) return false;
    // With what was not committed at that moment, and may have been made upon this commit.
    if (after && restored === commit) return false;
    version = restored;
  } while (!(await leadsTo(version, commit)));
  return true;
}

/** Whether a file has changes that are staged, and others that are not. */
export async function gitIsStagedInPart({ path, filepath }: FileOfRepository): Promise<boolean> {
  const status = ["--no-optional-locks", "status", "--porcelain", "--untracked-files=no"];
  const args = literally(...status, "--", filepath);
  const entry = await readGit(args, path, `Failed to get status for ${filepath}`);
  // A conflict has letters of its own.
  return /^[MTARC][MTD] /.test(entry);
}

export async function readStatus(path: string, message: string): Promise<StatusEntry[]> {
  await excludePackagesAndData(path).catch((error: unknown) =>
    log.warn("Could not write ignore rules:", error),
  );
  await writeTrackedLogs(path);
  // Windows poll this: with the lock on the index it would make a commit or a checkout fail.
  const status = ["--no-optional-locks", "status", ignoreInsideSubmodules, "--porcelain", "-z"];
  const entries = parseStatus((await readGit(status, path, message)).split("\0"));
  const changed = await withoutOutdatedSubmodules(path, entries);
  return withoutBuildPolicy(path, await withoutEmptyFolders(path, changed));
}

/** No commit of ours holds these changes. */
async function withoutOutdatedSubmodules(path: string, entries: StatusEntry[]) {
  const isUnstaged = ({ code }: StatusEntry) => code === " M";
  if (!entries.some(isUnstaged)) return entries;
  const outdated = await listOutdatedSubmodules(path);
  return entries.filter((entry) => !(isUnstaged(entry) && outdated.has(entry.path)));
}

/** Git also names a new repository in which there is nothing to save. */
async function withoutEmptyFolders(path: string, entries: StatusEntry[]): Promise<StatusEntry[]> {
  const mayHoldOthers = foldersOfOthers(path).some((folder) => existsSync(folder));
  const isEmpty = async ({ code, path: folder }: StatusEntry) => {
    if (code !== "??" || !folder.endsWith("/")) return false;
    const isRepository = existsSync(join(path, folder, ".git"));
    // A submodule of another version may lie deeper.
    if (!isRepository && !mayHoldOthers) return false;
    const listed = isRepository ? [folder] : await listNewFiles(path, folder);
    return (await openRepositories(path, listed)).length === 0;
  };
  const empty = await mapConcurrently(entries, 8, isEmpty);
  return entries.filter((_, index) => !empty[index]);
}

async function listNewFiles(path: string, folder: string): Promise<string[]> {
  const args = literally("ls-files", "-z", "--others", "--exclude-standard", "--", folder);
  return (await readGit(args, path, "Failed to get status")).split("\0").filter(Boolean);
}
