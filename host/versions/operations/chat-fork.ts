import { asc, eq } from "drizzle-orm";
import { notFoundError, validationError } from "#bridge/shared/errors.ts";
import { copyBlueprints } from "#host/apps/app-blueprints.ts";
import { findMissionWorker } from "#host/chat/records/mission-worker.ts";
import { followPlansOfAnswers } from "#host/agent/tools/turn/plan.ts";
import { countPrompts, losesSummary } from "#host/chat/compaction/messages.ts";
import { listLasting } from "#host/chat/history/sub-agent-calls.ts";
import { chats, db, messages, undoneTurns } from "#host/core/database/index.ts";

type Message = typeof messages.$inferSelect;

/** The oldest first. */
export const listMessages = (chatId: number): Message[] =>
  db
    .select()
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .orderBy(asc(messages.createdAt), asc(messages.id))
    .all();

/** A chat at one of its messages. */
export interface ForkPoint {
  chat: typeof chats.$inferSelect;
  earlierMessages: Message[];
  /** The earlier messages are too long for a request without a summary, and have none of their own. */
  needsSummary: boolean;
  /** The last version before the answer to the message, when that is known. */
  version: string | null;
  /** The turn that answered the message. */
  requestId: string | null;
  /** From the message itself on. */
  laterMessages: Message[];
}

export function readForkPoint({
  appId,
  chatId,
  messageId,
}: Record<"appId" | "chatId" | "messageId", number>): ForkPoint {
  const chat = db.select().from(chats).where(eq(chats.id, chatId)).get();
  if (!chat) throw notFoundError("Chat not found");
  if (chat.appId !== appId) throw validationError("Chat does not belong to this app");
  const all = listMessages(chatId);
  const index = all.findIndex(({ id }) => id === messageId);
  if (index < 0) throw notFoundError("Message not found");

  // A summary is dated back, and a later one tells of what happened after the message.
  const isLaterSummary = (message: Message) =>
    message.isCompactionSummary && message.id > messageId;
  const isAnswer = ({ role }: Message) => role === "assistant";
  const answer = all.slice(index + 1).find(isAnswer);
  const earlier = all.slice(0, index).findLast((one) => isAnswer(one) && one.commitHash);
  const version = answer?.sourceCommitHash ?? earlier?.commitHash ?? chat.initialCommitHash;
  const earlierMessages = all.slice(0, index).filter((message) => !isLaterSummary(message));
  const others = all.filter((message) => !earlierMessages.includes(message));
  const isDue = chat.pendingCompaction === true && countPrompts(others) <= 1;
  return {
    chat,
    earlierMessages,
    needsSummary: isDue || losesSummary(others),
    version,
    requestId: answer?.requestId ?? null,
    laterMessages: all.slice(index),
  };
}

/** Creates a chat with copies of the earlier messages and what they propose, and returns its id. */
export async function forkChat(
  point: ForkPoint,
  initialCommitHash: string | null,
): Promise<number> {
  // The next prompt tells of what lasts, or the model could book twice.
  const lasting = await listLasting(point.chat.id, point.laterMessages);
  const chatId = copyChat(point, { initialCommitHash, lasting });
  copyBlueprints(point.chat.id, chatId);
  const texts = point.earlierMessages.map(({ content }) => content);
  await followPlansOfAnswers({ appId: point.chat.appId, chatId }, texts);
  return chatId;
}

function copyChat(
  { chat, earlierMessages, needsSummary }: ForkPoint,
  { initialCommitHash, lasting }: { initialCommitHash: string | null; lasting: Message[] },
): number {
  const { appId, title, chatMode, modelSelection } = chat;
  const referenced = chat.referencedAppIds?.filter(Number.isInteger);
  const referencedAppIds = referenced?.length ? referenced : null;
  return db.transaction((tx) => {
    const { id: chatId } = tx
      .insert(chats)
      .values({
        appId,
        title,
        chatMode,
        modelSelection,
        initialCommitHash,
        referencedAppIds,
        pendingCompaction: needsSummary,
        missionTaskId: findMissionWorker(chat.id)?.taskId,
      })
      .returning()
      .get();
    let newest = 0;
    for (const message of earlierMessages.toSorted((a, b) => a.id - b.id))
      newest = tx
        .insert(messages)
        .values({ ...message, id: undefined, chatId, userInputRequestId: null })
        .returning({ id: messages.id })
        .get().id;
    if (lasting.length > 0)
      tx.insert(undoneTurns)
        .values({ chatId, firstMessageId: newest + 1, messages: lasting })
        .run();
    return chatId;
  });
}
