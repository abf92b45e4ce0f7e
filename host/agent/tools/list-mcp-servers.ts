/*
 * Tells the model in plain text which MCP servers a chat has and which tools each offers. All
 * servers are asked at once, each with its own time limit and its own error text, so a slow or
 * broken one costs a single line and not the whole answer.
 */
import { z } from "zod";
import { errorMessage } from "#bridge/shared/errors.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import { isBuildingMode } from "#host/chat/records/chat-mode.ts";
import { listEnabledMcpServers, listMcpServersFor } from "../mcp-servers.ts";
import type { McpClients } from "../services.ts";
import { defineTool } from "../tool-set/tool.ts";

export const createListMcpServersTool = (clients: McpClients) =>
  defineTool({
    name: "list_mcp_servers",
    effect: "reads",
    // Without sub-agents nobody could use them.
    isUsable: ({ chatMode }) => isBuildingMode(chatMode) && listEnabledMcpServers().length > 0,
    summary: "List available third-party MCP servers for sub-agents.",
    description:
      "List available 3rd-party MCP servers for sub-agents. Check this before spawning if a task is outside built-in capabilities.",
    input: z.object({}),
    failure: () => "Error listing MCP servers",
    async run(_input, { chatId }) {
      const servers = listMcpServersFor(chatId);
      // `isUsable` counts enabled servers without regard to the chat, so the list for this chat
      // can still be empty.
      if (servers.length === 0) return "No MCP servers are enabled here.";
      const lines = servers.map(
        async ({ id, name }) => `- "${name}": ${await statusOf(clients, id)}`,
      );
      // `statusOf` turns errors into text, so one server cannot reject the whole. The lines keep
      // the order of the servers, whichever answers first.
      return ["Available MCP Servers:", ...(await Promise.all(lines))].join("\n");
    },
  });

/** A server may take a minute to start, and the others are of use meanwhile. */
const longestWaitMs = 10_000;

async function statusOf(clients: McpClients, serverId: number): Promise<string> {
  try {
    const listing = clients.listTools(serverId);
    const silence = "no answer yet; it may still be starting";
    const names = Object.keys(await withTimeLimit(listing, longestWaitMs, silence));
    return names.length > 0 ? `Tools: ${names.join(", ")}` : "No tools";
  } catch (error) {
    return `Status: Offline (${errorMessage(error)})`;
  }
}
