/*
 * Describes Google's MCP servers in one table, from which the catalog entries, the list of slugs
 * and the check for the account's token are derived. Because the check builds its entries from the
 * same address as the catalog, an overridden address applies to both.
 */
import type { McpServerRow } from "#host/core/database/index.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";

/**
 * Each row holds the slug, the name, the part of the address that stands for the service, the
 * short scopes and the description.
 */
const servers = [
  ["gmail", "Gmail", "gmailmcp", "gmail.readonly gmail.compose", "Search mail and write drafts."],
  [
    "google-drive",
    "Google Drive",
    "drivemcp",
    "drive.readonly drive.file",
    "Find, read and create files.",
  ],
  ["google-docs", "Google Docs", "docsmcp", "documents", "Read and edit documents."],
  ["google-sheets", "Google Sheets", "sheetsmcp", "spreadsheets", "Read and edit spreadsheets."],
  ["google-slides", "Google Slides", "slidesmcp", "presentations", "Read and edit presentations."],
  [
    "google-calendar",
    "Google Calendar",
    "calendarmcp",
    "calendar.events.readonly",
    "Look up events and free times.",
  ],
  [
    "google-chat",
    "Google Chat",
    "chatmcp",
    "chat.messages.readonly chat.messages.create",
    "Read and send messages.",
  ],
  [
    "google-people",
    "Google People",
    "people",
    "directory.readonly contacts.readonly",
    "Look up contacts.",
  ],
] as const;

export const googleWorkspaceMcpSlugs = servers.map(([slug]) => slug);

export function googleWorkspaceEntries() {
  const address = serviceAddress("googleWorkspaceMcp") ?? "https://{service}.googleapis.com/mcp/v1";
  return servers.map(([slug, name, service, scopes, description]) => ({
    slug,
    name,
    description,
    category: "Google Workspace",
    transport: "http" as const,
    url: address.replace("{service}", service),
    oauth: {
      required: true,
      scope: scopes.replaceAll(/\S+/g, "https://www.googleapis.com/auth/$&"),
    },
  }));
}

/**
 * Whether the server gets the token of the user's Google account. The slug alone does not prove
 * it: the remote catalog or an edit can give such a row any URL.
 */
export function isGoogleWorkspaceServer({ catalogSlug, url }: McpServerRow): boolean {
  const entry = googleWorkspaceEntries().find(({ slug }) => slug === catalogSlug);
  // Only the origin counts, so another path on the same host still passes. A missing or malformed
  // URL parses to null, whose undefined origin equals none.
  return entry !== undefined && URL.parse(url ?? "")?.origin === new URL(entry.url).origin;
}
