import { eq } from "drizzle-orm";
import { db, type McpServerRow, mcpServers } from "#host/core/database/index.ts";

export function listEnabledMcpServers(): McpServerRow[] {
  return db.select().from(mcpServers).where(eq(mcpServers.enabled, true)).all();
}

/**
 * The name under which the model sees a tool of an MCP server. Its provider refuses any other signs,
 * and longer names.
 */
export function mcpToolName(serverName: string, toolName: string): string {
  return `${serverName}__${toolName}`.replace(/[^\w-]/g, "-").slice(-64);
}
