/*
 * Shows the searchable plugin catalog, with featured entries on top and the matches by category
 * below. Entries and servers come from queries, and each card's status is derived from them on
 * render instead of being stored. Adding goes through `useAddFromCatalog`: a remote entry is added
 * at once, while a local program first passes through the confirmation dialog rendered here.
 */
import { Sparkles } from "lucide-react";
import { useState } from "react";
import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { SearchField } from "#ui/kit/search-field.tsx";
import { useMcpServers } from "#ui/base/data/use-mcp-servers.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useMcpCatalog } from "../data/queries.ts";
import { useMcpConnectFlows } from "../data/use-connect-flows.ts";
import { PluginGrid } from "../plugin-parts.tsx";
import { CatalogEntryCard } from "./catalog-entry-card.tsx";
import { groupByCategory, mcpCatalogEntryStatus, searchEntries } from "./entries.ts";
import { LocalPluginConfirmDialog } from "./local-plugin-confirm-dialog.tsx";
import { useAddFromCatalog } from "./use-add-from-catalog.ts";

const heading = "mb-2 flex items-center gap-1.5 text-small font-semibold text-2 icon-14";

export function PluginCatalog() {
  const { t } = useTranslator("settings");
  const entries = useMcpCatalog().data?.entries ?? [];
  // While the servers are loading the list is empty, so entries show as not added until it
  // arrives.
  const { data: servers = [] } = useMcpServers();
  const { connectingServerId } = useMcpConnectFlows();
  const adding = useAddFromCatalog();
  const [search, setSearch] = useState("");
  // Hides everything, including the search field, while there is no catalog. It tests the
  // unfiltered entries: a search without matches must keep the field, or the user couldn't change
  // it.
  if (entries.length === 0) return null;

  const found = searchEntries(entries, search);
  // Taken from the matches, so the search narrows this section too.
  const featured = found.filter((entry) => entry.featured);
  // Used by both kinds of section. A featured entry appears twice, on top and in its category, and
  // both cards change together since they read the same slug and status. The repeated key is no
  // conflict because the cards have different parents.
  const card = (entry: McpCatalogEntry) => (
    <CatalogEntryCard
      key={entry.slug}
      entry={entry}
      status={mcpCatalogEntryStatus(entry, servers, connectingServerId)}
      isAdding={adding.addingSlugs.has(entry.slug)}
      onAdd={adding.addFromCatalog}
    />
  );
  // The dialog is always rendered and shows nothing while `pendingStdioEntry` is null. Category
  // names serve as keys, which works because grouping yields each name once.
  return (
    <div data-testid="catalog-section" className="flex flex-col gap-4">
      <LocalPluginConfirmDialog
        entry={adding.pendingStdioEntry}
        onConfirm={adding.confirmPendingStdio}
        onCancel={adding.cancelPendingStdio}
      />
      <SearchField
        aria-label={t("plugins.searchCatalog")}
        placeholder={t("plugins.searchCatalog")}
        value={search}
        onValueChange={setSearch}
      />
      {found.length === 0 && <EmptyState title={t("plugins.noCatalogEntriesMatch")} />}
      {featured.length > 0 && (
        <section data-testid="catalog-featured">
          <h3 className={heading}>
            <Sparkles />
            {t("plugins.featured")}
          </h3>
          <PluginGrid>{featured.map(card)}</PluginGrid>
        </section>
      )}
      {groupByCategory(found, t("plugins.other")).map(([category, members]) => (
        <section key={category}>
          <h3 className={heading}>{category}</h3>
          <PluginGrid>{members.map(card)}</PluginGrid>
        </section>
      ))}
    </div>
  );
}
