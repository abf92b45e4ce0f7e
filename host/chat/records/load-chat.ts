import { eq } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { type AppRecord, type ChatRow, chats, db } from "#host/core/database/index.ts";

export function loadChatWithApp(chatId: number): ChatRow & { app: AppRecord } {
  const chat = db.query.chats
    .findFirst({ where: eq(chats.id, chatId), with: { app: true } })
    .sync();
  if (!chat) throw new VelkrinStudioError(`Chat not found: ${chatId}`, ErrorKind.NotFound);
  return chat;
}

export function updateChatRow(chatId: number, fields: Partial<typeof chats.$inferInsert>): void {
  db.update(chats).set(fields).where(eq(chats.id, chatId)).run();
}
