import { and, eq } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { db, messages } from "#host/core/database/index.ts";

/** The message, if it is one of the assistant in that chat. */
export function findAnswer(chatId: number, messageId: number) {
  return db
    .select({
      id: messages.id,
      content: messages.content,
      approvalState: messages.approvalState,
      requestId: messages.requestId,
    })
    .from(messages)
    .where(
      and(eq(messages.id, messageId), eq(messages.chatId, chatId), eq(messages.role, "assistant")),
    )
    .get();
}

export function answerNotFound(chatId: number, messageId: number): VelkrinStudioError {
  return new VelkrinStudioError(
    `Assistant message not found for chatId: ${chatId}, messageId: ${messageId}`,
    ErrorKind.NotFound,
  );
}
