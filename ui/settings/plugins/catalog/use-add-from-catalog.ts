import { useState } from "react";
import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useMcpConnectFlows } from "../data/use-connect-flows.ts";
import { useOpenPlugin } from "../data/use-open-plugin.ts";
import { usePluginMutations } from "../data/use-plugin-mutations.ts";
import { requiresMcpOAuth, type StdioEntry } from "./entries.ts";

/** An entry that runs a program waits in `pendingStdioEntry` until the user has confirmed it. */
export function useAddFromCatalog() {
  const { t } = useTranslator("settings");
  const [pendingStdioEntry, setPendingStdioEntry] = useState<StdioEntry | null>(null);
  const { addFromCatalog: addition } = usePluginMutations();
  const { onServerCreated } = useMcpConnectFlows();
  const openPlugin = useOpenPlugin();

  function add(entry: McpCatalogEntry): void {
    const expectedStdioConfig =
      entry.transport === "stdio"
        ? { command: entry.command, args: entry.args, env: entry.env }
        : undefined;
    addition.mutate(
      { slug: entry.slug, expectedStdioConfig },
      {
        onSuccess(server) {
          showSuccess(t("plugins.added", { name: server.name }));
          if (entry.inputs?.length) openPlugin(server.id);
          else if (requiresMcpOAuth(entry)) {
            openPlugin(server.id);
            void onServerCreated(server);
          }
        },
      },
    );
  }

  return {
    addingSlug: addition.isPending ? addition.variables.slug : null,
    pendingStdioEntry,
    addFromCatalog: (entry: McpCatalogEntry) =>
      entry.transport === "stdio" ? setPendingStdioEntry(entry) : add(entry),
    confirmPendingStdio: () => {
      setPendingStdioEntry(null);
      if (pendingStdioEntry) add(pendingStdioEntry);
    },
    cancelPendingStdio: () => setPendingStdioEntry(null),
  };
}
