/*
 * Undoes the last answer of a chat or, when no message id is given, takes back the last undo. One
 * entry point only previews the consequences, the other carries them out, and both find the
 * changes to reverse through the same lookup. The carrying out runs under the chat's approval
 * lock: it plans the data return and checks the told loss, then changes the files, then the chat,
 * and only then the database. What cannot be taken back is gathered as warnings in the result.
 */
import { conflictError, preconditionError, validationError } from "#bridge/shared/errors.ts";
import { findChatAppId, hasVersions, loadApp } from "#host/apps/app-records.ts";
import { dropRecord } from "#host/apps/changes/record.ts";
import { type FolderOperation, writeInFolder } from "#host/apps/work-in-folder.ts";
import { withApprovalLock } from "#host/chat/applier/apply-response.ts";
import { streamsOfChat } from "#host/chat/turns/running-streams.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import { requireCurrentBranch } from "#host/git/merges.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import type { LostData } from "#bridge/shared/data-return.ts";
import { AppDatabase } from "./app-database.ts";
import { changeVersion } from "./change-version.ts";
import { listMessages } from "./chat-fork.ts";
import {
  assertKnownLoss,
  describeLeftByCommands,
  describeToldOutside,
  describeLeftByMigrations,
  describeReturn,
  describeStayingData,
  planUndo,
  unchangedData,
} from "./data-return.ts";
import {
  describeOtherDatabase,
  redeploySupabaseFunctions,
  syncCloudSandboxAfterVersionOperation,
} from "./deployments.ts";
import { markForgottenSql, runForgottenSql } from "./forgotten-sql.ts";
import { appliedResult, unchangedResult, type VersionOperationResult } from "./records.ts";
import {
  type FileChoices,
  findChangesOfAnswer,
  findChangesOfUndo,
  findReplacedFiles,
  separateElsewhere,
  takeBackFiles,
} from "./turn-files.ts";
import {
  beginOf,
  bringBackTurn,
  followTurn,
  recordOf,
  removeTurn,
  requireUndoneTurn,
} from "./undone-turns.ts";

export interface TurnRequest {
  appId: number;
  chatId: number;
  /** The answer to undo; without it, the last undo is taken back. */
  messageId?: number;
}

/**
 * Input for carrying out an undo or redo: the request itself, the choices about files, and what to
 * do with the data.
 */
export interface TurnChange extends TurnRequest, FileChoices {
  /** Leaves the database as it is. */
  leavesData?: boolean | undefined;
  /**
   * Handed to assertKnownLoss together with a freshly made plan, before anything is changed.
   */
  toldLoss?: LostData | null | undefined;
}

/**
 * What an undo or a redo would replace: the files with later changes, those that somebody else may
 * have written during a command, and what becomes of the data. Returns null when it is not known what
 * the answer has changed.
 */
export async function findLaterChanges(request: TurnRequest) {
  requireChatOfApp(request);
  const files = await writeInFolder(request.appId, "find-later-changes", async (path) => {
    const undoable = await findUndoable(path, request);
    return undoable && findReplacedFiles(path, undoable);
  });
  // Null from findUndoable passes through here, so callers must tell "not known" apart from a
  // result without files.
  if (!files) return null;
  const app = loadApp(request.appId);
  // A redo has no answer to plan for, so its data counts as unchanged and laterChats stays
  // undefined.
  const plan = request.messageId === undefined ? unchangedData : planUndo(app, findAnswer(request));
  const laterChats = plan.moment
    ? AppDatabase.of(app)?.nameLaterChats(plan.moment, request.chatId)
    : undefined;
  return { ...files, data: { ...(await describeReturn(app, plan)), laterChats } };
}

/**
 * Takes back exactly what the last answer of a chat has changed, and removes it with its prompt; or
 * brings them back.
 */
