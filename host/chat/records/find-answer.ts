import { and, desc, eq, lt } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { maskPastedKeys } from "#host/base/secret-files.ts";
import { db, messages } from "#host/core/database/index.ts";
import { titleFromPrompt } from "../history/text.ts";

/** The message, if it is one of the assistant in that chat. */
export function findAnswer(chatId: number, messageId: number) {
  return db
    .select({
      id: messages.id,
      content: messages.content,
      approvalState: messages.approvalState,
      requestId: messages.requestId,
      knownFiles: messages.knownFiles,
      sourceCommitHash: messages.sourceCommitHash,
      executedSql: messages.executedSql,
      sqlRun: messages.sqlRun,
    })
    .from(messages)
    .where(
      and(eq(messages.id, messageId), eq(messages.chatId, chatId), eq(messages.role, "assistant")),
    )
    .get();
}

/** The title of the user's message that an answer belongs to. It names a version, which may be published. */
export function titleOfPrompt(chatId: number, answerId: number): string | undefined {
  const { id, role, content } = messages;
  const prompt = db
    .select({ content })
    .from(messages)
    .where(and(eq(messages.chatId, chatId), eq(role, "user"), lt(id, answerId)))
    .orderBy(desc(id))
    .get();
  return (prompt && maskPastedKeys(titleFromPrompt(prompt.content))) || undefined;
}

export function answerNotFound(chatId: number, messageId: number): VelkrinStudioError {
  return new VelkrinStudioError(
    `Assistant message not found for chatId: ${chatId}, messageId: ${messageId}`,
    ErrorKind.NotFound,
  );
}
