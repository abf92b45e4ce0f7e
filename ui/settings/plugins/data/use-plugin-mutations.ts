/*
 * Wraps the MCP requests that change something as mutations with common handling of success and
 * failure. After a success the listed queries are invalidated; updating or disconnecting a server
 * also resets its tool list.
 */
import { type QueryKey, useMutation, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

const { servers, catalog, consents, toolsByServer } = queryKeys.mcp;

/** Each shows its own failure in a toast. */
export function usePluginMutations() {
  const { mcp } = ipcClient;
  return {
    createServer: usePluginMutation(mcp.createServer, [servers]),
    addFromCatalog: usePluginMutation(mcp.addFromCatalog, [servers, catalog]),
    updateServer: usePluginMutation(mcp.updateServer, [servers], ({ id }) => id),
    deleteServer: usePluginMutation(mcp.deleteServer, [servers, catalog]),
    setToolConsent: usePluginMutation(mcp.setToolConsent, [consents]),
    setAllToolConsents: usePluginMutation(mcp.setAllToolConsents, [consents]),
    // The host announces the end of an attempt to every window.
    startOAuth: usePluginMutation(mcp.startOAuth, [servers]),
    disconnectOAuth: usePluginMutation(mcp.disconnectOAuth, [servers], (id) => id),
  };
}

/** `relistedServer` names the server whose tools are listed afresh; nothing waits for that. */
function usePluginMutation<Input, Output>(
  request: (input: Input) => Promise<Output>,
  refreshed: QueryKey[],
  relistedServer?: (input: Input) => number,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (input: Input) => request(input),
    async onSuccess(_output, input) {
      // A reset drops the cached tools at once, where an invalidation would keep showing the old
      // listing, such as a refusal, until the new one arrives.
      if (relistedServer)
        void queryClient.resetQueries({ queryKey: toolsByServer.one(relistedServer(input)) });
      // React Query awaits this handler, so the mutation stays pending, and `mutateAsync`
      // unresolved, until the active queries among these have been fetched again. Callers then
      // find the lists up to date.
      await Promise.all(refreshed.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
    },
    onError: (error) => showError(error.message),
  });
}
