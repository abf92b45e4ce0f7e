/*
 * Loads the list of apps under one query key, so that the components using it share a cache entry.
 */
import { queryOptions, useQuery } from "@tanstack/react-query";
import type { AppListItem } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

export const appsQuery = queryOptions({
  queryKey: queryKeys.apps.all,
  queryFn: async () => (await ipcClient.app.listApps()).apps,
});

/**
 * One constant, so that renders without data get the same array each time.
 */
const noApps: readonly AppListItem[] = [];

/** Every app; an empty list until they have loaded. */
export function useApps() {
  const { data, isLoading, error } = useQuery(appsQuery);
  return { apps: data ?? noApps, loading: isLoading, error };
}
