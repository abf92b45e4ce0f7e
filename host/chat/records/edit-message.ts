import { eq } from "drizzle-orm";
import { db, messages } from "#host/core/database/index.ts";
import { streamsOfChat } from "../turns/running-streams.ts";

/** A message that is still streaming is changed through its turn, which would else overwrite it. */
export function editMessageContent(
  chatId: number,
  messageId: number,
  edit: (content: string) => string,
): void {
  if (streamsOfChat(chatId).some((stream) => stream.editAnswer?.(messageId, edit))) return;
  const isMessage = eq(messages.id, messageId);
  const stored = db.select({ content: messages.content }).from(messages).where(isMessage).get();
  db.update(messages)
    .set({ content: edit(stored?.content ?? "") })
    .where(isMessage)
    .run();
}
