import type { ChatResponseChunk } from "#bridge/contracts/chat-stream.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";

/** Host code that follows the answer of a turn, by the turn's intent id. */
export const turnChunkListeners = new Map<string, (chunk: ChatResponseChunk) => void>();

/** The window that receives a turn's events. Without any, the turn runs all the same. */
export function resolveChatUserInputEndpoint(
  chatId: number,
  originWindowSessionId?: string,
): WindowEndpoint | undefined {
  const sessionId = windowRegistry.routePresentation({
    effect: "user-input",
    initiatorWindowSessionId: originWindowSessionId,
    entity: { kind: "chat", id: chatId },
  });
  return sessionId === undefined
    ? windowRegistry.liveEndpoints()[0]
    : windowRegistry.endpointForSession(sessionId);
}

export function publishChatTurnInvalidations(chatId: number, appId: number | null = null): void {
  const scopes: QueryInvalidationScope[] = [{ family: "chats" }, { family: "chat", chatId }];
  if (appId !== null)
    scopes.push(
      { family: "app", appId },
      { family: "versions", appId },
      { family: "uncommitted-files", appId },
    );
  publishInvalidations(scopes);
}
