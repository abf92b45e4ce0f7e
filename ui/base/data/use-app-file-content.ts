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

/** The text of a file of an app, and when it was read. It stays available when a later read fails. */
export function useAppFileContent(appId: number | null, filePath: string) {
  const query = useQuery(appFileContentQuery(appId, filePath));
  const { data, dataUpdatedAt: readAt, isLoading, error, refetch } = query;
  return { content: data ?? null, readAt, loading: isLoading, error, refreshFile: refetch };
}
