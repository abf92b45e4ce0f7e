import { and, desc, eq, gte } from "drizzle-orm";
import { nameSome } from "#bridge/shared/name-some.ts";
import { installedFiles } from "#host/apps/changed-files.ts";
import { isInCommit, readRecord } from "#host/apps/changes/record.ts";
import { isCode } from "#host/chat/applier/changed-texts.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { gitListFormerContents } from "#host/git/contents.ts";
import { gitParentCommit } from "#host/git/refs.ts";
import { gitCompare } from "#host/git/revert-commit.ts";
import { afterVersion } from "./data-return.ts";
import { recordOf } from "./undone-turns.ts";

interface Restored {
  appId: number;
  path: string;
  /** The version that is restored. */
  target: string;
  /** What the restore has changed. */
  changes: Awaited<ReturnType<typeof gitCompare>>;
}

/** An answer may have begun before the version was made, and have gone on after that. */
const longestAnswerMs = 24 * 60 * 60 * 1000;

/**
 * An app may keep its data in files of the project. These go back with the code, which nobody expects who has only
 * wanted a former page again. So this names what is no code and not as an answer has left it, whoever has committed
 * it.
 */
export async function describeOutsideChanges(restored: Restored): Promise<string | null> {
  const files = await listOutsideChanges(restored);
  if (files.length === 0) return null;
  return `What was changed outside of the chat went back as well, such as ${nameSome(files)}. The version before still has it.`;
}

async function listOutsideChanges({ appId, path, target: commit, changes }: Restored) {
  const replaced = [...changes].flatMap(([file, { before }]) =>
    before && !isCode(file) && !installedFiles.includes(file) ? { file, blob: before.blob } : [],
  );
  if (replaced.length === 0) return [];
  // Where an earlier restore is taken back, what is replaced may be older than what comes.
  const files = replaced.map(({ file }) => file);
  const older = await gitListFormerContents({ path, commit, files });
  const outside = new Map(
    replaced.flatMap(({ file, blob }) => (older.has(blob) ? [] : [[file, blob]])),
  );
  const since = new Date((await afterVersion(path, commit)) - longestAnswerMs);
  const answers = db
    .select()
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(
      and(eq(chats.appId, appId), eq(messages.role, "assistant"), gte(messages.createdAt, since)),
    )
    .orderBy(desc(messages.id))
    .all();
  for (const { messages: answer } of answers) {
    if (outside.size === 0) break;
    const record = await readRecord(recordOf(answer));
    for (const { path: file, after, isDoubtful } of record ?? [])
      if (!isDoubtful && outside.has(file) && (await isInCommit(after, outside.get(file))))
        outside.delete(file);
    if (record) continue;
    // The record was cleared away after some months, so without a commit nobody knows what it has changed.
    const { commitHash: to } = answer;
    const from = to && (await gitParentCommit({ path, commitHash: to }));
    if (!from) return [];
    for (const [file, { after }] of await gitCompare({ path, from, to }))
      if (after?.blob === outside.get(file)) outside.delete(file);
  }
  return [...outside.keys()];
}
