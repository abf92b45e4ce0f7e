import { queryOptions } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** Read anew by each view that opens: another window may have changed it. */
export const driveSyncStatusQuery = (appId: number) =>
  queryOptions({
    queryKey: queryKeys.googleDrive.project({ appId }),
    queryFn: () => ipcClient.googleDrive.getProjectSyncStatus({ appId }),
    staleTime: 0,
  });
