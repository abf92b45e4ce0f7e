// The caller of each of these holds the app's repository in the operation coordinator.
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { gitNameBranch } from "#host/git/branches.ts";
import { GitErrorCode, preconditionGitError } from "#host/git/errors.ts";
import { gitRebaseOntoRemote, isRebaseInProgress, requireCurrentBranch } from "#host/git/merges.ts";
import { gitListUnpublished, gitPush } from "#host/git/publish.ts";
import { gitKeepCommit } from "#host/git/refs.ts";
import { gitFetch, gitListReplaced } from "#host/git/remotes.ts";
import { gitListLeftBehind } from "#host/git/submodules.ts";
import { requireCleanWorktree } from "#host/git/working-tree.ts";
import { log } from "../log.ts";
import { acceptResolvedConflicts, mergeBranch } from "./conflicts.ts";
import { reachLink, recordSyncBranch, requireLink } from "./link.ts";

interface Push {
  mode: "normal" | "force" | "lease";
  replaces?: string | undefined;
  seen?: string | undefined;
}

/**
 * A normal push first merges what the remote has; the other modes replace the remote's branch, as far
 * as the user knows it. Returns where its commits are kept, and what is not on GitHub all the same.
 */
export async function pushToGitHub(appId: number, push: Push): Promise<string> {
  const link = await findPushedBranch(appId, push.mode);
  const notes: string[] = [];
  if (push.mode === "normal") {
    await pull(appId, link);
    await gitPush(link, { branch: link.branch, seen: push.seen });
  } else notes.push(...(await forcePush(link, push)));
  // The push has succeeded, whatever state a submodule is in.
  const leftBehind = await gitListLeftBehind(link.path).catch((error: unknown) => {
    log.warn("Could not look into the submodules:", error);
    return [];
  });
  for (const folder of leftBehind)
    notes.push(`The changes in ${folder} are not there: it is a git repository of its own.`);
  return notes.join(" ");
}

/** With a lease it is the way out of a paused rebase, during which no branch is checked out. */
const findPushedBranch = (appId: number, mode: Push["mode"]) =>
  mode === "lease" ? reachLink(appId) : followCurrentBranch(appId, "sync");

type Link = Awaited<ReturnType<typeof findPushedBranch>>;

async function forcePush(link: Link, { replaces: known, seen }: Push): Promise<string[]> {
  const { branch } = link;
  const { head, commits } = await gitListReplaced(link);
  if (commits.length === 0) {
    await gitPush(link, { branch, replaces: known ?? head, seen });
    return [];
  }
  if (known === undefined) {
    const message = "GitHub has commits that this app does not have. Nothing was replaced.";
    throw preconditionGitError(message, GitErrorCode.NonFastForward);
  }
  const kept = await gitKeepCommit({ path: link.path, commit: known });
  await gitPush(link, { branch, replaces: known, seen });
  return [`What was on GitHub is kept on the branch ${kept}.`];
}

/** What a push would publish, and what a forced one would replace. */
export async function describePush(appId: number) {
  const isPaused = isRebaseInProgress(requireLink(appId));
  const link = await findPushedBranch(appId, isPaused ? "lease" : "force");
  await gitFetch(link);
  const { commit, files, fileServers } = await gitListUnpublished(link);
  return { replaced: await gitListReplaced(link), commit, files, fileServers };
}

export async function pullFromGitHub(appId: number): Promise<void> {
  await pull(appId, await followCurrentBranch(appId, "pull"));
}

export async function fetchFromGitHub(appId: number, signal?: AbortSignal): Promise<void> {
  await gitFetch(await reachLink(appId), signal);
}

export async function rebaseOntoRemote(appId: number): Promise<void> {
  const link = await followCurrentBranch(appId, "rebase");
  await gitFetch(link);
  await writeInFolder(appId, "github:rebase", async (path) => {
    await requireCleanWorktree(path, "rebase");
    const upstream = await gitNameBranch({ ...link, remote: link.name });
    await gitRebaseOntoRemote({ path, upstream: upstream ?? `${link.name}/${link.branch}` });
  });
}

/**
 * The stored branch is out of date after a switch or a rename outside the GitHub panel. Pulling it
 * would merge another branch into the one that is checked out, or into a previewed version.
 */
async function followCurrentBranch(appId: number, action: string) {
  const link = await reachLink(appId);
  const branch = await requireCurrentBranch(link, action);
  if (branch !== link.branch) recordSyncBranch(appId, branch);
  return { ...link, branch };
}

async function pull(appId: number, link: Link): Promise<void> {
  // Git refuses to pull while a merge is open, also one that the user has resolved.
  await writeInFolder(appId, "github:pull", acceptResolvedConflicts);
  await gitFetch(link);
  const branch = await gitNameBranch({ ...link, remote: link.name });
  // The first push of a branch creates it there.
  if (!branch) return;
  await writeInFolder(appId, "github:pull", (path) =>
    mergeBranch({ path, branch, during: "pull" }),
  );
}
