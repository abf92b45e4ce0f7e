// The caller of each of these holds the app's repository in the operation coordinator.
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { GitErrorCode, isMissingRemoteRefError, preconditionGitError } from "#host/git/errors.ts";
import { gitFindNewSecrets } from "#host/git/local-excludes.ts";
import { gitRebaseOntoRemote, isRebaseInProgress, requireCurrentBranch } from "#host/git/merges.ts";
import { gitKeepCommit } from "#host/git/refs.ts";
import {
  gitFetch,
  gitFetchBranch,
  gitListReplaced,
  gitMergeFetched,
  gitPush,
  gitSetOriginRemote,
} from "#host/git/remotes.ts";
import { requireCleanWorktree } from "#host/git/working-tree.ts";
import { log } from "../log.ts";
import { acceptResolvedConflicts } from "./conflicts.ts";
import { recordSyncBranch, remoteUrlOf, requireLink } from "./link.ts";

interface Push {
  mode: "normal" | "force" | "lease";
  replaces?: string | undefined;
  withSecrets?: boolean | undefined;
}

/**
 * A normal push first merges what the remote has; the other modes replace the remote's branch, as far
 * as the user knows it. Returns where its commits are kept.
 */
export async function pushToGitHub(appId: number, push: Push): Promise<string | undefined> {
  const link = await findPushedBranch(appId, push.mode);
  if (push.mode !== "normal") return forcePush(link, push.replaces);
  await pullIfOnRemote(appId, link);
  // The other modes are offered after this one.
  if (!push.withSecrets) await assertNoNewSecrets(link);
  await gitPush(link);
  return undefined;
}

/** With a lease it is the way out of a paused rebase, during which no branch is checked out. */
const findPushedBranch = (appId: number, mode: Push["mode"]) =>
  mode === "lease" ? pointOriginAtLink(appId) : followCurrentBranch(appId, "sync");

type Link = Awaited<ReturnType<typeof findPushedBranch>>;

async function forcePush(link: Link, known: string | undefined): Promise<string | undefined> {
  const { head, commits } = await gitListReplaced(link);
  if (commits.length === 0) {
    await gitPush({ ...link, replaces: known ?? head });
    return undefined;
  }
  if (known === undefined) {
    const message = "GitHub has commits that this app does not have. Nothing was replaced.";
    throw preconditionGitError(message, GitErrorCode.NonFastForward);
  }
  const branch = await gitKeepCommit({ path: link.path, commit: known });
  await gitPush({ ...link, replaces: known });
  return `What was on GitHub is kept on the branch ${branch}`;
}

export async function listReplacedCommits(appId: number) {
  const isPaused = isRebaseInProgress(requireLink(appId));
  const link = await findPushedBranch(appId, isPaused ? "lease" : "force");
  await gitFetch(link);
  return gitListReplaced(link);
}

/** Versions may hold a file from before the application kept such files out of them. */
async function assertNoNewSecrets(link: { path: string; branch: string }): Promise<void> {
  const files = await gitFindNewSecrets(link.path, link.branch);
  if (files.length === 0) return;
  const names = new Intl.ListFormat("en").format(files.slice(0, 5));
  throw preconditionGitError(
    `Nothing was pushed: versions of this app contain ${names}. Such files mostly hold passwords or keys, and everyone who may see the repository on GitHub could read them.`,
    GitErrorCode.NewSecrets,
  );
}

export async function pullFromGitHub(appId: number): Promise<void> {
  await pullIfOnRemote(appId, await followCurrentBranch(appId, "pull"));
}

export async function fetchFromGitHub(appId: number): Promise<void> {
  await gitFetch(await pointOriginAtLink(appId));
}

export async function rebaseOntoRemote(appId: number): Promise<void> {
  const link = await followCurrentBranch(appId, "rebase");
  await gitFetch(link);
  await writeInFolder(appId, "github:rebase", async () => {
    await requireCleanWorktree(link.path, "rebase");
    await gitRebaseOntoRemote(link);
  });
}

/**
 * The stored branch is out of date after a switch or a rename outside the GitHub panel. Pulling it
 * would merge another branch into the one that is checked out, or into a previewed version.
 */
async function followCurrentBranch(appId: number, action: string) {
  const link = await pointOriginAtLink(appId);
  const branch = await requireCurrentBranch(link, action);
  if (branch !== link.branch) recordSyncBranch(appId, branch);
  return { ...link, branch };
}

async function pointOriginAtLink(appId: number) {
  const link = requireLink(appId);
  await gitSetOriginRemote({ path: link.path, url: remoteUrlOf(link) });
  return link;
}

async function pullIfOnRemote(
  appId: number,
  pull: { path: string; token: string; branch: string },
): Promise<void> {
  const merge = (step: (path: string) => Promise<void>) =>
    writeInFolder(appId, "github:pull", step);
  // Git refuses to pull while a merge is open, also one that the user has resolved.
  await merge(acceptResolvedConflicts);
  try {
    await gitFetchBranch(pull);
  } catch (error) {
    if (!isMissingRemoteRefError(error)) throw error;
    log.debug("[GitHub Handler] Remote branch missing during pull, continuing");
    return;
  }
  await merge((path) => gitMergeFetched({ path }));
}
