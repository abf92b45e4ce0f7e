import { eq } from "drizzle-orm";
import { entityDisposalPublisher } from "#bridge/host/entity-disposal.ts";
import { chats, db } from "#host/core/database/index.ts";
import { settleChatActorsForDeletion } from "../turns/coordination.ts";
import { userInputService } from "../user-input/index.ts";
import { mutateChatContent } from "./mutate-content.ts";

/** Deletes a chat with all that hangs off it, after whatever runs in it has ended. */
export async function deleteChat(chatId: number): Promise<void> {
  await mutateChatContent({
    chatId,
    beforeLock: async () => {
      userInputService.settleChat(chatId);
      await settleChatActorsForDeletion(chatId);
    },
    mutation() {
      db.delete(chats).where(eq(chats.id, chatId)).run();
      entityDisposalPublisher.publish({ kind: "chat", id: chatId });
    },
  });
}
