import { skipToken, useQuery, useQueryClient } from "@tanstack/react-query";
import { useCallback } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/shell/query-keys.ts";
import { useApps as useAppList } from "#ui/shell/services/use-apps.ts";
import { useTextSearch } from "./use-text-search.ts";

/** Every app, newest first, and the way to fetch them and their collections again. */
export function useApps() {
  const queryClient = useQueryClient();
  /** Ends when the new list is there. */
  const refreshApps = useCallback(async () => {
    void queryClient.invalidateQueries({ queryKey: queryKeys.appCollections.all });
    await queryClient.invalidateQueries({ queryKey: queryKeys.apps.all });
  }, [queryClient]);
  return { ...useAppList(), refreshApps };
}

/** One app with its files and services; nothing is asked while `appId` is null. */
export function useApp(appId: number | null) {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.apps.detail({ appId: appId ?? 0 }),
    queryFn: appId === null ? skipToken : () => ipcClient.app.getApp(appId),
  });
  return { app: data, loading: isLoading, error, refreshApp: refetch };
}

/** Searches the names of apps and what was said in their chats. */
export function useSearchApps(query: string) {
  const { hits, loading } = useTextSearch(query, {
    queryKey: queryKeys.apps.search({ query }),
    search: () => ipcClient.app.searchApps(query),
  });
  return { apps: hits, loading };
}
