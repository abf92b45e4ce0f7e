/*
 * Reads the local and remote branches of an app as one sorted list. The current branch goes into
 * the query key, so a switch loads the list anew, and nothing loads until it is known.
 */
import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useCurrentBranch } from "#ui/base/data/use-repository-status.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

export interface BranchInventory {
  /** The local ones and those of the remote. */
  branches: string[];
  currentBranch: string | null;
}

const noBranches: BranchInventory = { branches: [], currentBranch: null };

export function useBranchInventory(appId: number) {
  // Another program that switches the branch may have made it, too.
  const current = useCurrentBranch(appId).branchInfo?.branch;
  const { data = noBranches, isPending } = useQuery({
    queryKey: queryKeys.branches.inventory({ appId, current }),
    enabled: current !== undefined,
    // Shows the former list while the new one loads, unless it belongs to another app.
    placeholderData: (former, query) => (query?.queryKey[1] === appId ? former : undefined),
    async queryFn(): Promise<BranchInventory> {
      // A failing remote counts as having no branches, while a failing local list fails the query.
      const [local, remote] = await Promise.all([
        ipcClient.github.listLocalBranches({ appId }),
        ipcClient.github.listRemoteBranches({ appId }).catch(() => []),
      ]);
      // Local main and dev with remote main and fix give dev, fix, main.
      const branches = [...new Set([...local.branches, ...remote])].toSorted();
      return { branches, currentBranch: local.current };
    },
    meta: { showErrorToast: true },
  });
  return { inventory: data, isPending };
}
