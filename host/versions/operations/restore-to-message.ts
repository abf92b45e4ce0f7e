/*
 * Starts a new chat from a message of an existing one and, if asked, first brings the code and the
 * database back to that moment. A check under read claims comes before anything is stopped. After
 * it, either the app's turns are cancelled and the version is restored before the chat is forked,
 * or only new turns of this chat are held back while it is forked. The fork point is read anew in
 * each of these operations, because nothing read in an earlier one is still protected by its
 * claims.
 */
import { mkdir } from "node:fs/promises";
import { posix } from "node:path";
import type { LostData } from "#bridge/shared/data-return.ts";
import { restoreMessagePrefix } from "#bridge/shared/git-ref.ts";
import { readResourceClaim as read } from "#host/apps/operation-coordinator.ts";
import { type FolderOperation, workInFolder } from "#host/apps/work-in-folder.ts";
import { listMissing } from "#host/apps/changes/contents.ts";
import { hasContent, locate } from "#host/apps/changes/entries.ts";
import { readFoundFiles } from "#host/apps/changes/record.ts";
import { writeKept } from "#host/apps/changes/reversal.ts";
import { mapConcurrently } from "#host/base/map-concurrently.ts";
import { withTemporaryFolder } from "#host/base/temporary-folder.ts";
import { titleOfPrompt } from "#host/chat/records/find-answer.ts";
import { holdChatStreamStarts } from "#host/chat/turns/holds.ts";
import { gitCommitExists, gitCurrentBranch, gitResolveRef } from "#host/git/refs.ts";
import { gitCommitUpon } from "#host/git/revert-commit.ts";
import { changeVersion } from "./change-version.ts";
import { forkChat, type ForkPoint, readForkPoint } from "./chat-fork.ts";
import { momentOfMessage } from "./data-return.ts";
import { appliedResult, unchangedResult, type VersionOperationResult } from "./records.ts";
import { resolveRestoreBranch, restoreVersion } from "./restore-version.ts";
import { withTurnsStopped } from "./stopped-turns.ts";
import { describeLostStore } from "./turn-files.ts";

export interface RestoreToMessageParams {
  appId: number;
  chatId: number;
  messageId: number;
  /**
   * False forks the chat alone: files and database stay, and running turns of the app are not
   * cancelled.
   */
  restoreCodebase: boolean;
  /** Leaves the database as it is. */
  leavesData?: boolean | undefined;
  toldLoss?: LostData | null | undefined;
  /**
   * Counts only while HEAD is detached. A restore then fails if this is null, whereas a plain fork
   * takes HEAD instead.
   */
  targetBranch: string | null;
}

/**
 * Added only when turns were cancelled and the second look for the version then refuses, although
 * `checkRestore` had found one.
 */
const cancellationNote =
  "An in-progress generation was cancelled during this restore attempt. Re-submit its prompt to continue.";

/** Continues a chat from one of its messages in a new chat; the old one stays whole. */
export async function restoreToMessage(
  params: RestoreToMessageParams,
): Promise<VersionOperationResult> {
  // No turn is cancelled for a restore that can't happen.
  const warning = await checkRestore(params);
  if (warning) return unchangedResult({ kind: "warning", message: warning });
  if (params.restoreCodebase)
    return withTurnsStopped(params.appId, (wereRunning) => restoreAndFork(params, wereRunning));
  const release = holdChatStreamStarts(params.chatId);
  try {
    // The `await` matters: without it, `finally` would let new turns start while the fork is still
    // being made.
    return await forkOnly(params);
  } finally {
    release();
  }
}

/** Returns a warning when there is no version to restore. */
function checkRestore(params: RestoreToMessageParams): Promise<string | undefined> {
  const request: FolderOperation = {
    operation: "prepare-restore-to-message",
    resources: [read("chat-content"), read("repository")],
    refuseWhenRecording: "restore this version",
  };
  return workInFolder(params.appId, request, async (path) => {
    const point = readForkPoint(params);
    if (!params.restoreCodebase) return undefined;
    // Called for its error alone: a detached HEAD without a target branch ends the restore here,
    // before a turn is cancelled.
    await resolveRestoreBranch(path, params.targetBranch);
    // Only the warning is used. `restoreAndFork` looks for the version again under its own claims.
    return (await findVersion(path, point)).warning;
  });
}

