import { skipToken, useQuery } from "@tanstack/react-query";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The branch is "<no-branch>" without a repository, and while an old version is checked out. */
export function useCurrentBranch(appId: number | null) {
  const { data, isLoading, refetch } = useQuery({
    queryKey: queryKeys.branches.current({ appId: appId ?? 0 }),
    queryFn: appId === null ? skipToken : () => ipcClient.version.getCurrentBranch({ appId }),
    meta: { showErrorToast: true },
  });
  return { branchInfo: data, isLoading, refetchBranchInfo: refetch };
}

const noFiles: readonly UncommittedFile[] = [];
/** Other programs change the files too, and nobody announces that. */
const pollMs = 5000;

export function useUncommittedFiles(appId: number | null) {
  const {
    data = noFiles,
    isLoading,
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
    refetchUncommittedFiles: refetch,
  };
}
