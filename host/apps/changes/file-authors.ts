import { stat } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { and, eq, sql } from "drizzle-orm";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { readProjectFile } from "#host/base/project-folder.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { folderOfApp } from "../app-records.ts";
import { nameOf, readContent } from "./contents.ts";
import { type EntryChange, isFile } from "./entries.ts";
import { readRecord } from "./record.ts";

/**
 * The chats whose answers have changed a file of this name, by whichever tool or command, or have left one that the
 * user has renamed or copied since. Without an app: of any. Answers that have found there what `isFound` looks for, as
 * in the user's own text, do not count.
 */
export async function findAuthors(
  appId: number | undefined,
  path: string,
  isFound: (content: Buffer) => Promise<boolean> = async () => false,
): Promise<number[]> {
  const fileName = (file: string) => file.split(/[\\/]/).at(-1)!.toLowerCase();
  const name = fileName(path);
  const place = appId === undefined ? path : resolve(folderOfApp(appId), path);
  const present = await readState(place).catch(() => null);
  // A file of the user that an answer has only copied was saved before.
  const isLeft = ({ after }: EntryChange) =>
    present !== null && after?.id === present.id && (after.savedAt ?? 0) <= present.savedAt;
  const { knownFiles } = messages;
  const knows = sql<number>`instr(lower(${knownFiles}), ${JSON.stringify(name).slice(1)}) > 0 or instr(${knownFiles}, ${present?.id ?? null}) > 0`;
  const ofApp = appId === undefined ? undefined : eq(chats.appId, appId);
  const answers = db
    .select({ chatId: messages.chatId, requestId: messages.requestId, knows })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(ofApp, eq(messages.role, "assistant")))
    .all();
  const authors = await mapConcurrently(answers, 16, async ({ chatId, requestId, ...answer }) => {
    const changes = requestId === null ? null : await readRecord(requestId);
    // The records of old answers are cleared away.
    if (!changes) return answer.knows ? [chatId] : [];
    for (const one of changes) {
      if (fileName(one.path) !== name && !isLeft(one)) continue;
      const former = isFile(one.before) ? await readContent(one.before!.id) : null;
      if (!former || !(await isFound(former))) return [chatId];
    }
    return [];
  });
  return [...new Set(authors.flat())];
}

/** As records describe a file. Null when nothing is there. */
async function readState(place: string): Promise<{ id: string; savedAt: number } | null> {
  const bytes = await readProjectFile(dirname(place), basename(place));
  return bytes && { id: nameOf(bytes), savedAt: Math.round((await stat(place)).mtimeMs) };
}
