/*
 * Reads the deployments of one app and offers the two actions on them, refreshing and
 * disconnecting. All three work on the same cache entry, found by the app's id.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** A faster refresh would look as if the button had done nothing. */
const shortestRefreshMs = 750;

export function useVercelDeployments(appId: number) {
  const queryClient = useQueryClient();
  const { refreshApp } = useApp(appId);
  const queryKey = queryKeys.vercel.deployments({ appId });
  const deployments = useQuery({
    queryKey,
    queryFn: () => ipcClient.vercel.getDeployments({ appId }),
  });

  // Waits for both the fetch and the timer: a fetch of 200 ms keeps the button busy for 750 ms,
  // one of 2 s for 2 s. `refetch` resolves even when the fetch fails, so look for the failure in
  // `deployments.error`.
  const refresh = useMutation({
    mutationFn: () =>
      Promise.all([
        deployments.refetch(),
        new Promise((resolve) => setTimeout(resolve, shortestRefreshMs)),
      ]),
  });
  const disconnect = useMutation({
    mutationFn: () => ipcClient.vercel.disconnect({ appId }),
    async onSuccess() {
      // Comes first so that the view reading the list can give way before its entry is removed. A
      // project linked later then starts without the rows of the old one.
      await refreshApp();
      queryClient.removeQueries({ queryKey });
    },
  });
  return { deployments, refresh, disconnect };
}
