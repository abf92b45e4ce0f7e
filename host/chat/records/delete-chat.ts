import { eq } from "drizzle-orm";
import { entityDisposalPublisher } from "#bridge/host/entity-disposal.ts";
import { chats, db } from "#host/core/database/index.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import { mutateChatContent } from "./mutate-content.ts";
import type { ChatServices } from "./services.ts";

/** Deletes a chat with all that hangs off it, after whatever runs in it has ended. */
export async function deleteChat(
  services: ChatServices,
  chatId: number,
  sender: WindowEndpoint,
): Promise<void> {
  await mutateChatContent(services, {
    chatId,
    sender,
    beforeLock: async () => {
      await services.turns.settleUserInput(chatId);
      await services.turns.settleChatActorsForDeletion(chatId);
    },
    mutation: () => removeChat(chatId),
  });
}

/** Only for a chat in which nothing runs. */
export function removeChat(chatId: number): void {
  db.delete(chats).where(eq(chats.id, chatId)).run();
  entityDisposalPublisher.publish({ kind: "chat", id: chatId });
}
