import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The answers belong to the moment of typing; nothing but another name asks again. */
const askOnce = {
  refetchOnMount: false,
  refetchOnReconnect: false,
  refetchOnWindowFocus: false,
  // A name may be free again a moment later.
  gcTime: 0,
} as const;

/** Whether an app with this name exists. */
export function useAppNameCheck(name: string) {
  return useQuery({
    queryKey: queryKeys.appName.check({ name }),
    queryFn: () => ipcClient.app.checkAppName({ appName: name }),
    enabled: name.trim() !== "",
    ...askOnce,
  });
}

/** The folder that an app would get for this name. The folder of `appId` itself counts as free. */
export function useAppFolderNamePreview(name: string, appId?: number) {
  return useQuery({
    queryKey: queryKeys.appName.folderPreview({ name, appId }),
    queryFn: async () => (await ipcClient.app.previewAppFolderName({ name, appId })).folderName,
    enabled: name.trim() !== "",
    ...askOnce,
  });
}
