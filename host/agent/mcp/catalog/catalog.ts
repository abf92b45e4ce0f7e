/*
 * Merges the built-in and remote catalog entries and turns a chosen one into a row of the MCP
 * servers table. Adding looks up the entry afresh, returns the row if the slug is already there,
 * and otherwise compares the program with what the user reviewed before it inserts anything.
 */
import { isDeepStrictEqual } from "node:util";
import { eq } from "drizzle-orm";
import type { McpCatalogEntry } from "#bridge/contracts/mcp.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { db, type McpServerRow, mcpServers } from "#host/core/database/index.ts";
import { encryptSecretRecord, type SecretMap } from "#host/core/secret-records.ts";
import type { McpServerColumns } from "../server-rows.ts";
import { builtInMcpCatalogEntries } from "./built-in-entries.ts";
import { getRemoteMcpCatalogEntries } from "./remote-catalog.ts";

interface StdioConfig {
  command: string;
  args: string[];
  env?: SecretMap | null;
}

/** A remote entry takes the place of the built-in one with its slug. */
export async function getMcpCatalogEntries(): Promise<McpCatalogEntry[]> {
  const entries = [...builtInMcpCatalogEntries(), ...(await getRemoteMcpCatalogEntries())];
  // A Map keeps the position of a key's first entry but the value of its last. Built-in a, b and
  // remote b, c give a, the remote b, c, so the remote entries have to come second.
  return [...new Map(entries.map((entry) => [entry.slug, entry])).values()];
}

export function listAddedSlugs(): string[] {
  const rows = db.select({ slug: mcpServers.catalogSlug }).from(mcpServers).all();
  return rows.flatMap(({ slug }) => slug ?? []);
}

/** `reviewed` is the program that the user has agreed to run. */
export async function addFromCatalog(slug: string, reviewed?: StdioConfig): Promise<McpServerRow> {
  const entry = (await getMcpCatalogEntries()).find((candidate) => candidate.slug === slug);
  if (!entry) throw new VelkrinStudioError(`Unknown catalog entry: ${slug}`, ErrorKind.NotFound);
  // From here to the insert nothing is awaited, so two calls at once can't both miss the row and
  // add it twice.
  const existing = db.select().from(mcpServers).where(eq(mcpServers.catalogSlug, slug)).get();
  if (existing) return existing;
  const program = entry.transport === "stdio" ? entry : undefined;
  // For a remote server both sides are undefined and thus equal. A program without a reviewed one,
  // or the reverse, is refused.
  if (!isDeepStrictEqual(comparable(program), comparable(reviewed))) {
    throw new VelkrinStudioError(
      "The plugin catalog changed since you reviewed this plugin. Please try adding it again.",
      ErrorKind.Precondition,
    );
  }
  return db.insert(mcpServers).values(columnsOfEntry(entry)).returning().get();
}

/**
 * Spreading the env makes null, undefined and an empty record equal, so a missing env doesn't
 * count as a change.
 */
const comparable = (config?: StdioConfig) =>
  config && [config.command, config.args, { ...config.env }];

export function columnsOfEntry(entry: McpCatalogEntry): McpServerColumns {
  const { name, transport, slug, inputs } = entry;
  // An entry with inputs starts disabled, since the values that it asks for are not stored here.
  const common = { name, transport, catalogSlug: slug, enabled: !inputs?.length };
  if (entry.transport === "stdio")
    return {
      ...common,
      command: entry.command,
      args: entry.args,
      envEncrypted: encryptSecretRecord(entry.env),
    };
  return {
    ...common,
    url: entry.url,
    headersEncrypted: encryptSecretRecord(entry.headers),
    oauthEnabled: entry.oauth !== undefined,
    oauthScope: entry.oauth?.scope ?? null,
  };
}
