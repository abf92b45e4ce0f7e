import { and, eq } from "drizzle-orm";
import { db, drafts } from "./database/index.ts";

/** Stands for the window of drafts that the host itself keeps. */
export const hostSession = "host";

const isOf = (chatId: number, field: string) =>
  and(eq(drafts.windowSessionId, hostSession), eq(drafts.chatId, chatId), eq(drafts.field, field));

/** What the host keeps for the user until he decides, beside the drafts of the windows. */
export function readHostDraft(chatId: number, field: string): unknown {
  const kept = db.select({ text: drafts.text }).from(drafts).where(isOf(chatId, field)).get();
  return kept && JSON.parse(kept.text);
}

export function writeHostDraft(chatId: number, field: string, value: unknown): void {
  const text = JSON.stringify(value);
  const { changes } = db.update(drafts).set({ text }).where(isOf(chatId, field)).run();
  if (changes === 0)
    db.insert(drafts).values({ windowSessionId: hostSession, chatId, field, text }).run();
}
