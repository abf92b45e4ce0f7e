/*
 * Reads and deletes the rows of MCP servers and turns them into the records that windows get.
 * Secrets are read in one place, and the record is built from that result with masked values and a
 * flag for what can't be read. Deleting goes through one function that also tells listeners which
 * rows are gone.
 */
import { EventEmitter } from "node:events";
import { eq, type SQL } from "drizzle-orm";
import { maskedMcpValue, type McpServer } from "#bridge/contracts/mcp.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { db, type McpServerRow, mcpServers } from "#host/core/database/index.ts";
import {
  readSecretRecord,
  type SecretMap,
  type SecretRecordRead,
} from "#host/core/secret-records.ts";
import { isMcpOAuthConnected } from "./oauth/store.ts";

export type McpServerColumns = typeof mcpServers.$inferInsert;

export function requireMcpServer(id: number): McpServerRow {
  const row = db.select().from(mcpServers).where(eq(mcpServers.id, id)).get();
  if (!row) throw new VelkrinStudioError(`MCP server not found: ${id}`, ErrorKind.NotFound);
  return row;
}

/** Emits each server that is gone. One that is added again in its place has another id. */
export const mcpServerEvents = new EventEmitter<{ deleted: [McpServerRow] }>();

/**
 * The delete returns the full rows, since listeners can't look them up any more. They are called
 * one after the other before this function returns.
 */
export function deleteServerRows(which: SQL): McpServerRow[] {
  const deleted = db.delete(mcpServers).where(which).returning().all();
  for (const row of deleted) mcpServerEvents.emit("deleted", row);
  return deleted;
}

/**
 * Each record has an encrypted and a plain column, and both are handed to the reader. The keys
 * here are the field names that a reveal request passes.
 */
export function readServerSecrets(row: McpServerRow) {
  return {
    envJson: readSecretRecord(row.envEncrypted, row.envJson),
    headersJson: readSecretRecord(row.headersEncrypted, row.headersJson),
  };
}

/**
 * Null stands for both an absent and an unreadable record; the unreadable flags of the server
 * record tell them apart.
 */
function maskValues(read: SecretRecordRead): SecretMap | null {
  if (read.status !== "ok" || !read.value) return null;
  const names = Object.entries(read.value);
  // Names stay visible and an empty value stays empty: a KEY of "abc" becomes the mask, a KEY of
  // "" remains "".
  return Object.fromEntries(names.map(([name, value]) => [name, value && maskedMcpValue]));
}

/** What a window receives. The tokens, the client secret and the scope stay in the host. */
export function toMcpServerRecord(row: McpServerRow): McpServer {
  const { envJson: env, headersJson: headers } = readServerSecrets(row);
  return {
    id: row.id,
    name: row.name,
    transport: row.transport,
    command: row.command,
    args: row.args,
    envJson: maskValues(env),
    headersJson: maskValues(headers),
    url: row.url,
    enabled: row.enabled,
    oauthEnabled: row.oauthEnabled,
    oauthConnected: isMcpOAuthConnected(row.oauthState),
    oauthCallbackPort: row.oauthCallbackPort,
    oauthClientId: row.oauthClientId,
    envUnreadable: env.status === "unreadable",
    headersUnreadable: headers.status === "unreadable",
    catalogSlug: row.catalogSlug,
    createdAt: row.createdAt,
    updatedAt: row.updatedAt,
  };
}
