import { randomUUID } from "node:crypto";
import { asc, eq } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { findChatAppId, loadApp } from "#host/apps/app-records.ts";
import { appOperationCoordinator, readResourceClaim } from "#host/apps/operation-coordinator.ts";
import { findFilesOfTurn, keepChangeBesideTurns } from "#host/apps/turn-files.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { appendToMessage, withApprovalLock } from "#host/chat/applier/apply-response.ts";
import { ApplyReport } from "#host/chat/applier/report.ts";
import { runSqlTags } from "#host/chat/applier/run-sql.ts";
import { parseExecuteSqlTags } from "#host/chat/response-tags/parsers.ts";
import { streamsOfChat } from "#host/chat/turns/running-streams.ts";
import { type AppRecord, db, type MessageRow, messages } from "#host/core/database/index.ts";
import {
  gitCarryOutTransfer,
  gitIsClean,
  gitParentCommit,
  gitPlanTransfer,
  gitResolveRef,
  gitRevertCommit,
  gitSaveSnapshot,
  gitUnstagePaths,
  requireCurrentBranch,
} from "#host/git/index.ts";
import { AppDatabase } from "./app-database.ts";
import { redeploySupabaseFunctions, syncCloudSandboxAfterVersionOperation } from "./deployments.ts";
import { appliedResult, unchangedResult, type VersionOperationResult } from "./records.ts";
import { keepReplacedChanges } from "./stray-commits.ts";
import {
  bringBackTurn,
  findUndoneTurn,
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
}

/** Takes the files from one commit to another. */
interface FileChange {
  from: string;
  to: string;
  /** To be reverted with them. */
  commit: string | null;
}

/**
 * The files in which an undo or a redo would replace later changes; null when it is not known what
 * the answer has changed.
 */
export function findLaterChanges(request: TurnRequest): Promise<string[] | null> {
  requireChatOfApp(request);
  return writeInFolder(request.appId, "find-later-changes", async (path) => {
    const change = await findChange(path, request);
    if (change === "unknown") return null;
    return change ? (await plan(path, change)).transfer.overlapping : [];
  });
}

/**
 * Takes back exactly what the last answer of a chat has changed, and removes it with its prompt; or
 * brings them back.
 */
export function changeTurn(request: TurnChange): Promise<VersionOperationResult> {
  const { appId, chatId, messageId } = request;
  const action = messageId === undefined ? "redo" : "undo";
  const resources = [
    readResourceClaim("app-path"),
    "chat-content" as const,
    "provider" as const,
    "repository" as const,
    "runtime-config" as const,
  ];
  const refuseWhenRecording = `${action} an answer`;
  const operation = { appId, operation: `${action}-turn`, resources, refuseWhenRecording };
  // An answer that is still being applied would go on with it.
  return withApprovalLock(chatId, () =>
    appOperationCoordinator.run(operation, async () => {
      requireChatOfApp(request);
      const app = loadApp(appId);
      const database = AppDatabase.of(app);
      const undone = messageId === undefined ? findUndone(chatId) : null;
      // Going back in the database costs all rows that have come since, so only SQL is a reason.
      const answer = undone ? null : findAnswer(request);
      const databaseTime = answer?.executedSql?.length ? answer.databaseTime : null;
      if (databaseTime) await database?.markCurrentVersion();
      const { head, files, keptNote } = await writeInFolder(
        appId,
        `${action}-turn`,
        async (path) => {
          await requireCurrentBranch({ path }, action);
          const version = databaseTime && (await gitResolveRef({ path }));
          return { head: version, ...(await changeFiles(path, request)) };
        },
      );

      const warnings = [keptNote];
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
      const result =
        files.length > 0 ? appliedResult(app, notification) : unchangedResult(notification);
      return { ...result, affectedChatId: chatId };
    }),
  );
}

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
  for (const { id: messageId, content: text } of broughtBack.filter(hasForgottenSql)) {
    const content = text.replace(missingSql, "");
    const report = new ApplyReport();
    await runSqlTags(parseExecuteSqlTags(content), { app, messageId, report });
    db.update(messages).set({ content }).where(eq(messages.id, messageId)).run();
    appendToMessage(messageId, report.format());
  }
}

