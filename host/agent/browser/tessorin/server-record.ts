import { eq } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { createLogger } from "#host/base/logging.ts";
import { db, mcpServers } from "#host/core/database/index.ts";
import { mcpClientManager } from "../../mcp/client-manager.ts";

const logger = createLogger("tessorin");

const name = "Tessorin";

/** To sub-agents the bridge is an ordinary MCP server. Its record is disabled, never deleted. */
export async function syncTessorinBridgeServerRecord(
  wanted: { enabled: true; url: string } | { enabled: false },
): Promise<void> {
  const { enabled } = wanted;
  const row = db.select().from(mcpServers).where(eq(mcpServers.name, name)).get();
  if (!row && wanted.enabled) {
    db.insert(mcpServers)
      .values({ name, transport: "http", oauthEnabled: false, ...wanted })
      .run();
    logger.info("Inserted Tessorin server record into database");
    publishInvalidations([{ family: "mcp-servers" }]);
  } else if (row && row.enabled !== enabled) {
    db.update(mcpServers).set({ enabled }).where(eq(mcpServers.id, row.id)).run();
    logger.info(`Updated Tessorin server record enabled status to ${enabled}`);
    publishInvalidations([{ family: "mcp-servers" }, { family: "mcp-tools", serverId: row.id }]);
  }
  // A bridge that has stopped refuses the session of an older client for ever.
  if (row && !(enabled && row.enabled)) await mcpClientManager.dispose(row.id);
}
