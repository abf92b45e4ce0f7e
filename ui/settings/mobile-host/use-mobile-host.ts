/*
 * Reads the host's state through three queries and changes it through one shared mutation hook.
 * The status and the pending pairings are polled; the grants are not, and rely on a successful
 * action to invalidate them along with everything else under `queryKeys.morvint.all`.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

const refetchInterval = 5_000;

export function useMobileHostStatus() {
  return useQuery({
    queryKey: queryKeys.morvint.status,
    queryFn: () => ipcClient.morvint.getStatus(),
    refetchInterval,
  });
}

/** The host asks the control plane for them only when a window does. */
export function usePendingPairings() {
  const { data } = useQuery({
    queryKey: queryKeys.morvint.pendingPairings,
    queryFn: () => ipcClient.morvint.listPendingPairings(),
    refetchInterval,
  });
  return data?.pairings ?? [];
}

export function useActiveGrants() {
  const { data } = useQuery({
    queryKey: queryKeys.morvint.grants,
    queryFn: () => ipcClient.morvint.listGrants(),
  });
  // The filter makes a new array on each render, so the result is no stable dependency for an
  // effect or a memo.
  return data?.grants.filter(({ status }) => status === "active") ?? [];
}

/** A request that reports its end in a toast. The error's message follows `failure`. */
export function useHostAction(
  request: () => Promise<unknown>,
  texts: { success: string; failure: string },
) {
  const queryClient = useQueryClient();
  const { mutate, isPending } = useMutation({
    mutationFn: request,
    onSuccess() {
      showSuccess(texts.success);
      // Returning the promise keeps `isPending` true until the active queries have refetched, so a
      // button stays busy until the new state is there.
      return queryClient.invalidateQueries({ queryKey: queryKeys.morvint.all });
    },
    onError: (error) => showError(`${texts.failure}: ${error.message}`),
  });
  // `run` takes no arguments, so it can be an `onClick` without the event becoming the mutation's
  // input.
  return { run: () => mutate(), isPending };
}
