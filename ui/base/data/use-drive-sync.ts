/*
 * Combines the account's status and one app's sync status with three mutations that change them.
 * Each mutation reports its outcome as a toast and then fetches both statuses again. Sync results
 * are turned into a sentence of counts before they are shown.
 */
import { queryOptions, useMutation, useQuery } from "@tanstack/react-query";
import type { DriveSyncResult } from "#bridge/contracts/google-drive.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useTranslator } from "../translations/translator.ts";
import { driveSyncStatusQuery } from "./drive-sync-status.ts";
import { queryKeys } from "../query-keys.ts";
import type { Translate } from "../translations/text-keys.ts";
import { showError, showSuccess, showWarning } from "../toasts/toasts.tsx";

export const driveAccountQuery = queryOptions({
  queryKey: queryKeys.googleDrive.account,
  queryFn: () => ipcClient.googleDrive.getAccountStatus(),
  staleTime: 0,
});

export function useDriveSync(appId: number) {
  const { t } = useTranslator("home");
  const account = useQuery(driveAccountQuery);
  const project = useQuery(driveSyncStatusQuery(appId));
  // Also after a failure: sync stays enabled when its first run fails.
  const reportAndReload = (failure: string) => ({
    onError: (error: unknown) =>
      showError(`${failure}: ${errorMessage(error) || t("base.unknownError")}`),
    // The mutation waits for this promise, so it stays pending until both statuses have been
    // fetched again.
    onSettled: () => Promise.all([account.refetch(), project.refetch()]),
  });

  const connect = useMutation({
    mutationFn: () => ipcClient.googleDrive.connect(),
    onSuccess: () => showSuccess(t("base.data.googleDriveConnected")),
    ...reportAndReload(t("base.data.failedConnectGoogleDrive")),
  });
  // Disabling resolves to null, and by that `onSuccess` tells it from enabling, which brings a
  // sync result to summarize.
  const setEnabled = useMutation({
    mutationFn: (enabled: boolean) =>
      enabled
        ? ipcClient.googleDrive.enableProjectSync({ appId })
        : ipcClient.googleDrive.disableProjectSync({ appId }).then(() => null),
    onSuccess: (result) =>
      result
        ? showResult(t, result, (summary) => t("base.data.driveSyncEnabled", { summary }))
        : showSuccess(t("base.data.driveSyncDisabledFiles")),
    ...reportAndReload(t("base.data.failedUpdateDriveSync")),
  });
  const syncNow = useMutation({
    mutationFn: () => ipcClient.googleDrive.syncProjectNow({ appId }),
    onSuccess: (result) => showResult(t, result),
    ...reportAndReload(t("base.data.syncFailed")),
  });

  // True only during a first fetch; the refetch after a mutation does not set it once data is
  // there.
  const isLoading = account.isLoading || project.isLoading;
  return { isLoading, account: account.data, project: project.data, connect, setEnabled, syncNow };
}

function showResult(
  t: Translate<"home">,
  result: DriveSyncResult,
  inSentence = (summary: string) => summary,
): void {
  const summary = summarizeDriveSync(t, result);
  // A sync can succeed as a call and still have failed files, which makes it a warning.
  (result.failed > 0 ? showWarning : showSuccess)(inSentence(summary));
}

/**
 * Each name is both a field of the result and the end of a text key, and their order is that of
 * the summary.
 */
const outcomes = [
  "uploaded",
  "downloaded",
  "deletedLocal",
  "deletedRemote",
  "conflicts",
  "failed",
] as const;

function summarizeDriveSync(t: Translate<"home">, result: DriveSyncResult): string {
  // Counts of zero are dropped: 2 uploaded, 0 conflicts and 1 failed give two parts, joined by a
  // comma. With no parts the joined text is empty, and the up-to-date text takes its place.
  const parts = outcomes.flatMap((outcome) =>
    result[outcome] ? t(`base.driveSync.${outcome}`, { count: result[outcome] }) : [],
  );
  return parts.join(", ") || t("base.driveSync.upToDate");
}
