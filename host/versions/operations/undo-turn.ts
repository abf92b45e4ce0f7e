import { existsSync } from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import {
  conflictError,
  notFoundError,
  preconditionError,
  validationError,
} from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { findChatAppId, hasVersions, loadApp } from "#host/apps/app-records.ts";
import { changesBetween } from "#host/apps/changes/commits.ts";
import type { EntryChange } from "#host/apps/changes/entries.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { reachPages } from "#host/runner/servers/page-updates.ts";
import { dropRecord, readRecord, recordChange } from "#host/apps/changes/record.ts";
import { carryOut, planReversal } from "#host/apps/changes/reversal.ts";
import { type FolderOperation, writeInFolder } from "#host/apps/work-in-folder.ts";
import { appendToMessage, withApprovalLock } from "#host/chat/applier/apply-response.ts";
import { ApplyReport } from "#host/chat/applier/report.ts";
import { runSqlTags } from "#host/chat/applier/run-sql.ts";
import { parseExecuteSqlTags } from "#host/chat/response-tags/parsers.ts";
import { streamsOfChat } from "#host/chat/turns/running-streams.ts";
import { type AppRecord, db, type MessageRow, messages } from "#host/core/database/index.ts";
import { requireCurrentBranch } from "#host/git/merges.ts";
import { gitParentCommit, gitResolveRef } from "#host/git/refs.ts";
import { gitRevertCommit, gitUnstagePaths } from "#host/git/revert-commit.ts";
import { gitIsClean } from "#host/git/working-tree.ts";
import { AppDatabase } from "./app-database.ts";
import { changeVersion } from "./change-version.ts";
import { listMessages } from "./chat-fork.ts";
import { redeploySupabaseFunctions, syncCloudSandboxAfterVersionOperation } from "./deployments.ts";
import {
  appliedResult,
  describeStaying,
  unchangedResult,
  type VersionOperationResult,
} from "./records.ts";
import {
  bringBackTurn,
  findUndoneTurn,
  followTurn,
  forgetSqlOfUndoneTurn,
  removeTurn,
} from "./undone-turns.ts";

export interface TurnRequest {
  appId: number;
  chatId: number;
  /** The answer to undo; without it, the last undo is taken back. */
  messageId?: number;
}

export interface TurnChange extends TurnRequest {
  /** Also replaces what has been changed in the same places since. */
  overwrite: boolean;
  /** Leaves the database as it is. */
  keepsData?: boolean | undefined;
  /** Leaves the texts that somebody else may have written during a command. */
  keepsDoubtful?: boolean | undefined;
}

/** What is to be taken back. */
interface Undoable {
  changes: EntryChange[];
  /** The commit that holds them, if they were committed. */
  commit: string | null;
}

/**
 * What an undo or a redo would replace: the files with later changes, those that somebody else may
 * have written during a command, and how many later rows of the database, null for an unknown number.
 * Returns null when it is not known what the answer has changed.
 */
export async function findLaterChanges(request: TurnRequest) {
  requireChatOfApp(request);
  const files = await writeInFolder(request.appId, "find-later-changes", async (path) => {
    const undoable = await findUndoable(path, request);
    if (!undoable) return null;
    const { overlapping } = await planReversal(path, undoable.changes);
    return { files: overlapping, doubtful: listDoubtful(path, undoable.changes) };
  });
  const answer = request.messageId === undefined ? null : findAnswer(request);
  const database = AppDatabase.of(loadApp(request.appId));
  const rows =
    answer && database && timeToRestore(answer) ? await database.countRowsSince(answer) : 0;
  return files && { ...files, rows };
}

/** Files that may be the user's. Where a tool has named a file, the answer is its author. */
function listDoubtful(path: string, changes: EntryChange[]): string[] {
  const own = new Set(changes.flatMap((change) => (change.isDoubtful ? [] : change.path)));
  const others = changes.flatMap((change) => (own.has(change.path) ? [] : change.path));
  return [...new Set(others)].filter((file) => existsSync(join(path, file)));
}

/** Going back in the database costs all rows that have come since, so only SQL is a reason. */
const timeToRestore = ({ executedSql, databaseTime }: MessageRow) =>
  executedSql?.length ? databaseTime : null;

/**
 * Takes back exactly what the last answer of a chat has changed, and removes it with its prompt; or
 * brings them back.
 */
