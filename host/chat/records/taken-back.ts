import { and, asc, eq, gt, lt, max } from "drizzle-orm";
import { db, type MessageRow, messages, undoneTurns } from "#host/core/database/index.ts";

export const findNewest = (chatId: number, before = Number.MAX_SAFE_INTEGER): number =>
  db
    .select({ id: max(messages.id) })
    .from(messages)
    .where(and(eq(messages.chatId, chatId), lt(messages.id, before)))
    .get()?.id ?? 0;

/**
 * What was undone, or left behind by a fork, since the last message, or since the one before the prompt of
 * this id. The oldest comes first.
 */
export const listTakenBack = (chatId: number, promptId?: number): MessageRow[] =>
  db
    .select({ turn: undoneTurns.messages })
    .from(undoneTurns)
    .where(
      and(
        eq(undoneTurns.chatId, chatId),
        gt(undoneTurns.firstMessageId, findNewest(chatId, promptId)),
      ),
    )
    .orderBy(asc(undoneTurns.firstMessageId))
    .all()
    .flatMap(({ turn }) => turn);
