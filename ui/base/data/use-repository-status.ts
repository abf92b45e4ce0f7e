import { skipToken, useQuery } from "@tanstack/react-query";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** Other programs change the files and the branch too, and nobody announces that. */
export const pollMs = 5000;

/** The branch is "<no-branch>" without a repository, and while an old version is checked out. */
export function useCurrentBranch(appId: number | null) {
  // Has the host look at the branch, too, and announce another one.
  useUncommittedFiles(appId);
  const { data, isStale } = useQuery({
    queryKey: queryKeys.branches.current({ appId: appId ?? 0 }),
    queryFn: appId === null ? skipToken : () => ipcClient.version.getCurrentBranch({ appId }),
    meta: { showErrorToast: true },
  });
  return { branchInfo: data, isStale };
}

const noFiles: readonly UncommittedFile[] = [];

export function useUncommittedFiles(appId: number | null) {
  const {
    data = noFiles,
    isLoading,
    isStale,
    refetch,
  } = useQuery({
    queryKey: queryKeys.uncommittedFiles.byApp({ appId: appId ?? 0 }),
    queryFn: appId === null ? skipToken : () => ipcClient.git.getUncommittedFiles({ appId }),
    refetchInterval: pollMs,
  });
  return {
    uncommittedFiles: data,
    hasUncommittedFiles: data.length > 0,
    isLoading,
    isStale,
    refetchUncommittedFiles: refetch,
  };
}
