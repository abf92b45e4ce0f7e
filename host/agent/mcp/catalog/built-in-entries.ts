/*
 * Lists the plugins that are on offer even when the catalog service gives none: a few fixed ones,
 * then those of Google Workspace. The list is built anew on each call, since the Google addresses
 * are looked up at that time.
 */
import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { googleWorkspaceEntries } from "./google-workspace-entries.ts";

/**
 * Without "as const" the transport would widen to string, and the entries that spread this would
 * no longer fit the entry type.
 */
const withSignIn = { transport: "http", oauth: { required: true } } as const;

/** What the catalog offers without its service. */
export const builtInMcpCatalogEntries = (): McpCatalogEntry[] => [
  {
    slug: "github",
    name: "GitHub",
    description: "Work with repositories, issues and pull requests.",
    category: "Development",
    featured: true,
    transport: "http",
    url: "https://api.githubcopilot.com/mcp/",
    inputs: [
      { kind: "header", name: "Authorization", prefix: "Bearer ", label: "Personal access token" },
    ],
  },
  {
    ...withSignIn,
    slug: "sentry",
    name: "Sentry",
    description: "Look into the errors of a published app.",
    category: "Development",
    url: "https://mcp.sentry.dev/mcp",
  },
  {
    ...withSignIn,
    slug: "linear",
    name: "Linear",
    description: "Find, create and update issues.",
    category: "Productivity",
    featured: true,
    url: "https://mcp.linear.app/mcp",
  },
  {
    ...withSignIn,
    slug: "notion",
    name: "Notion",
    description: "Search and edit pages and databases.",
    category: "Productivity",
    url: "https://mcp.notion.com/mcp",
  },
  ...googleWorkspaceEntries(),
];
