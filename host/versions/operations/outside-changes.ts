import { and, eq, inArray } from "drizzle-orm";
import { nameSome } from "#bridge/shared/name-some.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import { editedOutside } from "#host/chat/applier/commit.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { gitListFormerContents } from "#host/git/contents.ts";
import { gitParentCommit } from "#host/git/refs.ts";
import { gitCompare } from "#host/git/revert-commit.ts";
import { readGit } from "#host/git/run.ts";
import { recordOf } from "./undone-turns.ts";

interface Restored {
  appId: number;
  path: string;
  /** The version that is restored, and the one that was there before. */
  target: string;
  former: string;
  /** What no version had, and no answer has left so. */
  changedOutside: readonly string[];
  /** What the restore has changed. */
  changes: Awaited<ReturnType<typeof gitCompare>>;
}

/**
 * An app may keep its data in files of the project. These go back with the code, which nobody expects who has only
 * wanted a former page again.
 */
export async function describeOutsideChanges(restored: Restored): Promise<string | null> {
  const { path, target: commit, changes } = restored;
  const outside = await listOutsideChanges(restored);
  const lost = [...changes].filter(([file, { before }]) => before && outside.has(file));
  if (lost.length === 0) return null;
  // Where an earlier restore is taken back, what is replaced may be older than what comes.
  const older = await gitListFormerContents({ path, commit, files: lost.map(([file]) => file) });
  const files = lost.flatMap(([file, { before }]) => (older.has(before!.blob) ? [] : file));
  if (files.length === 0) return null;
  return `What was changed outside of the chat went back as well: ${nameSome(files)}. The version before still has it.`;
}

async function listOutsideChanges({ appId, path, target, former, changedOutside }: Restored) {
  const changedIn = async (commit: string) => {
    const parent = await gitParentCommit({ path, commitHash: commit });
    return parent ? [...(await gitCompare({ path, from: parent, to: commit })).keys()] : [];
  };
  const outside = new Set(changedOutside);
  const search = ["--format=%H", "--fixed-strings", `--grep=${editedOutside}`];
  const log = await readGit(["log", ...search, `${target}..${former}`], path, "Failed to read log");
  const answers = db
    .select()
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), inArray(messages.commitHash, log.trim().split("\n"))))
    .all();
  for (const { messages: answer } of answers) {
    const changes = await readRecord(recordOf(answer));
    if (!changes) continue;
    const own = new Set(changes.map((change) => change.path));
    for (const file of await changedIn(answer.commitHash!)) if (!own.has(file)) outside.add(file);
  }
  return outside;
}
