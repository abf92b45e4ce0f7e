/*
 * Turns a finished operation into the success banner that onOpSucceeded shows. Operations whose
 * notice names a branch or depends on a mode build their text in a switch, and the others look it
 * up in a table.
 */
import type { GitHubOp, GitHubOpsBanner } from "#bridge/shared/machines/github-ops.ts";

export function completionBanner(op: GitHubOp): GitHubOpsBanner | null {
  const message = successNotice(op);
  return message === null ? null : { kind: "success", completedOperation: op.type, message };
}

/**
 * An operation without a case in successNotice needs an entry here. Null means that its success is
 * not announced, and completionBanner then returns null instead of an empty banner.
 */
const plainNotices = {
  push: "Successfully pushed to GitHub!",
  pull: "Pulled latest changes from remote",
  fetch: "Fetched latest remote branches",
  rebase: "Rebase completed successfully.",
  "rebase-continue": "Rebase continued. You can sync when ready.",
  "rebase-abort": "Rebase aborted. You can try syncing again.",
  "merge-abort": "Sync cancelled",
  disconnect: null,
};

function successNotice(op: GitHubOp): string | null {
  switch (op.type) {
    case "merge":
      return `Merged '${op.branch}'`;
    case "switch":
      return `Switched to branch '${op.branch}'`;
    case "create-branch":
      return `Branch '${op.name}' created`;
    case "delete-branch":
      return `Branch '${op.branch}' deleted`;
    case "rename-branch":
      return `Renamed '${op.oldBranch}' to '${op.newBranch}'`;
    case "connect-repo":
      return op.mode === "create"
        ? "Repository created and linked successfully."
        : "Connected to repository successfully.";
    default:
      return plainNotices[op.type];
  }
}
