import type { AgentTools } from "../stream/agent-tools.ts";

/** What chats need of the subsystems that `host/main` connects them to. */
export interface ChatServices {
  agent: AgentTools;
  /** Ends a preview of an earlier version: what is written there would belong to no branch. */
  returnToBranch(appId: number): Promise<void>;
}
