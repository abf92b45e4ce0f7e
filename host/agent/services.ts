import type { JSONSchema7 } from "ai";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import type { AgentTool, ToolExecutor } from "./tool-set/tool.ts";

/** What `host/main` supplies. */
export interface AgentServices {
  browserTool: AgentTool;
  /** The tools of the subsystems above the agent. */
  tools: readonly AgentTool[];
  /** The tools that only the main agent of one turn gets, from the same subsystems. */
  turnTools(turn: TurnToolContext): readonly AgentTool[];
  mcp: McpClients;
}

export interface McpTool {
  description?: string;
  inputSchema: JSONSchema7;
  execute: ToolExecutor;
}

export interface McpClients {
  /** By the names that the server gives them. Connects to the server first if need be. */
  listTools(serverId: number): Promise<Record<string, McpTool>>;
}
