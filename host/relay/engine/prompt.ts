// A phone's prompt runs as a turn, and its answer streams back in chunks.
import { randomUUID } from "node:crypto";
import { and, desc, eq } from "drizzle-orm";
import { z } from "zod";
import type { ChatResponseChunk } from "#bridge/contracts/chat-stream.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { errorMessage, validationError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { createChatForApp } from "#host/chat/records/create-chat.ts";
import { loadChat, loadChatWithApp } from "#host/chat/records/load-chat.ts";
import { runHostTurn } from "#host/chat/turns/dispatch.ts";
import { apps, type ChatRow, chats, db, messages } from "#host/core/database/index.ts";
import { buildMessage, type ReceivedMessage, type SendMessage } from "../messages.ts";
import { AnswerStream } from "./answer-stream.ts";
import { findChat, toDesktopMode, totalTokensOf } from "./chats.ts";
import { findWorkspace, optional, optionalText, rowNumber } from "./ids.ts";
import { chooseModelForPrompt, modelRequestSchema } from "./model-choice.ts";

const log = createLogger("morvint-local-engine");

const heartbeatIntervalMs = 8_000;

const promptSchema = modelRequestSchema.extend({
  prompt: z.string("The message has no prompt"),
  workspaceId: optionalText,
  mode: optionalText,
  includePlannerTasks: optional(z.boolean()),
});

type SendOfTurn = (type: "chunk" | "heartbeat" | "end", fields?: object) => Promise<void>;

/** Whatever fails, the last message that it sends is an end. */
export async function executePrompt(
  request: ReceivedMessage,
  sendMessage: SendMessage,
): Promise<void> {
  const turnId = `turn_${Date.now()}`;
  const send: SendOfTurn = (type, fields) =>
    sendMessage(buildMessage("stream", `chat.response.${type}`, { turnId, ...fields }, request));
  try {
    await send("end", await runDesktopPrompt(request.payload, send));
  } catch (error) {
    log.error(`Chat prompt failed for turn ${turnId}:`, errorMessage(error));
    await send("end", { finishReason: "error", error: errorMessage(error) });
  }
}

/** Returns the fields of the end message. */
async function runDesktopPrompt(payload: object, send: SendOfTurn) {
  const { data: request, error: refusal } = promptSchema.safeParse(payload);
  if (!request) throw validationError(z.prettifyError(refusal));
  const chat = await resolveChat(request);
  await chooseModelForPrompt(chat, request);
  if (windowRegistry.liveEndpoints().length === 0)
    throw validationError("Vororov Izovod window is not available");

  const { id: chatId, appId } = chat;
  const { prompt, mode, includePlannerTasks } = request;
  const turn = {
    intentId: `mobile_${randomUUID()}`,
    chatId,
    appId,
    prompt,
    requestedChatMode: toDesktopMode(mode, loadChatWithApp(chatId).app),
    ...(includePlannerTasks !== undefined && { includePlannerTasks }),
  };

  const answer = new AnswerStream((chunk) => send("chunk", chunk));
  const stopHeartbeat = startHeartbeat(send);
  try {
    const end = await runHostTurn(turn, (chunk) => answer.update(textAfter(chunk, answer.text)));
    // Read at once: the chat's next turn may start while the last chunks are on their way.
    const tokens = tokenFigures(chatId);
    if (end.error && answer.text === "") answer.update(`\u26a0\ufe0f ${end.error}`);
    await answer.drain();
    const error = end.error ?? answer.error;
    const reason = end.outcome === "cancelled" ? "cancelled" : "stop";
    return { finishReason: error ? "error" : reason, error, ...tokens };
  } finally {
    await stopHeartbeat();
  }
}

/** A chat that is gone is replaced by the newest one of its workspace, or by a new one there. */
async function resolveChat(request: { chatId?: string; workspaceId?: string }): Promise<ChatRow> {
  const chatId = rowNumber(request.chatId, "chat_");
  const chat = chatId && findChat(chatId);
  if (chat) return chat;
  const workspace = findWorkspace(request.workspaceId);
  // Nobody knows any more to which project it belonged.
  if (chatId && !workspace) throw validationError("Chat not found");
  const newest = db
    .select()
    .from(chats)
    .where(workspace && eq(chats.appId, workspace.id))
    .orderBy(desc(chats.createdAt), desc(chats.id))
    .get();
  if (newest) return newest;
  const app = workspace ?? db.select().from(apps).orderBy(desc(apps.updatedAt)).get();
  if (!app) throw validationError("Select a saved Vororov Izovod chat before sending a prompt");
  const initialChatMode = toDesktopMode(undefined, app);
  return loadChat(await createChatForApp({ appId: app.id, initialChatMode }));
}

function textAfter({ messages: list, streamingPatch }: ChatResponseChunk, text: string): string {
  if (streamingPatch) return text.slice(0, streamingPatch.offset) + streamingPatch.content;
  return list?.findLast(({ role }) => role === "assistant")?.content ?? text;
}

/** Stopping waits for a heartbeat in flight, which must not arrive after the end. */
function startHeartbeat(send: SendOfTurn): () => Promise<void> {
  let inFlight: Promise<void> | undefined;
  const timer = setInterval(() => {
    inFlight ??= send("heartbeat")
      .catch((error: unknown) => log.warn("Failed to emit chat.response.heartbeat:", error))
      .finally(() => (inFlight = undefined));
  }, heartbeatIntervalMs);
  return async () => {
    clearInterval(timer);
    await inFlight;
  };
}

/** What the provider did not report is estimated from the answer's length. */
function tokenFigures(chatId: number) {
  const message = db
    .select()
    .from(messages)
    .where(and(eq(messages.chatId, chatId), eq(messages.role, "assistant")))
    .orderBy(desc(messages.createdAt), desc(messages.id))
    .get();
  if (!message) return {};
  const estimate = (share: number) => Math.ceil((message.content.length * share) / 4);
  return {
    totalTokens: totalTokensOf(message) ?? estimate(1),
    inputTokens: message.inputTokensUsed ?? estimate(0.3),
    outputTokens: message.outputTokensUsed ?? estimate(0.7),
  };
}
