/*
 * Turns a submitted prompt into a stored user message, at most once for a turn. Under the chat's
 * turn lock, one transaction removes the exchange that a redo replaces, latches mode and model,
 * and inserts the prompt; only then is the turn marked as accepted. The caller gets what the turn
 * runs with, or undefined when there is nothing to run.
 */
import { inArray } from "drizzle-orm";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import type {
  ChatMode,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import { db, messages } from "#host/core/database/index.ts";
import { resolveChatMode, resolveChatModel } from "../records/chat-mode.ts";
import { forgetStoredPrompt } from "../records/drafts.ts";
import { loadChat, updateChatRow } from "../records/load-chat.ts";
import { messagesOf } from "../records/load-messages.ts";
import { nextMessageTime } from "../records/next-message-time.ts";
import { withChatTurnLock } from "../records/turn-lock.ts";
import {
  markTurnAccepted,
  registerStartingTurn,
  replacesLastExchange,
} from "../turns/turn-records.ts";

export interface AcceptedTurn {
  userMessageId: number;
  /** The answer in whose place that of the turn comes. */
  replaced?: ChatMessage | undefined;
  mode: ChatMode;
  model: ResolvedModelSelection;
}

/**
 * Stores the user's message, and latches the mode and the model of a chat that has none. Returns
 * undefined for a turn that was accepted before.
 */
export function acceptChatTurn(
  intent: ChatTurnIntent,
  content: string,
  settings: UserSettings,
): Promise<AcceptedTurn | undefined> {
  const { chatId, requestedChatMode, userInputRequestId } = intent;
  return withChatTurnLock(chatId, async () => {
    const model = await resolveChatModel(loadChat(chatId), settings);
    if (registerStartingTurn(intent)?.acceptedMessageId !== undefined) return undefined;

    // Read again after the await, so that the latch rests on the present row and not on the one
    // from before the model was resolved.
    const chat = loadChat(chatId);
    const storedChatMode =
      chat.chatMode || resolveChatMode({ storedChatMode: null, requestedChatMode, settings });
    let replaced: ChatMessage | undefined;
    // The deletion and the insert belong together: if the insert throws, the old exchange is still
    // there.
    const message = db.transaction(() => {
      if (replacesLastExchange(intent)) replaced = deleteLastExchange(chatId);
      updateChatRow(chatId, {
        chatMode: storedChatMode,
        modelSelection: chat.modelSelection ?? model,
      });
      const [inserted] = db
        .insert(messages)
        .values({
          chatId,
          role: "user",
          content,
          userInputRequestId,
          createdAt: nextMessageTime(chatId),
        })
        .onConflictDoNothing()
        .returning({ id: messages.id })
        .all();
      forgetStoredPrompt(intent);
      return inserted;
    });
    // An insert that meets a conflict returns no row, which counts as accepted before.
    if (!message) return undefined;

    markTurnAccepted(intent, message.id);
    // Only a named mode wins over the latched one, and only for this turn.
    const mode = requestedChatMode ?? resolveChatMode({ storedChatMode, settings });
    return { userMessageId: message.id, replaced, mode, model };
  });
}

/** Returns the answer. */
function deleteLastExchange(chatId: number): ChatMessage | undefined {
  const all = messagesOf(chatId);
  const prompt = all.findLastIndex(({ role }) => role === "user");
  if (prompt < 0) return undefined;
  // At most the prompt and the message after it. With a prompt that got no answer, the slice has
  // one element, and undefined is returned below.
  const exchange = all.slice(prompt, prompt + 2);
  const ids = exchange.map(({ id }) => id);
  db.delete(messages).where(inArray(messages.id, ids)).run();
  return exchange[1];
}
