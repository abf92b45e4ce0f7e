import type { GitHubOp } from "#bridge/shared/machines/github-ops.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { type AppOperationRequest, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { gitRebaseAbort } from "#host/git/merges.ts";
import {
  createAppBranch,
  deleteAppBranch,
  mergeAppBranch,
  renameAppBranch,
  switchAppBranch,
} from "../repository/branches.ts";
import { abort, cancelMerge, continueRebase } from "../repository/conflicts.ts";
import { connectExistingGitHubRepo, createGitHubRepo } from "../repository/connect.ts";
import { disconnectGitHubRepo } from "../repository/link.ts";
import {
  fetchFromGitHub,
  pullFromGitHub,
  pushToGitHub,
  rebaseOntoRemote,
} from "../repository/sync.ts";

/** Each completes "Stop the recording session before you ...". */
const actions = {
  push: "push to GitHub",
  pull: "pull from GitHub",
  fetch: "fetch from GitHub",
  rebase: "rebase",
  "rebase-continue": "continue the rebase",
  "rebase-abort": "abort the rebase",
  "merge-abort": "abort the merge",
  merge: "merge a branch",
  switch: "switch branches",
  "create-branch": "create a branch",
  "delete-branch": "delete a branch",
  "rename-branch": "rename a branch",
  "connect-repo": "connect a GitHub repository",
  "verify-resolution": "verify the resolution",
};

const localFileOps: ReadonlySet<string> = new Set<keyof typeof actions>([
  "rebase-continue",
  "rebase-abort",
  "merge-abort",
  "switch",
  "verify-resolution",
]);

/** What an operation holds in the app operation coordinator while it runs. */
export function claimsOf(
  appId: number,
  type: keyof typeof actions | "disconnect",
): AppOperationRequest {
  const operation = `github:${type}`;
  if (type === "disconnect") return { appId, operation, resources: ["metadata"] };
  const resources: AppOperationRequest["resources"] = [readResourceClaim("app-path"), "repository"];
  if (type === "connect-repo") resources.push("metadata");
  // Other operations wait for the network, and claim the files for their local steps.
  if (localFileOps.has(type)) resources.push("files");
  return { appId, operation, resources, refuseWhenRecording: actions[type] };
}

/**
 * A preview of an earlier version could never return to a branch that is gone, or has another name. And the
 * branch that is made for a repository would begin at that version.
 */
export const endsPreview = ({ type }: GitHubOp): boolean =>
  ["delete-branch", "rename-branch", "connect-repo"].includes(type);

/** Returns what the user should know besides the success. */
export async function performGitHubOp(appId: number, op: GitHubOp): Promise<string | void> {
  const run = () => runOp(appId, op);
  return localFileOps.has(op.type) ? writeInFolder(appId, `github:${op.type}`, run) : run();
}

async function runOp(appId: number, op: GitHubOp): Promise<string | void> {
  switch (op.type) {
    case "push":
      return pushToGitHub(appId, op);
    case "pull":
      return pullFromGitHub(appId);
    case "fetch":
      return fetchFromGitHub(appId);
    case "rebase":
      return rebaseOntoRemote(appId);
    case "rebase-continue":
      return continueRebase(folderOfApp(appId));
    case "rebase-abort":
      return abort(appId, gitRebaseAbort);
    case "merge-abort":
      return abort(appId, cancelMerge);
    case "merge":
      return mergeAppBranch(appId, op.branch);
    case "switch":
      return switchAppBranch(appId, op.branch);
    case "create-branch":
      return createAppBranch(appId, op.name, op.from);
    case "delete-branch":
      return deleteAppBranch(appId, op.branch);
    case "rename-branch":
      return renameAppBranch(appId, op.oldBranch, op.newBranch);
    case "disconnect":
      return disconnectGitHubRepo(appId);
    default:
      return op.mode === "create"
        ? createGitHubRepo(appId, op)
        : connectExistingGitHubRepo(appId, op);
  }
}
