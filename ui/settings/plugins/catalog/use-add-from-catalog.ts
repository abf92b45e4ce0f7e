/*
 * Runs the addition of catalog entries and keeps track of those in progress. A remote entry goes
 * straight to `add`; a stdio entry is parked first and reaches `add` when confirmed. `add` marks
 * the slug, waits for the server, removes the mark and then leads the user to the next step, if
 * the catalog is still on screen.
 */
import { useEffect, useRef, useState } from "react";
import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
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
  // A set, not a single slug, because several additions can run at once.
  const [addingSlugs, setAddingSlugs] = useState<ReadonlySet<string>>(new Set());
  const { addFromCatalog } = usePluginMutations();
  const { onServerCreated } = useMcpConnectFlows();
  const openPlugin = useOpenPlugin();
  // A ref, because `add` reads it after an await, when a state value from its own render would be
  // out of date.
  const isShownRef = useRef(false);
  useEffect(() => {
    isShownRef.current = true;
    return () => void (isShownRef.current = false);
  }, []);

  async function add(entry: McpCatalogEntry): Promise<void> {
    const { slug } = entry;
    // Sends along the program as the catalog showed it to the user. Remote entries have none and
    // send undefined.
    const expectedStdioConfig =
      entry.transport === "stdio"
        ? { command: entry.command, args: entry.args, env: entry.env }
        : undefined;
    // The updater form matters here and below: with two additions overlapping, each change must
    // build on the latest set and not on the one `add` started with.
    setAddingSlugs((slugs) => withMember(slugs, slug));
    // The callbacks of `mutate` would not be called once another plugin is added. A failure shows a toast.
    const server = await addFromCatalog
      .mutateAsync({ slug, expectedStdioConfig })
      .catch(() => null);
    // Reached after a failure as well, since the catch turns it into null, so the button becomes
    // usable again.
    setAddingSlugs((slugs) => withoutMember(slugs, slug));
    if (!server) return;
    showSuccess(t("plugins.added", { name: server.name }));
    // The success toast appears in any case, but a user who has left the catalog isn't pulled to
    // another page.
    if (!isShownRef.current) return;
    // Inputs come before OAuth: such a plugin is opened without starting the connection, even if
    // it requires OAuth, as there are values to fill in first. An entry that needs neither leaves
    // the user in the catalog.
    if (entry.inputs?.length) openPlugin(server.id);
    else if (requiresMcpOAuth(entry)) {
      openPlugin(server.id);
      void onServerCreated(server);
    }
  }

  return {
    addingSlugs,
    pendingStdioEntry,
    addFromCatalog: (entry: McpCatalogEntry) =>
      entry.transport === "stdio" ? setPendingStdioEntry(entry) : void add(entry),
    // Closes the dialog first. `pendingStdioEntry` is the value of this render, so it still holds
    // the entry after the reset.
    confirmPendingStdio: () => {
      setPendingStdioEntry(null);
      if (pendingStdioEntry) void add(pendingStdioEntry);
    },
    cancelPendingStdio: () => setPendingStdioEntry(null),
  };
}
