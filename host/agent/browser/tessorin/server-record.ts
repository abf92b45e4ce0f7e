import { isDeepStrictEqual } from "node:util";
import { eq } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, type McpServerRow, mcpServers } from "#host/core/database/index.ts";
import {
  decryptSecretRecord,
  encryptSecretRecord,
  type SecretMap,
} from "#host/core/secret-records.ts";
import { mcpClientManager } from "../../mcp/client-manager.ts";

const logger = createLogger("tessorin");

const name = "Tessorin";

type Wanted = { enabled: true; url: string; headers: SecretMap } | { enabled: false };

/** To sub-agents the bridge is an ordinary MCP server. Its record is disabled, never deleted. */
export async function syncTessorinBridgeServerRecord(wanted: Wanted): Promise<void> {
  const { enabled } = wanted;
  const row = db.select().from(mcpServers).where(eq(mcpServers.name, name)).get();
  // Each run of the bridge has headers of its own, and its port can be set.
  const access = wanted.enabled && {
    url: wanted.url,
    headersEncrypted: encryptSecretRecord(wanted.headers),
  };
  if (!row && wanted.enabled) {
    db.insert(mcpServers)
      .values({ name, transport: "http", oauthEnabled: false, enabled, ...access })
      .run();
    logger.info("Inserted Tessorin server record into database");
    publishInvalidations([{ family: "mcp-servers" }]);
  } else if (row && !isUpToDate(row, wanted)) {
    db.update(mcpServers)
      .set({ enabled, ...access })
      .where(eq(mcpServers.id, row.id))
      .run();
    logger.info(`Updated Tessorin server record enabled status to ${enabled}`);
    publishInvalidations([{ family: "mcp-servers" }, { family: "mcp-tools", serverId: row.id }]);
  }
  // A bridge that has stopped refuses the session of an older client for ever.
  if (row && !(enabled && row.enabled)) await mcpClientManager.dispose(row.id);
}

function isUpToDate(row: McpServerRow, wanted: Wanted): boolean {
  if (!wanted.enabled || !row.enabled) return row.enabled === wanted.enabled;
  const stored = decryptSecretRecord(row.headersEncrypted);
  return row.url === wanted.url && isDeepStrictEqual(stored, wanted.headers);
}
