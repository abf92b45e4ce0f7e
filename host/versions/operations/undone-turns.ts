import { and, desc, eq, gte, isNotNull, lte } from "drizzle-orm";
import { agentEvents } from "#bridge/contracts/agent.ts";
import { broadcastToWindows } from "#bridge/host/broadcast.ts";
import { endsWithCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { readInterruption } from "#bridge/shared/chat-turns/interruption.ts";
import { notFoundError } from "#bridge/shared/errors.ts";
import { writtenPromptOf } from "#bridge/shared/response-tags/attachment-tags.ts";
import { followApproval } from "#host/apps/app-blueprints.ts";
import { followPlansOfAnswers } from "#host/agent/tools/turn/plan.ts";
import { losesSummary } from "#host/chat/compaction/messages.ts";
import { followPlans } from "#host/chat/plan-handoff/follow-plans.ts";
import { findNewest } from "#host/chat/records/taken-back.ts";
import { forgetTurnError } from "#host/chat/turns/dispatch.ts";
import { followWorkItems } from "#host/automation/turn-changes.ts";
import { followSkills } from "#host/office/skills/turn-changes.ts";
import { chats, db, type MessageRow, messages, undoneTurns } from "#host/core/database/index.ts";

export type UndoneTurn = typeof undoneTurns.$inferSelect;

/** When its prompt was sent; a restore may have removed none. */
export const beginOf = ({ messages: [first] }: UndoneTurn): number | undefined =>
  first && +new Date(first.createdAt);

/** Removes the last messages of a chat, and keeps them for a redo. */
export function removeTurn(
  undone: Pick<UndoneTurn, "chatId" | "firstMessageId" | "revertCommit"> & Partial<UndoneTurn>,
): UndoneTurn {
  const { chatId, firstMessageId } = undone;
  const isOfTurn = and(eq(messages.chatId, chatId), gte(messages.id, firstMessageId));
  return db.transaction((tx) => {
    const removed = tx.select().from(messages).where(isOfTurn).all();
    // The chat has gone on since, but not by an answer that broke off. What a restore has removed comes
    // back with a later version.
    const newest = findNewest(chatId, isBrokenOff(removed) ? firstMessageId : undefined);
    const isOutdated = and(
      eq(undoneTurns.chatId, chatId),
      lte(undoneTurns.firstMessageId, newest),
      isNotNull(undoneTurns.record),
    );
    tx.delete(undoneTurns).where(isOutdated).run();
    const turn = tx
      .insert(undoneTurns)
      .values({ ...undone, messages: removed })
      .returning()
      .get();
    tx.delete(messages).where(isOfTurn).run();
    if (losesSummary(removed)) markForCompaction(chatId, true);
    return turn;
  });
}

function isBrokenOff(ofTurn: MessageRow[]): boolean {
  const end = ofTurn.at(-1)?.content ?? "";
  return endsWithCancellationMarker(end) || readInterruption(end) !== undefined;
}

/**
 * Of undone turns, the last one first. A retry that broke off, as when its provider is down, leaves its
 * place to the answer that it was to replace.
 */
const withoutFailedRetries = (undone: UndoneTurn[]): UndoneTurn[] =>
  undone.filter(
    (turn, index) =>
      !isBrokenOff(turn.messages) ||
      !undone.slice(index + 1).some((former) => isRetryOf(turn, former)),
  );

const isRetryOf = (turn: UndoneTurn, former: UndoneTurn) =>
  former.record !== null &&
  former.firstMessageId < turn.firstMessageId &&
  promptOf(former) === promptOf(turn) &&
  !isBrokenOff(former.messages);

const promptOf = ({ messages: [first] }: UndoneTurn) => writtenPromptOf(first?.content ?? "");

function markForCompaction(chatId: number, pendingCompaction: boolean): void {
  db.update(chats).set({ pendingCompaction }).where(eq(chats.id, chatId)).run();
}

/** The turn that a redo brings back, the last undone first; none once the chat has gone on. */
export function findUndoneTurn(chatId: number): UndoneTurn | undefined {
  const undone = db
    .select()
    .from(undoneTurns)
    .where(eq(undoneTurns.chatId, chatId))
    .orderBy(desc(undoneTurns.id))
    .all();
  const newest = findNewest(chatId);
  const isNewer = ({ firstMessageId }: UndoneTurn) => firstMessageId > newest;
  return withoutFailedRetries(undone.filter((turn) => isNewer(turn) && isOfItsChat(turn)))[0];
}

/** What a fork has left behind is still in the other chat. */
const isOfItsChat = ({ chatId, messages: removed }: UndoneTurn) =>
  removed.every((message) => message.chatId === chatId);

/**
 * What a chat lacks of the time when it had made this version, or when this was the newest one. The last
 * undone comes first.
 */
export function findTurnsUntil(appId: number, version: string): UndoneTurn[] {
  const undone = db
    .select()
    .from(undoneTurns)
    .innerJoin(chats, eq(chats.id, undoneTurns.chatId))
    .where(eq(chats.appId, appId))
    .orderBy(desc(undoneTurns.id))
    .all()
    .map((row) => row.undone_turns)
    .filter(isOfItsChat);
  const last = undone.find(
    ({ filesBefore, messages: removed }) =>
      filesBefore === version || removed.some(({ commitHash }) => commitHash === version),
  );
  return withoutFailedRetries(
    undone.filter(({ id, chatId }) => last && id >= last.id && chatId === last.chatId),
  );
}

export function requireUndoneTurn(chatId: number): UndoneTurn {
  const undone = findUndoneTurn(chatId);
  if (undone) return undone;
  throw notFoundError("There is no answer to bring back.");
}

export function bringBackTurn({ id, chatId, messages: removed }: UndoneTurn): void {
  db.transaction((tx) => {
    for (const message of removed)
      tx.insert(messages)
        .values({ ...message, createdAt: new Date(message.createdAt) })
        .run();
    // With the retries of it that broke off.
    const isBack = and(eq(undoneTurns.chatId, chatId), gte(undoneTurns.id, id));
    tx.delete(undoneTurns).where(isBack).run();
    if (removed.some(({ isCompactionSummary }) => isCompactionSummary))
      markForCompaction(chatId, false);
  });
}

/**
 * To be called once the turn is gone, or back: what it has done beside its files and data follows. Returns
 * what the user should know of that.
 */
export async function followTurn(
  appId: number,
  type: "CARRIED_OUT" | "UNDONE",
  turn: UndoneTurn,
): Promise<string[]> {
  const { chatId, messages: ofTurn } = turn;
  broadcastToWindows(agentEvents.todosUpdate.channel, { chatId, todos: [] });
  forgetTurnError(chatId);
  const notes = followWorkItemsOf(type, turn);
  await followSkills(type, [...new Set(ofTurn.map(recordOf))]);
  const texts = ofTurn.map(({ content }) => content);
  await followApproval({ appId, chatId }, type, texts);
  await followPlans(appId, type, texts);
  await followPlansOfAnswers({ appId, chatId }, texts);
  return notes;
}

/** Planner cards, tasks and coworkers. */
function followWorkItemsOf(
  type: "CARRIED_OUT" | "UNDONE",
  { id, messages: ofTurn }: UndoneTurn,
): string[] {
  const changes = ofTurn.flatMap(({ workItems }) => workItems ?? []);
  if (changes.length === 0) return [];
  const { left, notes } = followWorkItems(type, changes);
  // A redo brings back what was there at the undo, such as when a task has run last.
  const followed = ofTurn.map((message) => ({
    ...message,
    workItems: message.workItems && left.splice(0, message.workItems.length),
  }));
  db.update(undoneTurns).set({ messages: followed }).where(eq(undoneTurns.id, id)).run();
  return notes;
}

/** The name of what an answer has changed. */
export const recordOf = ({ id, requestId }: MessageRow) => requestId ?? `message-${id}`;
