/*
 * Answers the catalog's questions about its entries with pure functions: how far an entry has been
 * set up, where it comes from, which entries match a search and how they are grouped. Nothing is
 * cached or changed, so callers can use them on each render.
 */
import { anyCase } from "#bridge/shared/any-case.ts";
import type { McpCatalogEntry, McpServer } from "#bridge/contracts/mcp.ts";

export type StdioEntry = Extract<McpCatalogEntry, { transport: "stdio" }>;
export type EntryStatus = "not-added" | "connecting" | "needs-connect" | "added";

const packageWithVersion = /^(@[\w~.-]+\/)?[\w~.-]+@\d/;

/**
 * Optional OAuth doesn't count, so such an entry is "added" without a connection.
 */
export function requiresMcpOAuth(entry: McpCatalogEntry): boolean {
  return entry.transport === "http" && entry.oauth?.required === true;
}

export function mcpCatalogEntryStatus(
  entry: McpCatalogEntry,
  servers: McpServer[],
  connectingServerId: number | null,
): EntryStatus {
  // The slug is the link between an entry and its server.
  const server = servers.find(({ catalogSlug }) => catalogSlug === entry.slug);
  if (!server) return "not-added";
  // Checked before the OAuth state, because a server being connected isn't connected yet and would
  // show as "needs-connect".
  if (server.id === connectingServerId) return "connecting";
  return requiresMcpOAuth(entry) && !server.oauthConnected ? "needs-connect" : "added";
}

export function catalogEntrySourceLabel(entry: McpCatalogEntry): string {
  // `URL.parse` returns null instead of throwing, in which case the raw text is shown.
  if (entry.transport === "http") return URL.parse(entry.url)?.hostname ?? entry.url;
  return entry.args.find((arg) => packageWithVersion.test(arg)) ?? entry.command;
}

export function searchEntries(entries: McpCatalogEntry[], search: string): McpCatalogEntry[] {
  // An empty search is contained in any text and so keeps all entries.
  const wanted = anyCase(search.trim());
  return entries.filter(({ name, slug, description, category }) =>
    [name, slug, description, category].some((text) => anyCase(text ?? "").includes(wanted)),
  );
}

/** `other` is the heading of those without a category. */
export function groupByCategory(
  entries: McpCatalogEntry[],
  other: string,
): [string, McpCatalogEntry[]][] {
  // Entries of one category keep their order. The group named `other` is sorted by its name like
  // the rest and doesn't have to come last.
  const groups = Map.groupBy(entries, ({ category }) => category ?? other);
  return [...groups].toSorted(([a], [b]) => a.localeCompare(b));
}
