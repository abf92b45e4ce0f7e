/*
 * Restores a version of an app and then brings the chat in line with it. Turns are stopped first,
 * and the files and the database go back before a message is touched, so a restore that throws
 * leaves the messages as they were. Afterwards, undone turns that the version includes return, and
 * messages after the version's author are removed. Notes from these steps are gathered into one
 * warning.
 */
import type { LostData } from "#bridge/shared/data-return.ts";
import { dropRecord } from "#host/apps/changes/record.ts";
import type { FolderOperation } from "#host/apps/work-in-folder.ts";
import { gitParentCommit } from "#host/git/refs.ts";
import { changeVersion } from "./change-version.ts";
import { afterVersion, findAuthor, listBegunAt, momentOfVersion } from "./data-return.ts";
import { markForgottenSql } from "./forgotten-sql.ts";
import { appliedResult, type VersionOperationResult } from "./records.ts";
import { restoreVersion } from "./restore-version.ts";
import { withTurnsStopped } from "./stopped-turns.ts";
import { describeLostStore } from "./turn-files.ts";
import {
  beginOf,
  bringBackTurn,
  findTurnsUntil,
  findUndoneTurn,
  followTurn,
  removeTurn,
} from "./undone-turns.ts";

export interface RevertVersionParams {
  appId: number;
  versionId: string;
  /** Leaves the database as it is. */
  leavesData?: boolean | undefined;
  toldLoss?: LostData | null | undefined;
  targetBranch: string | null;
}

/**
 * Makes an earlier version the newest, and removes the messages that made the later ones. A redo in
 * their chat takes that back, and so does the restore of a later version.
 */
export function revertVersion({
  appId,
  versionId,
  leavesData,
  toldLoss,
  targetBranch,
}: RevertVersionParams): Promise<VersionOperationResult> {
  const request: FolderOperation = {
    operation: "revert-version",
    resources: ["chat-content", "database", "provider", "repository", "runtime-config"],
  };
  return withTurnsStopped(appId, (wereRunning) =>
    changeVersion(appId, request, async (path, app) => {
      // Null makes `restoreVersion` skip the plan for the data.
      const dataOf = leavesData ? null : await momentOfVersion(appId, path, versionId);
      const restore = { app, version: versionId, dataOf, toldLoss, targetBranch, wereRunning };
      const at = Date.now();
      const restored = await restoreVersion(restore);
      const { targetHead, revertCommit, code, warning, successMessage } = restored;
      const notes: (string | null)[] = [warning];
      // Has entries when the target is later than what the chat shows, as after an undo; the
      // revert then acts as a redo.
      const missing = findTurnsUntil(appId, targetHead);
      for (const turn of missing) {
        if (turn.record) await dropRecord(turn.record, []);
        // Messages pass through `markForgottenSql` before they return to the chat.
        bringBackTurn({ ...turn, messages: turn.messages.map(markForgottenSql) });
        notes.push(...(await followTurn(appId, "CARRIED_OUT", turn)));
      }
      const author = findAuthor(appId, targetHead);
      let later = listBegunAt(appId, targetHead);
      if (author) {
        // Stays empty if the restore made no commit. Otherwise the parent holds the files as they
        // were just before it, including uncommitted work that was saved as a commit on the
        // branch.
        const filesBefore =
          revertCommit && (await gitParentCommit({ path, commitHash: revertCommit }));
        const undone = { filesBefore, filesAfter: revertCommit, revertCommit };
        // The author's own message stays: if it has the id 12, removal begins at 13.
        const removed = removeTurn({
          chatId: author.chatId,
          firstMessageId: author.id + 1,
          ...undone,
        });
        notes.push(...(await followTurn(appId, "UNDONE", removed)));
        later = removed.messages;
      }
      // With an author, the later messages have just been removed, so they must return by "Redo"
      // before "Undo" can reach them.
      const undo = author ? '"Redo" in the chat, and then "Undo"' : '"Undo" in the chat';
      const wayBack = `${undo}, answer by answer, brings them back.`;
      notes.push(await describeLostStore(path, later, wayBack));
      // The last turn brought back, or else the one that `removeTurn` has just put away. Without
      // either, the time comes from the version itself.
      const turn = missing.at(-1) ?? (author && findUndoneTurn(author.chatId));
      const beginOfTurn = turn ? beginOf(turn) : undefined;
      const since = beginOfTurn ?? (await afterVersion(path, targetHead));

      const warnings = notes.filter(Boolean).join("\n");
      const notification = {
        kind: warnings ? "warning" : "success",
        message: warnings || successMessage,
      } as const;
      return {
        ...appliedResult(app, notification),
        affectedChatId: (missing[0] ?? author)?.chatId ?? null,
        codeReturn: { since, isRedo: missing.length > 0, ...code, at },
      };
    }),
  );
}