/** Changes the files and then the chat; after a kill in between, the same request goes on. */
async function changeFiles(path: string, request: TurnChange) {
  const { chatId, messageId } = request;
  const change = await findChange(path, request);
  if (change === "unknown") {
    const message = "It is not known what this answer has changed.";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }
  const { files, keptNote, ...kept } = change
    ? await carryOut(path, change, request.overwrite)
    : noFiles;
  // A turn of another chat may be running.
  await keepChangeBesideTurns(request, files);
  if (messageId === undefined) {
    const undone = findUndone(chatId);
    bringBackTurn({ ...undone, messages: undone.messages.map(markForgottenSql) });
  } else removeTurn({ chatId, firstMessageId: findFirstMessageId(request), ...kept });
  return { files, keptNote };
}

const noFiles = {
  files: [],
  keptNote: null,
  filesBefore: null,
  filesAfter: null,
  revertCommit: null,
};

async function carryOut(path: string, change: FileChange, overwrite: boolean) {
  const id = randomUUID();
  const { current: filesBefore, transfer } = await plan(path, change, `${id}/before`);
  if (transfer.overlapping.length > 0 && !overwrite) {
    const names = transfer.overlapping.join(", ");
    const message = `These files changed since you confirmed: ${names}. Please try again.`;
    throw new VelkrinStudioError(message, ErrorKind.Conflict);
  }
  const keptNote = await keepReplacedChanges(path, filesBefore, transfer.overlapping);
  const files = await gitCarryOutTransfer({ path, to: change.to }, transfer);
  const revertCommit = change.commit && (await gitRevertCommit({ path, commit: change.commit }));
  await gitUnstagePaths({ path, files });
  const filesAfter = await saveFiles(path, `${id}/after`, [filesBefore, change.to]);
  return { files, keptNote, filesBefore, filesAfter, revertCommit };
}

async function plan(path: string, { from, to }: FileChange, name = "now") {
  const current = await saveFiles(path, name, [from, to]);
  return { current, transfer: await gitPlanTransfer({ path, from, to, current }) };
}

const saveFiles = (path: string, name: string, like: string[]) =>
  gitSaveSnapshot({ path, name: `undo/${name}`, like });

/** Null when no file is to change. */
async function findChange(
  path: string,
  request: TurnRequest,
): Promise<FileChange | "unknown" | null> {
  if (request.messageId === undefined) {
    const { filesBefore, filesAfter, revertCommit } = findUndone(request.chatId);
    return filesBefore && filesAfter
      ? { from: filesAfter, to: filesBefore, commit: revertCommit }
      : null;
  }
  const { commitHash: commit, requestId, sourceCommitHash } = findAnswer(request);
  const { before, after, unchanged } = await findFilesOfTurn(path, requestId);
  // Without the second one the application was killed during the turn.
  if (before)
    return { from: after ?? (await saveFiles(path, "now", [before])), to: before, commit };
  const parent = commit && (await gitParentCommit({ path, commitHash: commit }));
  if (parent) return { from: commit, to: parent, commit };
  if (unchanged) return null;
  // An answer of long ago, or of an earlier version of the application.
  const isUnchanged =
    sourceCommitHash === (await gitResolveRef({ path })) && (await gitIsClean({ path }));
  return isUnchanged ? null : "unknown";
}

function findUndone(chatId: number) {
  const undone = findUndoneTurn(chatId);
  if (undone) return undone;
  throw new VelkrinStudioError("There is no answer to bring back.", ErrorKind.NotFound);
}

const messagesOf = ({ chatId }: TurnRequest) =>
  db
    .select()
    .from(messages)
    .where(eq(messages.chatId, chatId))
    .orderBy(asc(messages.createdAt), asc(messages.id))
    .all();

function requireChatOfApp({ appId, chatId }: TurnRequest): void {
  if (findChatAppId(chatId) !== appId)
    throw new VelkrinStudioError("Chat does not belong to this app", ErrorKind.Validation);
}

/** Refuses an answer that is not, or no longer, the last one. */
function findAnswer(request: TurnRequest): MessageRow {
  const last = messagesOf(request).at(-1);
  const isOver = streamsOfChat(request.chatId).length === 0;
  if (last && last.id === request.messageId && isOver) return last;
  throw new VelkrinStudioError("The chat has gone on. Please try again.", ErrorKind.Conflict);
}

function findFirstMessageId(request: TurnRequest): number {
  return messagesOf(request).findLast(({ role }) => role === "user")?.id ?? findAnswer(request).id;
}
