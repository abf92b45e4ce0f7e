import { and, desc, eq, isNull } from "drizzle-orm";
import { readRecord } from "#host/apps/changes/record.ts";
import { chats, db, messages } from "#host/core/database/index.ts";

/** Older answers have mostly been committed since. */
const maxAnswers = 50;

/**
 * Adds the titles of the chats in which answers have changed these files: "a.ts (Prices)". All others
 * were changed outside of the application.
 */
export async function nameChatsOf(
  appId: number,
  files: readonly string[],
): Promise<{ names: string[]; isAllOurs: boolean }> {
  const answers = db
    .select({ requestId: messages.requestId, title: chats.title })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), isNull(messages.commitHash)))
    .orderBy(desc(messages.id))
    .limit(maxAnswers)
    .all();
  const titles = new Map<string, string | null>();
  for (const { requestId, title } of answers)
    for (const { path } of (requestId && (await readRecord(requestId))) || [])
      if (!titles.has(path)) titles.set(path, title);
  const nameOf = (file: string) => {
    const title = titles.get(file);
    return title ? `${file} (${title})` : file;
  };
  return { names: files.map(nameOf), isAllOurs: files.every((file) => titles.has(file)) };
}
