import { eq } from "drizzle-orm";
import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { chats, db } from "#host/core/database/index.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { ChatServices } from "./services.ts";

/**
 * Changes the messages or references of a chat: stops what runs in it and lets nothing start until
 * the change is made. Does nothing for a chat that is gone.
 */
export async function mutateChatContent(
  { turns }: ChatServices,
  change: {
    chatId: number;
    /** The window that asked for it. */
    sender: WindowEndpoint;
    beforeLock?(): Promise<void>;
    mutation(): void;
  },
): Promise<void> {
  const { chatId, sender, beforeLock, mutation } = change;
  const releaseChat = turns.holdChatUnavailable(chatId);
  try {
    const chat = db.query.chats
      .findFirst({ columns: { appId: true }, where: eq(chats.id, chatId) })
      .sync();
    if (!chat) return;
    const releaseStreams = turns.holdChatStreamStarts(chatId);
    try {
      await beforeLock?.();
      await turns.waitForChatActorIdle(chatId, { cancelActive: true });
      await turns.cancelChatStream(chatId, sender);
      await appOperationCoordinator.run(
        {
          appId: chat.appId,
          operation: "mutate-chat-content",
          resources: ["chat-content"],
        },
        async () => mutation(),
      );
    } finally {
      releaseStreams();
    }
  } finally {
    releaseChat();
  }
}
