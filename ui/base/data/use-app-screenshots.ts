import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The pictures of an app's versions, the newest first. */
export function useAppScreenshots(appId: number) {
  const { data } = useQuery({
    queryKey: queryKeys.apps.screenshots({ appId }),
    queryFn: () => ipcClient.app.listAppScreenshots({ appId }),
  });
  return data?.screenshots ?? [];
}
