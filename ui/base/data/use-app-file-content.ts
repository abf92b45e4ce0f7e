import { queryOptions, skipToken, useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

export const appFileContentQuery = (appId: number | null, filePath: string) =>
  queryOptions({
    queryKey: queryKeys.appFiles.content({ appId: appId ?? 0, filePath }),
    queryFn: appId === null ? skipToken : () => ipcClient.app.readAppFile({ appId, filePath }),
    // Other programs change files too, and nobody announces that.
    staleTime: 0,
  });

/** The text of a file of an app. It stays available when a later read fails. */
export function useAppFileContent(appId: number | null, filePath: string) {
  const { data, isLoading, error, refetch } = useQuery(appFileContentQuery(appId, filePath));
  return { content: data ?? null, loading: isLoading, error, refreshFile: refetch };
}
