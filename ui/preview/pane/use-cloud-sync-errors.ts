import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { usePreviewIframeSend } from "#ui/shared/preview/frame/provider.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** Shows in the preview that local changes did not reach the app's cloud sandbox. */
export function useCloudSyncErrors(appId: number, isCloud: boolean): void {
  const send = usePreviewIframeSend(appId);
  const { data: status, dataUpdatedAt } = useQuery({
    queryKey: queryKeys.cloudSandboxes.status({ appId }),
    queryFn: () => ipcClient.app.getCloudSandboxStatus({ appId }),
    enabled: isCloud,
    refetchInterval: 15_000,
  });
  // Again after every poll: a page load removes the error although it still holds.
  useEffect(() => {
    if (!isCloud || !status || !dataUpdatedAt) return;
    const message = status.localSyncErrorMessage;
    send(message ? { type: "SYNC_ERROR", message } : { type: "SYNC_RECOVERED" });
  }, [isCloud, status, dataUpdatedAt, send]);
}
