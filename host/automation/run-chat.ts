// The chat in which an unattended run takes its one turn.
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";
import { createChatForApp } from "#host/chat/records/create-chat.ts";
import { deleteChat } from "#host/chat/records/delete-chat.ts";
import { findLastAnswer } from "#host/chat/records/last-answer.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { findLastTurnCompletion, waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";

/** The windows list it at once: its turn may wait there for a consent. */
export async function createRunChat(chat: Parameters<typeof createChatForApp>[0]): Promise<number> {
  const chatId = await createChatForApp(chat);
  publishInvalidations([{ family: "chats" }]);
  return chatId;
}

/** To be called when the run's turn was refused: a schedule tries again each minute, in a new chat. */
export async function deleteUnusedRunChat(chatId: number): Promise<void> {
  if (messagesOf(chatId).length > 0) return;
  await deleteChat(chatId);
  publishInvalidations([{ family: "chats" }]);
}

/**
 * Waits for the end of a chat's turn and returns what it said. Nobody watches such a turn, so one
 * that failed or was stopped throws. An abort cancels the turn first.
 */
export async function waitForAnswer(
  chatId: number,
  signal?: AbortSignal,
): Promise<{ messageId: number | null; text: string }> {
  try {
    await waitForChatActorIdle(chatId, { signal });
  } catch (error) {
    await waitForChatActorIdle(chatId, { cancelActive: true });
    throw error;
  }
  const completion = findLastTurnCompletion(chatId);
  if (completion?.outcome === "errored")
    throw new VelkrinStudioError(completion.error ?? "The turn failed.", ErrorKind.External);
  if (completion?.outcome !== "completed")
    throw new VelkrinStudioError("The turn was cancelled.", ErrorKind.UserCancelled);
  const answer = findLastAnswer(chatId);
  return { messageId: answer?.id ?? null, text: stripModelMarkup(answer?.content ?? "") };
}
