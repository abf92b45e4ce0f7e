// The caller of each of these holds the app's repository in the operation coordinator.
import {
  gitCurrentBranch,
  gitFetch,
  gitPull,
  gitPush,
  gitRebaseOntoRemote,
  gitSetOriginRemote,
  isMissingRemoteRefError,
  requireCleanWorktree,
} from "#host/git/index.ts";
import { log } from "../log.ts";
import { concludeResolvedMerge } from "./conflicts.ts";
import { defaultBranch, remoteUrlOf, requireLink } from "./link.ts";

/** A normal push first merges what the remote has; the other modes replace the remote's branch. */
export async function pushToGitHub(
  appId: number,
  mode: "normal" | "force" | "lease",
): Promise<void> {
  const link = await pointOriginAtLink(appId);
  if (mode === "normal") await pullIfOnRemote(link);
  await gitPush({ ...link, force: mode === "force", forceWithLease: mode === "lease" });
}

/** Pulls the branch that is checked out. */
export async function pullFromGitHub(appId: number): Promise<void> {
  const link = await pointOriginAtLink(appId);
  await pullIfOnRemote({ ...link, branch: (await gitCurrentBranch(link)) ?? defaultBranch });
}

export async function fetchFromGitHub(appId: number): Promise<void> {
  await gitFetch(await pointOriginAtLink(appId));
}

export async function rebaseOntoRemote(appId: number): Promise<void> {
  const link = await pointOriginAtLink(appId);
  await gitFetch(link);
  await requireCleanWorktree(link.path, "rebase");
  await gitRebaseOntoRemote(link);
}

async function pointOriginAtLink(appId: number) {
  const link = requireLink(appId);
  await gitSetOriginRemote({ path: link.path, url: remoteUrlOf(link) });
  return link;
}

async function pullIfOnRemote(pull: {
  path: string;
  token: string;
  branch: string;
}): Promise<void> {
  // Git refuses to pull while a merge is open, also one that the user has resolved and staged.
  await concludeResolvedMerge(pull.path);
  try {
    await gitPull(pull);
  } catch (error) {
    if (!isMissingRemoteRefError(error)) throw error;
    log.debug("[GitHub Handler] Remote branch missing during pull, continuing");
  }
}
