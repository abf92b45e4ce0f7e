/*
 * Finds the latest answer worth using by reading the newest rows of a chat and filtering them in
 * memory. The limit counts rows of every role, so an answer that lies behind five newer user
 * messages or compaction summaries is not found.
 */
import { desc, eq } from "drizzle-orm";
import { saysAnything } from "#bridge/shared/chat-turns/interruption.ts";
import { db, messages } from "#host/core/database/index.ts";

/** The newest answer that says something, among the last few messages of a chat. */
export function findLastAnswer(
  chatId: number | null,
  { amongLast = 5 } = {},
): { id: number; content: string } | undefined {
  // Without a chat there is nothing to search, so the query is skipped.
  if (chatId === null) return undefined;
  return db
    .select({
      id: messages.id,
      role: messages.role,
      content: messages.content,
      isCompactionSummary: messages.isCompactionSummary,
    })
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .orderBy(desc(messages.id))
    .limit(amongLast)
    .all()
    .find(
      ({ role, content, isCompactionSummary }) =>
        role === "assistant" && !isCompactionSummary && saysAnything(content),
    );
}