/** The code as it was at the message, with the files that no version held. */
async function findVersion(
  path: string,
  { version, requestId }: ForkPoint,
): Promise<{ version: string; warning?: never } | { version?: never; warning: string }> {
  if (!version) return { warning: "Could not determine a version to restore to for this message." };
  if (!(await gitCommitExists({ path, commitHash: version })))
    return {
      warning:
        "Could not restore the codebase because the target version no longer exists in the repository.",
    };
  // What the answer found on disk can differ from the version, as by uncommitted edits. Without a
  // request id there is nothing to look up, and the version counts as it is.
  const found = requestId ? await readFoundFiles(requestId) : [];
  // Some are cleared away after a while.
  const missing = await listMissing(found.flatMap(([, state]) => state?.id || []));
  // A null state means that the file did not exist, and is kept as a fact of its own. A file whose
  // content is gone is dropped from the list, so it comes back as the version has it. Of `a`
  // (null), `b` (content there) and `c` (content cleared away), `a` and `b` remain.
  const kept = found.filter(([, state]) => !state || (hasContent(state) && !missing.has(state.id)));
  // Returning the same hash is what lets `restoreAndFork` recognise a version of the history.
  if (kept.length === 0) return { version };
  return withTemporaryFolder("found-files", async (folder) => {
    await mapConcurrently(kept, 32, async ([file, state]) => {
      // Nothing is written for an absent file, yet its name stays in `files` below, so the commit
      // learns of it by its lack in the folder.
      if (!state) return;
      const place = locate(folder, file);
      await mkdir(locate(folder, posix.dirname(file)), { recursive: true });
      await writeKept(place, state);
    });
    const message = "The files as an answer has found them";
    const files = kept.map(([file]) => file);
    // Has to be awaited by the callback's promise, since the commit takes its contents from the
    // temporary folder.
    return { version: await gitCommitUpon({ path, commit: version, folder, files, message }) };
  });
}

async function restoreAndFork(
  params: RestoreToMessageParams,
  wereRunning: boolean,
): Promise<VersionOperationResult> {
  const { appId, targetBranch, toldLoss } = params;
  const request: FolderOperation = {
    operation: "restore-to-message",
    resources: [
      "chat-content",
      "chat-membership",
      "database",
      "provider",
      "repository",
      "runtime-config",
    ],
  };
  return changeVersion(appId, request, async (path, app) => {
    const point = readForkPoint(params);
    const { version, warning: refusal } = await findVersion(path, point);
    // The version can have vanished since the check, as the claims were released in between.
    // Nothing has been replaced at this point, hence an unchanged result.
    if (version === undefined) {
      const message = wereRunning ? `${refusal}\n${cancellationNote}` : refusal;
      return unchangedResult({ kind: "warning", message });
    }

    // False when `findVersion` had to compose a commit from found files. That commit is not in the
    // history, so the restore gets a message that describes the moment instead of naming a hash.
    const isListed = version === point.version;
    const message = isListed ? undefined : describeMoment(params, point.version);
    const dataOf = params.leavesData ? null : momentOfMessage(point);
    const restore = { app, version, dataOf, toldLoss, message, targetBranch, wereRunning };
    // Taken before the restore, so that `codeReturn` carries the time at which it began.
    const at = Date.now();
    const { completedHead, code, successMessage, ...restoring } = await restoreVersion(restore);
    const wayBack = '"Undo" in the former chat, answer by answer, brings them back.';
    const lost = await describeLostStore(path, point.laterMessages, wayBack);
    const warning = [restoring.warning, lost].filter(Boolean).join("\n");
    // The database may lack SQL by now that had run before.
    const restored = readForkPoint(params);
    // A composed commit only served as a source; the chat then refers to the head that the restore
    // has left on the branch.
    const createdChatId = await forkChat(restored, isListed ? version : completedHead);
    const result = appliedResult(
      app,
      warning
        ? { kind: "warning", message: `Code restored, but: ${warning}` }
        : { kind: "success", message: successMessage },
    );
    // Milliseconds of the first message that the new chat leaves out. Relies on there being at
    // least one.
    const since = +point.laterMessages[0]!.createdAt;
    const codeReturn = { since, isRedo: false, ...code, at };
    return { ...result, createdChatId, codeReturn };
  });
}

function describeMoment(
  { chatId, messageId }: RestoreToMessageParams,
  version: string | null,
): string {
  // The prompt is looked up right after the message: for message 7, `titleOfPrompt` gets 8. With
  // the title "Add login" the text ends in `before the prompt "Add login", after version …`;
  // without a title the quotes are left out, too.
  const title = titleOfPrompt(chatId, messageId + 1);
  return `${restoreMessagePrefix}before the prompt${title ? ` "${title}"` : ""}, after version ${version}`;
}

function forkOnly(params: RestoreToMessageParams): Promise<VersionOperationResult> {
  const request: FolderOperation = {
    operation: "restore-to-message",
    resources: ["chat-content", "chat-membership", read("repository")],
  };
  return workInFolder(params.appId, request, async (path) => {
    // A head that can't be read does not stop the fork: the chat's initial commit takes its place,
    // and failing that the version of the fork point.
    const head = await readBranchHead(path, params.targetBranch).catch(() => null);
    const point = readForkPoint(params);
    const createdChatId = await forkChat(
      point,
      head ?? point.chat.initialCommitHash ?? point.version,
    );
    const message = "Forked the chat into a new chat.";
    return { ...unchangedResult({ kind: "success", message }), createdChatId };
  });
}

async function readBranchHead(path: string, targetBranch: string | null): Promise<string> {
  const isDetached = (await gitCurrentBranch({ path })) === null;
  // While an earlier version is shown, HEAD is at that one, so the tip of the target branch is
  // read instead.
  const ref = isDetached && targetBranch ? `refs/heads/${targetBranch}` : "HEAD";
  return gitResolveRef({ path, ref });
}
