import { eq } from "drizzle-orm";
import { db, type McpServerRow, mcpServers, taskChats, tasks } from "#host/core/database/index.ts";

export function listEnabledMcpServers(): McpServerRow[] {
  return db.select().from(mcpServers).where(eq(mcpServers.enabled, true)).all();
}

/** Those that a chat's agents may use: in the chat of a task, the ones that the user has chosen for it. */
export function listMcpServersFor(chatId: number): McpServerRow[] {
  const task = db
    .select({ serverIds: tasks.mcpServerIds })
    .from(taskChats)
    .innerJoin(tasks, eq(tasks.id, taskChats.taskId))
    .where(eq(taskChats.chatId, chatId))
    .get();
  return listEnabledMcpServers().filter(({ id }) => !task || task.serverIds?.includes(id));
}

/**
 * The name under which the model sees a tool of an MCP server. Providers refuse any other signs, longer
 * names, and such as begin with a digit or a hyphen, as that of a server called "Почта" would.
 */
export function mcpToolName(serverName: string, toolName: string): string {
  const name = `${serverName}__${toolName}`.replace(/[^\w-]/g, "-").slice(-64);
  return /^[a-z_]/i.test(name) ? name : `_${name.slice(-63)}`;
}
