import { and, desc, eq, isNull } from "drizzle-orm";
import {
  type EntryState,
  hasContent,
  isSameEntry,
  keepEntries,
} from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { gitHasCommittedSince } from "#host/git/history.ts";
import { readGit } from "#host/git/run.ts";

/** Older answers have mostly been committed since. */
const maxAnswers = 50;

/**
 * Adds the titles of the chats in which answers have changed these files: "a.ts (Prices)". All others
 * were changed outside of the application: they are no longer as the last answer has left them, or are
 * so again after a version had held that.
 */
export async function nameChatsOf(
  { path: folder, appId }: { path: string; appId: number },
  files: readonly string[],
): Promise<{ names: string[]; isAllOurs: boolean }> {
  const answers = db
    .select({ requestId: messages.requestId, since: messages.createdAt, title: chats.title })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), isNull(messages.commitHash)))
    .orderBy(desc(messages.id))
    .limit(maxAnswers)
    .all();
  const changes = new Map<
    string,
    { after: EntryState | null; since: Date; title: string | null }
  >();
  for (const { requestId, since, title } of answers)
    for (const { path, after } of ((requestId && (await readRecord(requestId))) || []).toReversed())
      if (!changes.has(path)) changes.set(path, { after, since, title });
  const filesOf = await listFilesOf(folder, files);
  const all = files.flatMap(filesOf);
  const known = all.filter((file) => changes.has(file));
  const present = await keepEntries(folder, known, { mustKeepAll: false });
  const ours = new Set<string>();
  await mapConcurrently(known, 8, async (filePath) => {
    const { after, since } = changes.get(filePath)!;
    if (!isSameEntry(present.get(filePath) ?? null, after)) return;
    const content = hasContent(after) && { path: folder, filePath, blob: after.id, since };
    if (!content || !(await gitHasCommittedSince(content))) ours.add(filePath);
  });
  const nameOf = (file: string) => {
    const titles = filesOf(file).map((one) => ours.has(one) && changes.get(one)?.title);
    const [title] = titles;
    return title && titles.every((one) => one === title) ? `${file} (${title})` : file;
  };
  return { names: files.map(nameOf), isAllOurs: all.every((file) => ours.has(file)) };
}

/** Git lists a new folder as one entry, with a slash at its end. */
async function listFilesOf(path: string, entries: readonly string[]) {
  const isFolder = (entry: string) => entry.endsWith("/");
  const args = ["ls-files", "-z", "--others", "--exclude-standard"];
  const listed = entries.some(isFolder)
    ? await readGit(args, path, "Failed to list new files")
    : "";
  const others = listed.split("\0");
  return (entry: string) =>
    isFolder(entry) ? others.filter((file) => file.startsWith(entry)) : [entry];
}