export function changeTurn(request: TurnChange): Promise<VersionOperationResult> {
  const { appId, chatId, messageId } = request;
  const action = messageId === undefined ? "redo" : "undo";
  const operation: FolderOperation = {
    operation: `${action}-turn`,
    resources: ["chat-content", "provider", "repository", "runtime-config"],
    refuseWhenRecording: `${action} an answer`,
  };
  // An answer that is still being applied would go on with it.
  return withApprovalLock(chatId, () =>
    changeVersion(appId, operation, async (_folder, app) => {
      requireChatOfApp(request);
      const database = AppDatabase.of(app);
      const undone = messageId === undefined ? findUndone(chatId) : null;
      const databaseTime = undone || request.keepsData ? null : timeToRestore(findAnswer(request));
      if (databaseTime) await database?.markCurrentVersion(await database.readTime());
      const { head, files, notes } = await writeInFolder(appId, `${action}-turn`, async (path) => {
        if (hasVersions(appId, path)) await requireCurrentBranch({ path }, action);
        const version = databaseTime && (await gitResolveRef({ path }));
        return { head: version, ...(await changeFiles(path, request)) };
      });

      const turn = undone ?? findUndone(chatId);
      await followTurn(appId, undone ? "CARRIED_OUT" : "UNDONE", turn);

      const warnings: (string | null | undefined)[] = notes;
      if (!undone && turn.messages.some(makesLasting)) warnings.push(lastingNote);
      if (files.some((file) => file.startsWith("supabase/functions/")))
        warnings.push(await redeploySupabaseFunctions(app));
      if (databaseTime && database && head) {
        const data = await database.restore(databaseTime, head);
        if (data.isRestored) forgetSqlOfUndoneTurn(chatId);
        warnings.push(...data.warnings);
      }
      if (database && undone) await runForgottenSql(app, undone.messages);
      if (files.length > 0) await syncCloudSandboxAfterVersionOperation(appId);

      const message = warnings.filter(Boolean).join("\n");
      const notification = message ? ({ kind: "warning", message } as const) : null;
      if (files.length === 0) return { ...unchangedResult(notification), affectedChatId: chatId };
      const result = appliedResult(app, notification);
      const isUpdate = result.runtimeAction === "reload-pages" && reachPages(files);
      return {
        ...result,
        ...(isUpdate && { runtimeAction: "update-pages" }),
        affectedChatId: chatId,
      };
    }),
  );
}

const makesLasting = ({ content }: MessageRow) =>
  / tool="(?:create|update)_(?:planner_task|scheduled_task|coworker_bot|skill)"/.test(content);
const lastingNote =
  "Planner cards, tasks, coworkers and skills stay as the undone answer has left them.";

/** Stands at the end of an answer until its SQL has run again: a kill may come before that. */
const missingSql = `\n\n${formatResponseTag(
  "output",
  { type: "warning", message: "The SQL of this answer has not run again" },
  "Its files were brought back, but its changes of the database were not, or only some. Undo the answer and redo it to run them.",
)}`;

const hasForgottenSql = ({ executedSql }: MessageRow) => executedSql?.length === 0;

function markForgottenSql(message: MessageRow): MessageRow {
  if (!hasForgottenSql(message)) return message;
  return { ...message, content: message.content.replace(missingSql, "") + missingSql };
}

async function runForgottenSql(record: AppRecord, broughtBack: MessageRow[]): Promise<void> {
  // There the undo has taken it back. Meanwhile the user may have switched to production.
  const app = { ...record, neonActiveBranchId: record.neonDevelopmentBranchId };
  for (const message of broughtBack.filter(hasForgottenSql)) {
    const { id: messageId, content: text } = message;
    const requestId = recordOf(message);
    const content = text.replace(missingSql, "");
    const report = new ApplyReport();
    await runSqlTags(parseExecuteSqlTags(content), { app, messageId, requestId, report });
    db.update(messages).set({ content }).where(eq(messages.id, messageId)).run();
    appendToMessage(messageId, report.format());
  }
}

