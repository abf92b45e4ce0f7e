import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { findChatAppId } from "#host/apps/app-records.ts";
import { waitForChatActorIdle } from "../turns/dispatch.ts";
import { holdChatStreamStarts, holdChatUnavailable } from "../turns/holds.ts";
import { abortChatStreams } from "../turns/running-streams.ts";

/**
 * Changes the messages or references of a chat: stops what runs in it and lets nothing start until
 * the change is made. Does nothing for a chat that is gone.
 */
export async function mutateChatContent(change: {
  chatId: number;
  beforeLock?(): Promise<void>;
  mutation(): void;
}): Promise<void> {
  const { chatId, beforeLock, mutation } = change;
  const appId = findChatAppId(chatId);
  if (appId === undefined) return;
  const releaseChat = holdChatUnavailable(chatId);
  const releaseStreams = holdChatStreamStarts(chatId);
  try {
    await beforeLock?.();
    await waitForChatActorIdle(chatId, { cancelActive: true });
    // A turn may also run without the chat's actor.
    await abortChatStreams(chatId);
    await appOperationCoordinator.run(
      { appId, operation: "mutate-chat-content", resources: ["chat-content"] },
      async () => mutation(),
    );
  } finally {
    releaseStreams();
    releaseChat();
  }
}
