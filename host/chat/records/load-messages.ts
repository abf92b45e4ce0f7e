import { desc, eq, inArray } from "drizzle-orm";
import type { ChatBacklog } from "#bridge/contracts/chat-stream.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { streamsOfChat } from "../turns/running-streams.ts";
import { requestIntegrationIfAsked } from "../user-input/integration.ts";

/** What windows see of a message; the model's own form of a turn is large and stays here. */
const record = {
  id: messages.id,
  role: messages.role,
  content: messages.content,
  approvalState: messages.approvalState,
  sourceCommitHash: messages.sourceCommitHash,
  commitHash: messages.commitHash,
  requestId: messages.requestId,
  totalTokens: messages.maxTokensUsed,
  inputTokens: messages.inputTokensUsed,
  outputTokens: messages.outputTokensUsed,
  model: messages.model,
  createdAt: messages.createdAt,
} satisfies Partial<Record<keyof ChatMessage, unknown>>;

/** What a window receives that begins to follow a chat; absent when there is no such chat. */
export async function loadChatBacklog(chatId: number): Promise<ChatBacklog | undefined> {
  const chat = db.query.chats
    .findFirst({ where: eq(chats.id, chatId), with: { app: true } })
    .sync();
  if (!chat) return undefined;
  const streams = streamsOfChat(chatId);
  const shown = messagesOf(chatId);
  const last = shown.at(-1);
  // An earlier run of the application may have asked.
  if (last?.role === "assistant" && streams.length === 0)
    requestIntegrationIfAsked(chatId, chat.app, last.content);
  const content = streams.map((stream) => stream.notice?.() ?? "").join("");
  return {
    messages: shown,
    streamingPreview: { content },
    // After the turn its list stays where it is shown.
    ...(streams.length > 0 && { todos: streams.flatMap((stream) => stream.todos?.() ?? []) }),
  };
}

/** All messages of a chat, or so many of the newest; oldest first. */
export function messagesOf(chatId: number, newest?: number): ChatMessage[] {
  // A window that joins a running turn must receive exactly the text that the next patch extends.
  for (const stream of streamsOfChat(chatId)) stream.saveAnswer?.();
  const { id, createdAt } = messages;
  const ofChat = eq(messages.chatId, chatId);
  const newestIds = () =>
    db
      .select({ id })
      .from(messages)
      .where(ofChat)
      .orderBy(desc(createdAt), desc(id))
      .limit(newest ?? 0);
  return db
    .select(record)
    .from(messages)
    .where(newest === undefined ? ofChat : inArray(id, newestIds()))
    .orderBy(createdAt, id)
    .all();
}
