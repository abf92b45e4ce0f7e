import { previewBranchPrefix } from "#bridge/shared/git-ref.ts";
import { gitCommitFilesOf, gitCreateBranch, gitKeepStrayCommits } from "#host/git/index.ts";

/** Returns a warning that names the branch of what the user has committed during a preview. */
export async function keepStrayCommits(path: string): Promise<string | null> {
  const branch = await gitKeepStrayCommits(path);
  if (branch === null) return null;
  return `Changes that were committed while viewing an earlier version are kept on the branch ${branch}. The version history leads to it.`;
}

/** Gives a branch to changes that an undo is about to replace: once the chat goes on, no redo has them. */
export async function keepReplacedChanges(
  path: string,
  snapshot: string,
  files: string[],
): Promise<string | null> {
  if (files.length === 0) return null;
  const message = `Changes that were replaced in ${files.join(", ")}`;
  const commit = await gitCommitFilesOf({ path, snapshot, files, message });
  if (commit === null) return null;
  const branch = await createBranch(path, commit);
  return `Your later changes are kept on the branch ${branch}. The version history leads to it.`;
}

async function createBranch(path: string, commit: string): Promise<string> {
  const branch = previewBranchPrefix + commit.slice(0, 7);
  await gitCreateBranch({ path, branch, from: commit });
  return branch;
}
