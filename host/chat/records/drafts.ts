import { and, asc, eq, isNull, notInArray } from "drizzle-orm";
import type { Draft } from "#bridge/contracts/chat.ts";
import { chats, db, drafts } from "#host/core/database/index.ts";

const findChat = (id: number) =>
  db.select({ id: chats.id }).from(chats).where(eq(chats.id, id)).get();

const isOf = (windowSessionId: string, chatId: number | null) =>
  and(
    eq(drafts.windowSessionId, windowSessionId),
    chatId === null ? isNull(drafts.chatId) : eq(drafts.chatId, chatId),
  );

/** Returns what stood in the window's composers, and in those of windows that are closed now. */
export function takeDrafts(windowSessionId: string, openWindows: readonly string[]): Draft[] {
  db.update(drafts)
    .set({ windowSessionId })
    .where(notInArray(drafts.windowSessionId, [windowSessionId, ...openWindows]))
    .run();
  return db
    .select({ chatId: drafts.chatId, text: drafts.text })
    .from(drafts)
    .where(eq(drafts.windowSessionId, windowSessionId))
    .orderBy(asc(drafts.id))
    .all();
}

export function saveDraft(windowSessionId: string, { chatId, text }: Draft): void {
  db.transaction(() => {
    db.delete(drafts).where(isOf(windowSessionId, chatId)).run();
    // The chat may have been deleted since.
    const isWanted = text !== "" && (chatId === null || findChat(chatId) !== undefined);
    if (isWanted) db.insert(drafts).values({ windowSessionId, chatId, text }).run();
  });
}

/** To be called with the transaction that stores a prompt: after a kill it is found in one place. */
export function forgetStoredPrompt(chatId: number, prompt: string): void {
  db.delete(drafts)
    .where(and(eq(drafts.chatId, chatId), eq(drafts.text, prompt)))
    .run();
}
