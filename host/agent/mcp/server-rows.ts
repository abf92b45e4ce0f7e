import { eq } from "drizzle-orm";
import type { McpServer } from "#bridge/contracts/mcp.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { db, type McpServerRow, mcpServers } from "#host/core/database/index.ts";
import { readSecretRecord } from "#host/core/secret-records.ts";
import { isMcpOAuthConnected } from "./oauth/store.ts";

export type McpServerColumns = typeof mcpServers.$inferInsert;

export function requireMcpServer(id: number): McpServerRow {
  const row = db.select().from(mcpServers).where(eq(mcpServers.id, id)).get();
  if (!row) throw new VelkrinStudioError(`MCP server not found: ${id}`, ErrorKind.NotFound);
  return row;
}

/** What a window receives. The tokens, the client secret and the scope stay in the host. */
export function toMcpServerRecord(row: McpServerRow): McpServer {
  const env = readSecretRecord(row.envEncrypted, row.envJson);
  const headers = readSecretRecord(row.headersEncrypted, row.headersJson);
  return {
    id: row.id,
    name: row.name,
    transport: row.transport,
    command: row.command,
    args: row.args,
    envJson: env.status === "ok" ? env.value : null,
    headersJson: headers.status === "ok" ? headers.value : null,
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
