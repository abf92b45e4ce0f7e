import type { AppTurns } from "#host/apps/services.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { ChatCloud } from "../cloud.ts";
import type { AgentTools } from "../stream/agent-tools.ts";

export interface ChatServices {
  turns: ChatTurns;
  agent: AgentTools;
  cloud: ChatCloud;
}

/** The running turns, as seen by the requests that change or delete a chat. */
export interface ChatTurns extends AppTurns {
  assertAppAvailable(appId: number): void;
  /** New turns of the chat wait until the returned function is called. */
  holdChatStreamStarts(chatId: number): () => void;
  cancelChatStream(chatId: number, sender: WindowEndpoint): Promise<unknown>;
}
