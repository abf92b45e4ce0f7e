import { eq } from "drizzle-orm";
import { db, messages } from "#host/core/database/index.ts";

export { formatResponseTag as tag } from "#bridge/shared/response-tags/format.ts";

/** Stores an answer of the assistant and returns the input of the requests on it. */
export function addAnswer(
  chatId: number,
  content: string,
  fields: Partial<typeof messages.$inferInsert> = {},
) {
  const { id } = db
    .insert(messages)
    .values({ chatId, role: "assistant", content, ...fields })
    .returning()
    .get();
  return { chatId, messageId: id };
}

export function storedMessage({ messageId }: { messageId: number }) {
  return db.select().from(messages).where(eq(messages.id, messageId)).get();
}
