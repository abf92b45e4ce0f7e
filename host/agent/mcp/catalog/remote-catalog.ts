/*
 * Fetches the remote plugin catalog, validates it and keeps it in memory until it expires. Callers
 * first get the cached entries, then join a fetch that is under way, and only otherwise start one.
 * A failure is logged and kept as an empty catalog, so callers see no error from the request.
 */
import { z } from "zod";
import { type McpCatalogEntry, mcpCatalogEntrySchema } from "#bridge/contracts/mcp.ts";
import { buildMode } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { serviceAddress } from "#host/core/service-addresses.ts";

const logger = createLogger("remote_mcp_catalog");

const fetchTimeoutMs = 5000;
const defaultLifetimeMs = 3_600_000;
const longestLifetimeMs = 86_400_000;
/**
 * Much shorter than the other lifetimes, so that a failed or empty answer is soon tried again,
 * though not at each call.
 */
const emptyLifetimeMs = 30_000;

/**
 * The servers stay unknown here and are checked one by one later, so a single bad entry doesn't
 * cost the whole catalog.
 */
const responseSchema = z.object({
  expiresAt: z.iso.datetime({ offset: true }).optional(),
  servers: z.array(z.unknown()),
});

interface RemoteCatalog {
  entries: McpCatalogEntry[];
  expiresAt: number;
}

let cached: RemoteCatalog | undefined;
let inFlight: Promise<RemoteCatalog> | undefined;

/** None while the service can't be reached, or when this installation has none. */
export async function getRemoteMcpCatalogEntries(): Promise<McpCatalogEntry[]> {
  const url = getMcpCatalogUrl();
  if (!url) return [];
  if (cached && cached.expiresAt > Date.now()) return cached.entries;
  // The error is handled inside the shared promise, so all who wait for it get the same empty
  // catalog. Clearing the variable at the end lets a later call fetch again.
  inFlight ??= fetchRemoteMcpCatalog(url)
    .catch((error: unknown) => {
      logger.warn("Failed to fetch MCP catalog", error);
      return emptyCatalog();
    })
    .finally(() => (inFlight = undefined));
  cached = await inFlight;
  return cached.entries;
}

function getMcpCatalogUrl(): string | null {
  const { VELKRIN_STUDIO_MCP_CATALOG_URL: override, FAKE_LLM_PORT: port } = process.env;
  if (override) return override;
  if (buildMode() === "test" && port) return `http://localhost:${port}/api/mcp-catalog`;
  const api = serviceAddress("api");
  return api && `${api}/v1/mcp-catalog`;
}

async function fetchRemoteMcpCatalog(url: string): Promise<RemoteCatalog> {
  const response = await fetch(url, { signal: AbortSignal.timeout(fetchTimeoutMs) });
  if (!response.ok) throw new Error(`MCP catalog request failed with status ${response.status}`);
  const { expiresAt, servers } = responseSchema.parse(await response.json());
  const entries = new Map<string, McpCatalogEntry>();
  for (const server of servers) {
    const entry = mcpCatalogEntrySchema.safeParse(server).data;
    if (!entry) logger.debug("Dropping catalog entry that failed validation");
    else if (entries.has(entry.slug)) logger.debug("Dropping catalog entry with duplicate slug");
    else entries.set(entry.slug, entry);
  }
  if (entries.size === 0) return emptyCatalog();
  // With no date given the entries last an hour. A date a week ahead is cut to 24 hours, and one
  // already past makes the next call fetch again.
  const wanted = expiresAt ? Date.parse(expiresAt) : Date.now() + defaultLifetimeMs;
  return {
    entries: [...entries.values()],
    expiresAt: Math.min(wanted, Date.now() + longestLifetimeMs),
  };
}

const emptyCatalog = (): RemoteCatalog => ({
  entries: [],
  expiresAt: Date.now() + emptyLifetimeMs,
});
