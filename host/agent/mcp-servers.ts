import { eq } from "drizzle-orm";
import { db, type McpServerRow, mcpServers } from "#host/core/database/index.ts";

export function listEnabledMcpServers(): McpServerRow[] {
  return db.select().from(mcpServers).where(eq(mcpServers.enabled, true)).all();
}

function sanitizeMcpServerName(name: string): string {
  return name.replace(/[^\w-]/g, "-");
}

/** The name under which the model sees a tool of an MCP server. */
export function mcpToolName(serverName: string, toolName: string): string {
  return `${sanitizeMcpServerName(serverName)}__${toolName}`;
}
