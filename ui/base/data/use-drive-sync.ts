import { queryOptions, useMutation, useQuery } from "@tanstack/react-query";
import type { DriveSyncResult } from "#bridge/contracts/google-drive.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { driveSyncStatusQuery } from "./drive-sync-status.ts";
import { queryKeys } from "../query-keys.ts";
import { showError, showSuccess, showWarning } from "../toasts/toasts.tsx";

export const driveAccountQuery = queryOptions({
  queryKey: queryKeys.googleDrive.account,
  queryFn: () => ipcClient.googleDrive.getAccountStatus(),
  staleTime: 0,
});

export function useDriveSync(appId: number) {
  const account = useQuery(driveAccountQuery);
  const project = useQuery(driveSyncStatusQuery(appId));
  // Also after a failure: sync stays enabled when its first run fails.
  const reportAndReload = (failure: string) => ({
    onError: (error: unknown) => showError(`${failure}: ${errorMessage(error) || "Unknown error"}`),
    onSettled: () => Promise.all([account.refetch(), project.refetch()]),
  });

  const connect = useMutation({
    mutationFn: () => ipcClient.googleDrive.connect(),
    onSuccess: () => showSuccess("Google Drive connected"),
    ...reportAndReload("Failed to connect Google Drive"),
  });
  const setEnabled = useMutation({
    mutationFn: (enabled: boolean) =>
      enabled
        ? ipcClient.googleDrive.enableProjectSync({ appId })
        : ipcClient.googleDrive.disableProjectSync({ appId }).then(() => null),
    onSuccess: (result) =>
      result
        ? showResult(result, "Drive sync enabled — ")
        : showSuccess("Drive sync disabled (files stay on Drive)"),
    ...reportAndReload("Failed to update Drive sync"),
  });
  const syncNow = useMutation({
    mutationFn: () => ipcClient.googleDrive.syncProjectNow({ appId }),
    onSuccess: (result) => showResult(result),
    ...reportAndReload("Sync failed"),
  });

  const isLoading = account.isLoading || project.isLoading;
  return { isLoading, account: account.data, project: project.data, connect, setEnabled, syncNow };
}

function showResult(result: DriveSyncResult, prefix = ""): void {
  (result.failed > 0 ? showWarning : showSuccess)(prefix + summarizeDriveSync(result));
}

function summarizeDriveSync(result: DriveSyncResult): string {
  const counts = {
    uploaded: result.uploaded,
    downloaded: result.downloaded,
    "removed locally": result.deletedLocal,
    "removed on Drive": result.deletedRemote,
    "conflicts kept as copies": result.conflicts,
    "could not be synced": result.failed,
  };
  const parts = Object.entries(counts).flatMap(([what, count]) =>
    count ? `${count} ${what}` : [],
  );
  return parts.join(", ") || "Already up to date";
}
