/*
 * Reads and changes single chat rows synchronously. The loaders throw a NotFound error for an
 * unknown chat, so callers can use the row without a check.
 */
import { eq } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { type AppRecord, type ChatRow, chats, db } from "#host/core/database/index.ts";

export function loadChat(chatId: number): ChatRow {
  const chat = db.select().from(chats).where(eq(chats.id, chatId)).get();
  if (!chat) throw new VelkrinStudioError(`Chat not found: ${chatId}`, ErrorKind.NotFound);
  return chat;
}

/**
 * A missing chat is reported before its app is looked up.
 */
export function loadChatWithApp(chatId: number): ChatRow & { app: AppRecord } {
  const chat = loadChat(chatId);
  return { ...chat, app: loadApp(chat.appId) };
}

/**
 * An unknown id matches no row and passes silently.
 */
export function updateChatRow(chatId: number, fields: Partial<typeof chats.$inferInsert>): void {
  db.update(chats).set(fields).where(eq(chats.id, chatId)).run();
}
