import { type QueryClient, queryOptions } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

export const testSpecsQuery = (appId: number) =>
  queryOptions({
    queryKey: queryKeys.tests.list({ appId }),
    queryFn: () => ipcClient.tests.listAppTests({ appId }),
    // Specs also change in editors and through git, which nothing announces.
    staleTime: 0,
  });

export function knownSpecs(queryClient: QueryClient, appId: number) {
  return queryClient.getQueryData(testSpecsQuery(appId).queryKey)?.specs ?? [];
}
