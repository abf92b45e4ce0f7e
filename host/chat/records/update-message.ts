/*
 * Writes the given columns of one message; an unknown id changes nothing.
 */
import { eq } from "drizzle-orm";
import { db, messages } from "#host/core/database/index.ts";

export function updateMessage(id: number, fields: Partial<typeof messages.$inferInsert>): void {
  db.update(messages).set(fields).where(eq(messages.id, id)).run();
}
