import { previewBranchPrefix } from "#bridge/shared/git-ref.ts";
import { gitCreateBranch, gitUnreferencedHead } from "#host/git/index.ts";

/**
 * A turn that runs during a preview commits on the detached HEAD, where the next checkout would
 * leave its work behind. This gives such commits a branch, and returns a warning that names it.
 */
export async function keepStrayCommits(path: string): Promise<string | null> {
  const head = await gitUnreferencedHead({ path });
  if (head === null) return null;
  const branch = previewBranchPrefix + head.slice(0, 7);
  await gitCreateBranch({ path, branch });
  return `Changes that were committed while viewing an earlier version are kept on the branch ${branch}. The version history leads to it.`;
}
