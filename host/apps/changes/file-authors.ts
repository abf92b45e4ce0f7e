import { and, eq, sql } from "drizzle-orm";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { readRecord } from "./record.ts";

/** The chats whose answers have changed a file of this name, by whichever tool or command. Without an app: of any. */
export async function findAuthors(appId: number | undefined, path: string): Promise<number[]> {
  const nameOf = (file: string) => file.split(/[\\/]/).at(-1)!.toLowerCase();
  const name = nameOf(path);
  const knowsName = sql<number>`instr(lower(${messages.knownFiles}), ${JSON.stringify(name).slice(1)}) > 0`;
  const ofApp = appId === undefined ? undefined : eq(chats.appId, appId);
  const answers = db
    .select({ chatId: messages.chatId, requestId: messages.requestId, knowsName })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(ofApp, eq(messages.role, "assistant")))
    .all();
  const authors = await mapConcurrently(answers, 16, async ({ chatId, requestId, ...answer }) => {
    const changes = requestId === null ? null : await readRecord(requestId);
    // The records of old answers are cleared away.
    const isAuthor = changes ? changes.some((one) => nameOf(one.path) === name) : answer.knowsName;
    return isAuthor ? [chatId] : [];
  });
  return [...new Set(authors.flat())];
}
