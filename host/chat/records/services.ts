import type { AgentTools } from "../stream/agent-tools.ts";

/** What chats need of the subsystems that `host/main` connects them to. */
export interface ChatServices {
  agent: AgentTools;
}
