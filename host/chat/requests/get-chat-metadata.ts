/*
 * Answers with the metadata of one chat, without loading its messages.
 */
import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { chatMetadataColumns, chatNotFound, toChatMetadata } from "../records/chat-record.ts";

export function registerGetChatMetadata(): void {
  registerContractHandler(chatContracts.getChatMetadata, (_event, chatId) => {
    const chat = db.select(chatMetadataColumns).from(chats).where(eq(chats.id, chatId)).get();
    // Without this check a deleted chat would reach toChatMetadata as undefined; callers get a
    // not_found error instead.
    if (!chat) throw chatNotFound();
    return toChatMetadata(chat);
  });
}
