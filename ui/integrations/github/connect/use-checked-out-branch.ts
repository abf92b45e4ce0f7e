import { noBranch } from "#bridge/shared/git-ref.ts";
import { useCurrentBranch } from "#ui/base/data/use-repository-status.ts";

/** Linking checks out the branch that it is given, so a form offers the one on which the user works. */
export function useCheckedOutBranch(appId: number): string | undefined {
  const branch = useCurrentBranch(appId).branchInfo?.branch;
  return branch === noBranch ? undefined : branch;
}
