// The caller of each of these holds the app's repository in the operation coordinator.
import { loadApp } from "#host/apps/app-records.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { gitReadConflict } from "#host/git/conflict-markers.ts";
import { GitErrorCode, preconditionGitError } from "#host/git/errors.ts";
import {
  gitConcludeMerge,
  gitConflictedFiles,
  gitMerge,
  gitMergeAbort,
  gitRebaseContinue,
  isMergeInProgress,
  isRebaseInProgress,
} from "#host/git/merges.ts";
import { gitStagePaths } from "#host/git/stage-paths.ts";

async function readConflicts(path: string) {
  const conflicts = { resolved: [] as string[], open: [] as string[] };
  for (const filepath of await gitConflictedFiles({ path })) {
    const state = await gitReadConflict({ path, filepath });
    conflicts[state === "resolved" ? "resolved" : "open"].push(filepath);
  }
  return conflicts;
}

export const listOpenConflicts = async (path: string) => (await readConflicts(path)).open;

/**
 * Tells git about the conflicts that were resolved by editing their files. With none left, a merge is
 * committed and a rebase can be continued.
 */
export async function acceptResolvedConflicts(path: string): Promise<void> {
  const { resolved, open } = await readConflicts(path);
  if (resolved.length > 0) await gitStagePaths({ path, filepaths: resolved });
  if (open.length > 0) return;
  // A rebase begins with a clean tree, and does not continue while any change is unstaged.
  if (isRebaseInProgress({ path }))
    await gitStagePaths({ path, filepaths: ["."], onlyTracked: true });
  else await gitConcludeMerge({ path });
}

/**
 * Git also stops where it has nothing but a remark on the names of files, as when one side has renamed the
 * folder in which the other has added one.
 */
export async function mergeBranch(merge: Parameters<typeof gitMerge>[0]): Promise<void> {
  const { path } = merge;
  const isAnotherOpen = isMergeInProgress({ path });
  try {
    await gitMerge(merge);
  } catch (error) {
    const hasStopped = isMergeInProgress({ path }) && !isAnotherOpen;
    if (!hasStopped || (await listOpenConflicts(path)).length > 0) throw error;
    await acceptResolvedConflicts(path);
  }
}

/** Takes along what was changed where the rebase had stopped. */
export async function continueRebase(path: string): Promise<void> {
  await acceptResolvedConflicts(path);
  await gitRebaseContinue({ path });
  if (isRebaseInProgress({ path }))
    throw preconditionGitError(
      "The rebase has stopped again, for you to change a commit. Go on when you are ready.",
      GitErrorCode.RebaseInProgress,
    );
}

type Abort = (...args: Parameters<typeof gitMergeAbort>) => Promise<string | null | void>;

/** A merge that has been concluded already stays: only the push that would follow is cancelled. */
export const cancelMerge: Abort = async (merge) => {
  if (isMergeInProgress(merge) || (await gitConflictedFiles(merge)).length > 0)
    await gitMergeAbort(merge);
};

/** Returns where the conflicts are kept that somebody has resolved. */
export async function abort(appId: number, work: Abort): Promise<string | undefined> {
  const app = loadApp(appId);
  const path = resolveAppDirectory(app);
  const { result: branch, warning } = await replaceFiles(path, ({ keepFiles }) =>
    work({ path, keepFiles }),
  );
  const commits =
    branch && `The commits that were rebased already are kept on the branch ${branch}`;
  return [warning, commits].filter(Boolean).join(". ") || undefined;
}
