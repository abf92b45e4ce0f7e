import type { LostData } from "#bridge/shared/data-return.ts";
import { restoreMessagePrefix } from "#bridge/shared/git-ref.ts";
import { dropRecord } from "#host/apps/changes/record.ts";
import type { FolderOperation } from "#host/apps/work-in-folder.ts";
import { gitLog } from "#host/git/history.ts";
import { gitParentCommit } from "#host/git/refs.ts";
import { changeVersion } from "./change-version.ts";
import { afterVersion, findAuthor, momentOfVersion } from "./data-return.ts";
import { markForgottenSql } from "./forgotten-sql.ts";
import { appliedResult, type VersionOperationResult } from "./records.ts";
import { restoreVersion } from "./restore-version.ts";
import { withTurnsStopped } from "./stopped-turns.ts";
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
      const dataOf = leavesData ? null : await momentOfVersion(appId, path, versionId);
      const restore = { app, version: versionId, dataOf, toldLoss, targetBranch, wereRunning };
      const at = Date.now();
      const restored = await restoreVersion(restore);
      const { preRestoreHead, targetHead, revertCommit, warning, successMessage } = restored;
      const notes = [warning];
      const missing = findTurnsUntil(appId, targetHead);
      for (const turn of missing) {
        if (turn.record) await dropRecord(turn.record, []);
        bringBackTurn({ ...turn, messages: turn.messages.map(markForgottenSql) });
        notes.push(...(await followTurn(appId, "CARRIED_OUT", turn)));
      }
      const author = findAuthor(appId, targetHead);
      if (author) {
        const filesBefore =
          revertCommit && (await gitParentCommit({ path, commitHash: revertCommit }));
        const undone = { filesBefore, filesAfter: revertCommit, revertCommit };
        const removed = removeTurn({
          chatId: author.chatId,
          firstMessageId: author.id + 1,
          ...undone,
        });
        notes.push(...(await followTurn(appId, "UNDONE", removed)));
      }
      const formerTarget = missing[0]
        ? null
        : await findRestoreFrom(path, targetHead, preRestoreHead);
      const turn = missing.at(-1) ?? (!formerTarget && author && findUndoneTurn(author.chatId));
      const beginOfTurn = turn ? beginOf(turn) : undefined;
      const since = beginOfTurn ?? (await afterVersion(path, formerTarget ?? targetHead));

      const warnings = notes.filter(Boolean).join("\n");
      const notification = {
        kind: warnings ? "warning" : "success",
        message: warnings || successMessage,
      } as const;
      return {
        ...appliedResult(app, notification),
        affectedChatId: (missing[0] ?? author)?.chatId ?? null,
        codeReturn: { since, isRedo: Boolean(missing[0] ?? formerTarget), at },
      };
    }),
  );
}

/** The version to which a restore has gone back from this one, which the restore of this one takes back. */
async function findRestoreFrom(path: string, version: string, head: string) {
  const log = await gitLog({ path, ref: head });
  const targets = log.map(({ commit: { message } }) => {
    const [, target] = /version (\S+)\s*$/.exec(message) ?? [];
    return message.startsWith(restoreMessagePrefix) ? target : undefined;
  });
  const target = targets.find((one, n) => one === version || (one && log[n + 1]?.oid === version));
  // Restored once, the version has others after it, which go now.
  return target === version ? undefined : target;
}
