import { eq, type SQL } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { chats, db, type MessageRow, messages, undoneTurns } from "#host/core/database/index.ts";

interface Place {
  appId: number;
  isUndone: boolean;
}

/** With their chats. */
export const listAnswers = (which: SQL) =>
  db.select().from(messages).innerJoin(chats, eq(chats.id, messages.chatId)).where(which).all();

/**
 * Changes answers in all chats, and tells their windows. `which` finds those to look at; all undone ones are
 * looked at. Returns the chats of those that are not undone.
 */
export function changeAnswers(
  which: SQL,
  change: (message: MessageRow, place: Place) => MessageRow,
): number[] {
  const changedChats = new Set<number>();
  db.transaction((tx) => {
    for (const { messages: former, chats: chat } of listAnswers(which)) {
      const changed = change(former, { appId: chat.appId, isUndone: false });
      if (changed === former) continue;
      const { id, ...message } = changed;
      changedChats.add(message.chatId);
      tx.update(messages).set(message).where(eq(messages.id, id)).run();
    }
    const undone = tx
      .select()
      .from(undoneTurns)
      .innerJoin(chats, eq(chats.id, undoneTurns.chatId))
      .all();
    for (const { undone_turns: turn, chats: chat } of undone) {
      const place = { appId: chat.appId, isUndone: true };
      const changed = turn.messages.map((message) => change(message, place));
      if (changed.every((message, index) => message === turn.messages[index])) continue;
      tx.update(undoneTurns).set({ messages: changed }).where(eq(undoneTurns.id, turn.id)).run();
    }
  });
  publishInvalidations([...changedChats].map((chatId) => ({ family: "chat", chatId })));
  return [...changedChats];
}

/**
 * To be called once an answer was carried out, or its SQL has run again. A fork has a copy of it, and would
 * offer to do the same once more. Returns the chats that have one.
 */
export function followInForks(messageId: number): number[] {
  const [found] = listAnswers(eq(messages.id, messageId));
  // An empty list is that of SQL which a redo was to run, and which has failed.
  if (!found?.messages.requestId || found.messages.executedSql?.length === 0) return [];
  const { messages: answer, chats: chat } = found;
  const isCopy = (one: MessageRow, { appId }: Place) =>
    one.requestId === answer.requestId &&
    one.chatId !== answer.chatId &&
    one.role === "assistant" &&
    !one.isCompactionSummary &&
    appId === chat.appId;
  const isWaiting = ({ approvalState, executedSql }: MessageRow) =>
    approvalState === null || executedSql?.length === 0;
  return changeAnswers(eq(messages.requestId, found.messages.requestId), (one, place) => {
    if (!isCopy(one, place) || !isWaiting(one)) return one;
    const { id, chatId, userInputRequestId, workItems } = one;
    return { ...answer, id, chatId, userInputRequestId, workItems };
  });
}
