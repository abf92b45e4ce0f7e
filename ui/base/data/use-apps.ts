import { queryOptions, skipToken, useQuery, useQueryClient } from "@tanstack/react-query";
import { useCallback } from "react";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { foundText } from "./found-text.ts";
import { queryKeys } from "../query-keys.ts";
import { useTextSearch } from "./use-text-search.ts";

export const appsQuery = queryOptions({
  queryKey: queryKeys.apps.all,
  queryFn: async () => (await ipcClient.app.listApps()).apps,
});

const noApps: readonly AppListItem[] = [];

/** Every app, newest first, and the way to fetch them and their collections again. */
export function useApps() {
  const queryClient = useQueryClient();
  /** Ends when the new list is there. */
  const refreshApps = useCallback(async () => {
    void queryClient.invalidateQueries({ queryKey: queryKeys.appCollections.all });
    await queryClient.invalidateQueries({ queryKey: queryKeys.apps.all });
  }, [queryClient]);
  const { data, isLoading, error } = useQuery(appsQuery);
  return { apps: data ?? noApps, loading: isLoading, error, refreshApps };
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
    search: async () =>
      (await ipcClient.app.searchApps(query)).map((app) => ({
        ...app,
        matchedChatMessage: app.matchedChatMessage && foundText(app.matchedChatMessage, query),
      })),
  });
  return { apps: hits, loading };
}
