import { eq } from "drizzle-orm";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { streamsOfChat } from "../turns/running-streams.ts";
import { messageRecordColumns, toChatMessageRecord } from "./message-record.ts";

/** Every message of a chat, oldest first; absent when there is no such chat. */
export async function loadChatMessages(chatId: number): Promise<ChatMessage[] | undefined> {
  const exists = db.select({ id: chats.id }).from(chats).where(eq(chats.id, chatId)).get();
  return exists && messagesOf(chatId);
}

export function messagesOf(chatId: number): ChatMessage[] {
  // A window that joins a running turn must receive exactly the text that the next patch extends.
  for (const stream of streamsOfChat(chatId)) stream.saveAnswer?.();
  return db
    .select(messageRecordColumns)
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .orderBy(messages.createdAt, messages.id)
    .all()
    .map(toChatMessageRecord);
}
