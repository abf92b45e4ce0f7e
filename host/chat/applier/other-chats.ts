import { and, desc, eq, isNull } from "drizzle-orm";
import { type EntryState, isSameEntry, keepEntries } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { chats, db, messages } from "#host/core/database/index.ts";

/** Older answers have mostly been committed since. */
const maxAnswers = 50;

/**
 * Adds the titles of the chats in which answers have changed these files: "a.ts (Prices)". All others,
 * and those that are no longer as the last answer has left them, were changed outside of the application.
 */
export async function nameChatsOf(
  { path: folder, appId }: { path: string; appId: number },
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
  const changes = new Map<string, { after: EntryState | null; title: string | null }>();
  for (const { requestId, title } of answers)
    for (const { path, after } of ((requestId && (await readRecord(requestId))) || []).toReversed())
      if (!changes.has(path)) changes.set(path, { after, title });
  const known = files.filter((file) => changes.has(file));
  const present = await keepEntries(folder, known, { mustKeepAll: false });
  const ours = new Set(
    known.filter((file) => isSameEntry(present.get(file) ?? null, changes.get(file)!.after)),
  );
  const nameOf = (file: string) => {
    const title = ours.has(file) && changes.get(file)?.title;
    return title ? `${file} (${title})` : file;
  };
  return { names: files.map(nameOf), isAllOurs: files.every((file) => ours.has(file)) };
}