export function changeTurn(request: TurnChange): Promise<VersionOperationResult> {
  const { appId, chatId, messageId } = request;
  const action = messageId === undefined ? "redo" : "undo";
  const operation: FolderOperation = {
    operation: `${action}-turn`,
    resources: ["chat-content", "database", "provider", "repository", "runtime-config"],
    refuseWhenRecording: `${action} an answer`,
  };
  // An answer that is still being applied would go on with it.
  return withApprovalLock(chatId, () =>
    changeVersion(appId, operation, async (_folder, app) => {
      // These checks run inside the lock, so they judge the chat as it is when the work begins,
      // not when the request came in.
      requireChatOfApp(request);
      const database = AppDatabase.of(app);
      // Read before the files and the chat change, because the messages of this undone turn are
      // needed at the end for runForgottenSql.
      const undone = messageId === undefined ? requireUndoneTurn(chatId) : null;
      // True for every redo, whatever leavesData says: a redo never restores a moment, it runs the
      // forgotten SQL instead.
      const isDataLeft = undone || request.leavesData;
      const plan = isDataLeft ? unchangedData : planUndo(app, findAnswer(request));
      // A throw here comes before the first write, so files and chat stay as they were.
      await assertKnownLoss(app, plan, request.toldLoss);
      // Without a connection to a database that goes back, all stays as it is.
      if (plan.moment) await database?.readMoment();
      const at = Date.now();
      const { head, files, notes, turn } = await writeInFolder(
        appId,
        `${action}-turn`,
        async (path) => {
          if (hasVersions(appId, path)) await requireCurrentBranch({ path }, action);
          // Resolved before takeBackFiles, which can add a revert commit, so head is the version
          // from before the undo. Without a moment it stays undefined and the restore below is
          // skipped.
          const version = plan.moment && (await gitResolveRef({ path }));
          return { head: version, ...(await changeFilesAndChat(path, request)) };
        },
      );

      // The same array as notes, not a copy. Entries may be null or undefined and are filtered out
      // when the message is joined.
      const warnings: (string | null | undefined)[] = notes;
      warnings.push(...(await followTurn(appId, undone ? "CARRIED_OUT" : "UNDONE", turn)));
      // These describe what an undo leaves behind, so a redo skips them.
      if (!undone)
        warnings.push(
          ...describeStayingData(plan),
          await describeLeftByCommands(app, turn.messages),
          describeToldOutside(turn.messages),
          await describeLeftByMigrations(app, plan, files),
        );
      if (files.some((file) => file.startsWith("supabase/functions/")))
        warnings.push(await redeploySupabaseFunctions(app));
      if (files.length > 0) warnings.push(await describeOtherDatabase(app));
      // Runs after files and chat have changed, and needs all three: a moment to go back to, a
      // database and the earlier head.
      if (plan.moment && database && head)
        warnings.push(...(await database.restore(plan.moment.time, head)).warnings);
      if (database && undone) warnings.push(...(await runForgottenSql(app, undone.messages)));
      if (files.length > 0) await syncCloudSandboxAfterVersionOperation(appId);

      const message = warnings.filter(Boolean).join("\n");
      const notification = message ? ({ kind: "warning", message } as const) : null;
      // An answer may have changed no file. The chat has still changed, so affectedChatId is set,
      // but no codeReturn is given.
      if (files.length === 0) {
        // The pages may show other data.
        const runtimeAction = plan.moment || undone ? "follow" : "none";
        return { ...unchangedResult(notification), runtimeAction, affectedChatId: chatId };
      }
      const codeReturn = { since: beginOf(turn)!, isRedo: Boolean(undone), at };
      const result = appliedResult(app, notification);
      return { ...result, changedPaths: files, affectedChatId: chatId, codeReturn };
    }),
  );
}

/** The chat comes last: after a kill in between, the same request goes on. */
async function changeFilesAndChat(path: string, request: TurnChange) {
  const { chatId, messageId } = request;
  const undoable = await findUndoable(path, request);
  if (!undoable) throw preconditionError("It is not known what this answer has changed.");
  if (messageId === undefined) {
    const undone = requireUndoneTurn(chatId);
    const { busy, ...end } = await takeBackFiles(path, request, undoable);
    // Changes whose paths takeBackFiles reports as busy are handed to dropRecord. With changes to
    // a.ts and b.ts and busy holding b.ts, left holds just the entry for b.ts.
    const left = undoable.changes.filter((change) => busy.includes(change.path));
    if (undone.record) await dropRecord(undone.record, left);
    // The messages go back marked by markForgottenSql, while the returned turn keeps them
    // unmarked.
    bringBackTurn({ ...undone, messages: undone.messages.map(markForgottenSql) });
    return { ...end, turn: undone };
  }
  // The name derives from the answer's own record. It goes both to takeBackFiles and to
  // removeTurn, so the removed turn refers to the record made for its files.
  const record = `${recordOf(findAnswer(request))}-undone`;
  const { revertCommit, ...end } = await takeBackFiles(path, request, undoable, record);
  // Must be looked up before removeTurn, while the prompt is still in the chat.
  const firstMessageId = findFirstMessageId(request);
  return { ...end, turn: removeTurn({ chatId, firstMessageId, record, revertCommit }) };
}

/**
 * Gives null or undefined when the changes are not known; each caller decides whether that is an
 * error. For apps of type "chat", the changes also pass through separateElsewhere.
 */
async function findUndoable(path: string, request: TurnRequest) {
  const undoable =
    request.messageId === undefined
      ? await findChangesOfUndo(path, requireUndoneTurn(request.chatId))
      : await findChangesOfAnswer(path, findAnswer(request));
  const isMovable = loadApp(request.appId).type === "chat";
  return undoable && isMovable ? separateElsewhere(path, undoable) : undoable;
}

function requireChatOfApp({ appId, chatId }: TurnRequest): void {
  if (findChatAppId(chatId) !== appId) throw validationError("Chat does not belong to this app");
}

/** Refuses an answer that is not, or no longer, the last one. */
function findAnswer(request: TurnRequest): MessageRow {
  // Three conditions must hold: the chat has a message, the last one has the requested id, and no
  // stream of the chat is running. A request without messageId always fails here, so callers
  // branch on it first.
  const last = listMessages(request.chatId).at(-1);
  const isOver = streamsOfChat(request.chatId).length === 0;
  if (last && last.id === request.messageId && isOver) return last;
  throw conflictError("The chat has gone on. Please try again.");
}

/**
 * Finds where the turn begins: the last user message. With user 4, answer 5, user 6 and answer 7,
 * undoing 7 gives 6, so 4 and 5 lie before the turn. In a chat without a user message, the turn
 * begins at the answer itself.
 */
function findFirstMessageId(request: TurnRequest): number {
  return (
    listMessages(request.chatId).findLast(({ role }) => role === "user")?.id ??
    findAnswer(request).id
  );
}