/** Changes the files and then the chat; after a kill in between, the same request goes on. */
async function changeFiles(path: string, request: TurnChange) {
  const { chatId, messageId } = request;
  const undoable = await findUndoable(path, request);
  if (!undoable) throw preconditionError("It is not known what this answer has changed.");
  if (messageId === undefined) {
    const undone = findUndone(chatId);
    const { busy, ...end } = await takeBack(path, request, undoable);
    const left = undoable.changes.filter((change) => busy.includes(change.path));
    if (undone.record) await dropRecord(undone.record, left);
    bringBackTurn({ ...undone, messages: undone.messages.map(markForgottenSql) });
    return end;
  }
  const record = `${recordOf(findAnswer(request))}-undone`;
  const { revertCommit, ...end } = await takeBack(path, request, undoable, record);
  const firstMessageId = findFirstMessageId(request);
  removeTurn({ chatId, firstMessageId, record, revertCommit });
  return end;
}

/** The name of what an answer has changed. */
const recordOf = ({ id, requestId }: MessageRow) => requestId ?? `message-${id}`;

async function takeBack(
  path: string,
  { appId, overwrite, keepsDoubtful }: TurnChange,
  { changes, commit }: Undoable,
  record?: string,
) {
  const doubtful = listDoubtful(path, changes);
  const reversal = await planReversal(
    path,
    keepsDoubtful ? changes.filter((change) => !doubtful.includes(change.path)) : changes,
  );
  const { steps, overlapping, lost } = reversal;
  const replaced = [...new Set([...overlapping, ...(keepsDoubtful ? [] : doubtful)])];
  if (replaced.length > 0 && !overwrite) {
    const message = `These files were changed a moment ago: ${replaced.join(", ")}. Please try again.`;
    throw conflictError(message);
  }
  const busy: string[] = [];
  const carry = async () => {
    const end = await carryOut(path, reversal);
    busy.push(...end.busy);
    return end.changed;
  };
  const places = steps.map((step) => step.path);
  const { result, warning } = await replaceFiles(path, async ({ keepFiles, forget }) => {
    await keepFiles(replaced);
    const files = record
      ? (await recordChange({ folder: path, record, others: busy }, places, carry)).result
      : await carry();
    forget(busy);
    const isVersioned = hasVersions(appId, path);
    const revertCommit = isVersioned && commit ? await gitRevertCommit({ path, commit }) : null;
    if (isVersioned) await gitUnstagePaths({ path, files });
    return { files, revertCommit };
  });
  const { files, revertCommit } = result;
  const notes = [
    warning,
    describeStaying("too large to be kept, or kept too long ago", lost),
    describeStaying("saved by another program meanwhile", busy),
  ];
  return { files, busy, notes, revertCommit };
}

/** Returns null when it is not known what the answer has changed. */
async function findUndoable(path: string, request: TurnRequest): Promise<Undoable | null> {
  if (request.messageId === undefined) {
    const { record, filesBefore, filesAfter, revertCommit } = findUndone(request.chatId);
    const changes =
      filesBefore && filesAfter
        ? await changesBetween(path, filesBefore, filesAfter)
        : record && (await readRecord(record));
    return { changes: changes || [], commit: revertCommit };
  }
  const answer = findAnswer(request);
  const { commitHash: commit, sourceCommitHash } = answer;
  const changes = await readRecord(recordOf(answer));
  if (changes) return { changes, commit };
  // An answer of long ago.
  const parent = commit && (await gitParentCommit({ path, commitHash: commit }));
  if (parent) return { changes: await changesBetween(path, parent, commit), commit };
  const isUnchanged =
    sourceCommitHash === (await gitResolveRef({ path })) && (await gitIsClean({ path }));
  return isUnchanged ? { changes: [], commit } : null;
}

function findUndone(chatId: number) {
  const undone = findUndoneTurn(chatId);
  if (undone) return undone;
  throw notFoundError("There is no answer to bring back.");
}

function requireChatOfApp({ appId, chatId }: TurnRequest): void {
  if (findChatAppId(chatId) !== appId) throw validationError("Chat does not belong to this app");
}

/** Refuses an answer that is not, or no longer, the last one. */
function findAnswer(request: TurnRequest): MessageRow {
  const last = listMessages(request.chatId).at(-1);
  const isOver = streamsOfChat(request.chatId).length === 0;
  if (last && last.id === request.messageId && isOver) return last;
  throw conflictError("The chat has gone on. Please try again.");
}

function findFirstMessageId(request: TurnRequest): number {
  return (
    listMessages(request.chatId).findLast(({ role }) => role === "user")?.id ??
    findAnswer(request).id
  );
}
