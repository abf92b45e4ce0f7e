/*
 * Joins the servers, the catalog, the stored consents, the tool lists and the last OAuth feedback
 * into the `Plugin` objects that the pages show. Only the loading state and error of the server
 * list are returned; the other data fills in as it arrives.
 */
import { type Query, useQueries, useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import type { McpToolList } from "#bridge/contracts/mcp.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useMcpServers } from "#ui/base/data/use-mcp-servers.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { hasMissingMcpSetupFields, type Plugin, unauthorizedFeedback } from "./plugin.ts";
import { useMcpCatalog } from "./queries.ts";
import { oauthFeedbackAtom } from "./use-connect-flows.ts";

const meta = { showErrorToast: true };

export function usePlugins(): { plugins: Plugin[]; isLoading: boolean; error: Error | null } {
  const { data: servers = [], isLoading, error } = useMcpServers();
  const catalog = useMcpCatalog();
  const lastFeedback = useAtomValue(oauthFeedbackAtom);
  const { data: consents = [] } = useQuery({
    queryKey: queryKeys.mcp.consents,
    queryFn: () => ipcClient.mcp.getToolConsents(),
    // The user also gives consent in a chat, which announces nothing.
    staleTime: 0,
    meta,
  });
  // One query for each server: a slow one does not hold up the others.
  const listings = useQueries({
    queries: servers.map(({ id }) => ({
      queryKey: queryKeys.mcp.toolsByServer.one(id),
      queryFn: () => ipcClient.mcp.listTools(id),
      refetchOnWindowFocus: false,
      // A server that has failed is tried again when a page shows it.
      refetchOnMount: ({ state }: Query<McpToolList>) => state.data?.status !== "error" || "always",
      meta,
    })),
  });

  // Undefined when nothing is stored, and then the tool keeps the consent that came with its
  // listing.
  const consentOf = (serverId: number, name: string) =>
    consents.find((stored) => stored.serverId === serverId && stored.toolName === name)?.consent;

  const plugins = servers.map((server, index): Plugin => {
    const { id, catalogSlug } = server;
    // `useQueries` returns its results in the order of its queries, so a server's index finds its
    // listing.
    const listed = listings[index]?.data;
    // Empty for a server that is not from the catalog, and also while the catalog is loading.
    const inputs = catalog.data?.entries.find(({ slug }) => slug === catalogSlug)?.inputs ?? [];
    const needsSetup = hasMissingMcpSetupFields(server, inputs);
    // Until the catalog has loaded, the inputs of a disabled catalog server are unknown, so it is
    // locked for the time being. A server that is enabled is not held up.
    const isSetupLoading = catalogSlug !== null && catalog.isLoading && !server.enabled;
    const isRefused = !server.oauthEnabled && listed?.status === "unauthorized";
    // Ranks below the feedback of the last connect flow, which wins if it belongs to this server.
    const refusal = isRefused ? unauthorizedFeedback(server, inputs) : undefined;
    return {
      server,
      listing: listed && {
        ...listed,
        tools: listed.tools.map((tool) => ({
          ...tool,
          consent: consentOf(id, tool.name) ?? tool.consent,
        })),
      },
      inputs,
      needsSetup,
      isSetupLoading,
      isLocked: needsSetup || isSetupLoading,
      feedback: lastFeedback?.serverId === id ? lastFeedback : refusal,
    };
  });
  return { plugins, isLoading, error };
}
