/*
 * Reads the MCP catalog, the OAuth callback port and whether OAuth storage is encrypted, each
 * cached under its own query key. The last two turn a failed request into a default value, so
 * their callers get undefined only until the first answer.
 */
import { useQuery } from "@tanstack/react-query";
import { DEFAULT_MCP_OAUTH_CALLBACK_PORT } from "#bridge/shared/mcp-oauth.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

const emptyCatalogMs = 30_000;
const filledCatalogMs = 3_600_000;
const probeLifetimeMs = 300_000;

export function useMcpCatalog() {
  return useQuery({
    queryKey: queryKeys.mcp.catalog,
    queryFn: () => ipcClient.mcp.listCatalog(),
    // An empty or absent catalog goes stale after 30 seconds and is polled at that pace; once it
    // has entries, it stays fresh for an hour and polling stops.
    staleTime: ({ state }) => (state.data?.entries.length ? filledCatalogMs : emptyCatalogMs),
    refetchInterval: ({ state }) => (state.data?.entries.length ? false : emptyCatalogMs),
    refetchOnWindowFocus: false,
  });
}

export function useMcpCallbackPort(): number | undefined {
  return useQuery({
    queryKey: queryKeys.mcp.callbackPort,
    // A failed probe resolves to the default port, which is then cached for five minutes like a
    // real answer.
    queryFn: () =>
      ipcClient.mcp.probeCallbackPort().then(
        ({ port }) => port,
        () => DEFAULT_MCP_OAUTH_CALLBACK_PORT,
      ),
    staleTime: probeLifetimeMs,
    refetchOnWindowFocus: false,
  }).data;
}

export function useMcpOauthStorageEncrypted(): boolean | undefined {
  return useQuery({
    queryKey: queryKeys.mcp.isOauthStorageEncrypted,
    queryFn: () =>
      ipcClient.mcp.isOauthStorageEncrypted().then(
        ({ available }) => available,
        () => true,
      ),
    staleTime: probeLifetimeMs,
  }).data;
}
