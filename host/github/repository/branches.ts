// The caller of each of these holds the app's repository in the operation coordinator.
import {
  ErrorKind,
  errorMessage,
  preconditionError,
  VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { gitHubRepoUrl } from "#bridge/shared/github-url.ts";
import { folderOfApp, loadApp } from "#host/apps/app-records.ts";
import { keepStore } from "#host/apps/files/server-store.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { assertNoAnswerBegun } from "#host/chat/turns/running-streams.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import {
  gitCreateBranch,
  gitDeleteBranch,
  gitListLocalBranches,
  gitListRemoteBranches,
  gitNameBranch,
  gitRenameBranch,
} from "#host/git/branches.ts";
import { assertNoMergeOrRebase, gitIsMerged, requireCurrentBranch } from "#host/git/merges.ts";
import { gitCheckout, gitCommitExists, gitCurrentBranch } from "#host/git/refs.ts";
import { requireCleanWorktree } from "#host/git/working-tree.ts";
import { mergeBranch } from "./conflicts.ts";
import { recordSyncBranch, remoteOfApp } from "./link.ts";
import { fetchFromGitHub } from "./sync.ts";

const log = createLogger("git_branch_handlers");

const isLinked = (app: AppRecord) => Boolean(app.githubOrg && app.githubRepo);

/** Windows list the branches of the remote by their bare names, too, by which git does not know them. */
async function findBranch(appId: number, branch: string) {
  const path = folderOfApp(appId);
  const remote = await remoteOfApp(appId);
  const isOnlyRemote =
    !(await gitListLocalBranches({ path })).includes(branch) &&
    (await listRemoteBranches({ path, remote }))?.includes(branch) === true;
  const name = await gitNameBranch({ path, branch, remote: isOnlyRemote ? remote : undefined });
  return { isOnlyRemote, ref: name ?? branch };
}

/**
 * Merges a branch as GitHub has it by now: "Merged" would hide that a colleague's newest commits are missing.
 * Returns what is missing all the same.
 */
export async function mergeAppBranch(appId: number, branch: string): Promise<string | undefined> {
  const findTheirs = async (path: string) =>
    gitNameBranch({ path, branch, remote: await remoteOfApp(appId) });
  const isShared = isLinked(loadApp(appId)) && (await findTheirs(folderOfApp(appId))) !== null;
  const isOutdated = isShared && !(await tryFetch(appId));
  return writeInFolder(appId, "github:merge", async (path) => {
    await requireCurrentBranch({ path }, "merge a branch");
    const { ref } = await findBranch(appId, branch);
    if (!(await gitCommitExists({ path, commitHash: ref })))
      throw preconditionError(
        `Branch '${branch}' is gone. Somebody may have deleted it on GitHub.`,
      );
    await requireCleanWorktree(path, `merging branch '${branch}'`);
    const theirs = await findTheirs(path);
    // Whoever has been on that branch has a copy, which stays as it was then.
    const isBehind = theirs !== null && (await gitIsMerged({ path, branch: ref, into: theirs }));
    await mergeBranch({ path, branch: isBehind ? theirs : ref });
    if (isOutdated) return "GitHub could not be reached: what was pushed there since is missing.";
    const isWhole = theirs === null || (await gitIsMerged({ path, branch: theirs }));
    return isWhole
      ? undefined
      : "GitHub has other commits on that branch. Switch to it and sync, then merge it again.";
  });
}

/** Git itself would wait for minutes where a network answers nothing, and the branch may be here already. */
const patienceMs = 20_000;

async function tryFetch(appId: number): Promise<boolean> {
  try {
    await fetchFromGitHub(appId, AbortSignal.timeout(patienceMs));
    return true;
  } catch (error) {
    log.warn(`Could not fetch before a merge: ${errorMessage(error)}`);
    return false;
  }
}

/** Returns what that means for the entries that the app's server has stored. */
export async function switchAppBranch(appId: number, branch: string): Promise<string | void> {
  const path = folderOfApp(appId);
  // First, since an unfinished merge also makes the tree dirty, and has another way out.
  assertNoMergeOrRebase({ path }, "switch branches");
  assertNoAnswerBegun(appId, "switch branches");
  await requireCleanWorktree(path, `switching to branch '${branch}'`);
  const { isOnlyRemote, ref } = await findBranch(appId, branch);
  // Git itself does so only for a remote of the project's settings, and if no other has such a branch.
  if (isOnlyRemote) await gitCreateBranch({ path, branch, from: ref });
  const describeStore = await keepStore(path);
  await gitCheckout({ path, ref: branch });
  recordSyncBranch(appId, branch);
  return (await describeStore()) ?? undefined;
}

export async function createAppBranch(appId: number, branch: string, from?: string): Promise<void> {
  validateBranchName(branch);
  const start = from && (await findBranch(appId, from)).ref;
  await gitCreateBranch({ path: folderOfApp(appId), branch, from: start });
}

const branchNameFaults: [fault: RegExp, message: string][] = [
  [/^$|^.{256}/s, "Branch name must be between 1 and 255 characters"],
  [/[^\w/.-]|\.\./, "Branch name contains invalid characters"],
  [/^[-/]|^HEAD$|(\.|\.lock|\/)$/, "Invalid branch name"],
];

export function validateBranchName(name: string): void {
  const [, message] = branchNameFaults.find(([fault]) => fault.test(name)) ?? [];
  if (message) throw new VelkrinStudioError(message, ErrorKind.Validation);
}

/** Never deletes a branch of the remote. */
export async function deleteAppBranch(appId: number, branch: string): Promise<void> {
  const app = loadApp(appId);
  const path = resolveAppDirectory(app);
  const refusal = (reason: string) =>
    new VelkrinStudioError(`Branch '${branch}' ${reason}`, ErrorKind.Conflict);
  if ((await gitCurrentBranch({ path })) === branch)
    throw refusal("is the one that the app is on. Switch to another one first.");
  if ((await gitListLocalBranches({ path })).includes(branch)) {
    await gitDeleteBranch({ path, branch });
    return;
  }

  const remote = await listRemoteBranches({ path, remote: await remoteOfApp(appId) });
  if (!remote)
    throw refusal(
      "does not exist locally and remote branches could not be checked. Please try again later.",
    );
  if (remote.includes(branch)) {
    throw refusal(
      isLinked(app)
        ? `only exists on the remote. To delete it, please delete the branch on GitHub directly. Visit ${gitHubRepoUrl(`${app.githubOrg}/${app.githubRepo}`)}/branches to manage remote branches.`
        : "only exists on the remote and cannot be deleted locally. Please delete it from your remote Git hosting provider.",
    );
  }
  log.info(`Branch '${branch}' not found locally or remotely - may have already been deleted`);
}

export async function renameAppBranch(
  appId: number,
  oldBranch: string,
  newBranch: string,
): Promise<void> {
  const path = folderOfApp(appId);
  const isCurrent = (await gitCurrentBranch({ path })) === oldBranch;
  await gitRenameBranch({ path, oldBranch, newBranch });
  if (isCurrent) recordSyncBranch(appId, newBranch);
}

/** Null when git can't tell. */
function listRemoteBranches(of: { path: string; remote: string }): Promise<string[] | null> {
  return gitListRemoteBranches(of).catch((error: unknown) => {
    log.warn(`Failed to list remote branches: ${errorMessage(error)}`);
    return null;
  });
}
