/*
 * Sets or clears the favourite mark of a chat and answers with the value that the row then holds.
 */
import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { chatNotFound } from "../records/chat-record.ts";

export function registerSetChatFavorite(): void {
  registerContractHandler(chatContracts.setChatFavorite, (_event, { chatId, isFavorite }) => {
    const stored = db
      .update(chats)
      .set({ isFavorite })
      .where(eq(chats.id, chatId))
      .returning({ isFavorite: chats.isFavorite })
      .get();
    // The update returns no row when no chat has this id, which saves a query beforehand.
    if (!stored) throw chatNotFound();
    return stored;
  });
}
