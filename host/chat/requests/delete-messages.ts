/*
 * Empties a chat but keeps its row. The shared helper stops running turns first, and does nothing
 * if the chat is gone.
 */
import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { mutateChatContent } from "../records/mutate-content.ts";

export function registerDeleteMessages(): void {
  registerContractHandler(chatContracts.deleteMessages, (_event, chatId) =>
    mutateChatContent({
      chatId,
      // The transaction keeps messages and references in step: if one write fails, neither is
      // kept.
      mutation: () =>
        db.transaction((tx) => {
          tx.delete(messages).where(eq(messages.chatId, chatId)).run();
          tx.update(chats).set({ referencedAppIds: [] }).where(eq(chats.id, chatId)).run();
        }),
    }),
  );
}
