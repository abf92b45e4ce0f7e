/*
 * Serves a phone's requests about chats: reading history in pages, creating a chat and changing
 * its mode. Payloads are parsed first, and prefixed ids such as `chat_7` are turned into row
 * numbers before the database is touched. Both writing functions publish invalidations after the
 * change. Modes are translated in both directions, since the phone's `agent` is stored as
 * `local-agent`.
 */
import { and, desc, eq, lt } from "drizzle-orm";
import { z } from "zod";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { clamp } from "#bridge/shared/clamp.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { currentModel } from "#bridge/shared/models/retired-models.ts";
import { splitPrompt } from "#bridge/shared/response-tags/attachment-tags.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { createChatForApp } from "#host/chat/records/create-chat.ts";
import { updateChatRow } from "#host/chat/records/load-chat.ts";
import {
  type AppRecord,
  type ChatRow,
  chats,
  db,
  type MessageRow,
  messages,
} from "#host/core/database/index.ts";
import { findWorkspace, optional, optionalText, rowNumber } from "./ids.ts";

/** How long all messages of one page may be together, in UTF-16 code units. */
const historyBudget = 140_000;

/**
 * The cursor may also arrive as text: "42" is coerced to 42.
 */
const historyRequestSchema = z.object({
  chatId: optionalText,
  limit: optional(z.number()),
  beforeMessageId: optional(z.coerce.number()),
});
const creationSchema = z.object({
  workspaceId: optionalText,
  title: optionalText,
  mode: optionalText,
});

export function toMobileMode(mode: string | null | undefined): string {
  // Everything else, including `local-agent` and a missing mode, is shown as `agent`.
  return mode === "ask" || mode === "plan" || mode === "build" ? mode : "agent";
}

/** A chat project has no code to build, so the agent is its default. */
export function toDesktopMode(mode: string | undefined, app: AppRecord | undefined): ChatMode {
  if (mode === "ask" || mode === "plan") return mode;
  // A request for `build` in a chat project therefore also yields `local-agent`, while a missing
  // mode in another project yields `build`.
  return mode === "agent" || app?.type === "chat" ? "local-agent" : "build";
}

export function findChat(chatId: number): ChatRow | undefined {
  return db.select().from(chats).where(eq(chats.id, chatId)).get();
}

/** Earlier versions stored the name under the key `model`. */
export function modelNameOf(chat: ChatRow | undefined): string | undefined {
  const selection = chat?.modelSelection;
  if (!selection) return undefined;
  const { model }: typeof selection & { model?: string } = selection;
  return model || currentModel(selection).name;
}

export function totalTokensOf(message: MessageRow): number | undefined {
  // A recorded maximum wins, even when it is 0. Otherwise both counts are needed: one alone gives
  // undefined, not a total that is too low.
  const { maxTokensUsed, inputTokensUsed: input, outputTokensUsed: output } = message;
  return maxTokensUsed ?? (input === null || output === null ? undefined : input + output);
}

export function getChatHistory(payload: object) {
  const { chatId: id, limit: wanted = 60, beforeMessageId } = historyRequestSchema.parse(payload);
  const chatId = rowNumber(id, "chat_");
  if (!chatId) throw validationError("Invalid chat history request");
  // Fractions are cut before clamping: 250 becomes 100, and 0.5 becomes 0 and then 1.
  const limit = clamp(Math.floor(wanted), 1, 100);
  const isOlder = beforeMessageId ? lt(messages.id, beforeMessageId) : undefined;
  // Newest first, with one row more than asked for, which reveals whether older messages exist
  // without a second query.
  const rows = db
    .select()
    .from(messages)
    .where(and(eq(messages.chatId, chatId), isOlder))
    .orderBy(desc(messages.id))
    .limit(limit + 1)
    .all();

  // Lengths of 100,000, 30,000, 20,000 and 5 leave 40,000, 10,000, -10,000 and -10,005, so two
  // messages are sent. The budget never recovers once it is negative, so the page has no gaps, and
  // `hasMore` also covers what was dropped here. The last entry of the page is its lowest id, from
  // which the phone asks on; sorting by time works on a copy and doesn't disturb that.
  let budget = historyBudget;
  // The newest is always sent, if need be cut: the phone could not get past an empty page.
  const page = rows
    .slice(0, limit)
    .filter(({ content }, index) => (budget -= content.length) >= 0 || index === 0);
  const chat = findChat(chatId);
  return {
    chatId: `chat_${chatId}`,
    model: modelNameOf(chat),
    mode: toMobileMode(chat?.chatMode),
    hasMore: rows.length > page.length,
    oldestMessageId: page.at(-1)?.id ?? null,
    // The summary of a long chat is written last, and stands before the prompt that it was made for.
    messages: page
      .toSorted((a, b) => a.createdAt.getTime() - b.createdAt.getTime() || a.id - b.id)
      .map(toMobileMessage),
  };
}

export async function createChat(payload: object) {
  const { workspaceId, title, mode } = creationSchema.parse(payload);
  const app = findWorkspace(workspaceId);
  if (!app) throw validationError("Workspace not found");
  const initialChatMode = toDesktopMode(mode, app);
  const chatId = await createChatForApp({ appId: app.id, title, initialChatMode });
  publishInvalidations([{ family: "chats" }, { family: "apps" }]);
  return { chatId: `chat_${chatId}`, workspaceId: `app_${app.id}` };
}

export function updateChatMode({ chatId: id, mode }: Record<string, unknown>) {
  const chatId = rowNumber(id, "chat_");
  if (!chatId) throw validationError("Invalid chat id");
  // Accepts the phone's `agent` as well as the stored name. Unlike on creation, an unknown mode is
  // refused instead of replaced by a default, and the reply repeats the mode as it was sent.
  const chatMode = z
    .enum(["local-agent", "build", "ask", "plan"])
    .safeParse(mode === "agent" ? "local-agent" : mode).data;
  if (!chatMode) throw validationError("Invalid chat mode");
  updateChatRow(chatId, { chatMode });
  publishInvalidations([{ family: "chats" }]);
  return { chatId: `chat_${chatId}`, mode };
}

/**
 * Token counts and model are null in the database when unknown and become undefined here, so that
 * JSON leaves them out. The cut matters only for a single message longer than the whole budget.
 */
function toMobileMessage(message: MessageRow) {
  return {
    id: `msg_${message.id}`,
    sender: message.role === "user" ? "user" : "desktop",
    text: splitPrompt(message.content).written.slice(0, historyBudget),
    timestamp: message.createdAt.toISOString(),
    model: message.model ?? undefined,
    totalTokens: totalTokensOf(message),
    inputTokens: message.inputTokensUsed ?? undefined,
    outputTokens: message.outputTokensUsed ?? undefined,
  };
}
