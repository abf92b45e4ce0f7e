import { and, asc, eq } from "drizzle-orm";
import type { FolderOperation } from "#host/apps/work-in-folder.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { gitParentCommit } from "#host/git/refs.ts";
import { changeVersion } from "./change-version.ts";
import { appliedResult, type VersionOperationResult } from "./records.ts";
import { restoreVersion } from "./restore-version.ts";
import { withTurnsStopped } from "./stopped-turns.ts";
import { findUndoneTurn, followTurn, forgetSqlOfUndoneTurn, removeTurn } from "./undone-turns.ts";

export interface RevertVersionParams {
  appId: number;
  versionId: string;
  targetBranch: string | null;
}

/**
 * Makes an earlier version the newest, and removes the messages that made the later ones. A redo in
 * their chat takes that back.
 */
export function revertVersion({
  appId,
  versionId,
  targetBranch,
}: RevertVersionParams): Promise<VersionOperationResult> {
  const request: FolderOperation = {
    operation: "revert-version",
    resources: ["chat-content", "provider", "repository", "runtime-config"],
  };
  return withTurnsStopped(appId, (wereRunning) =>
    changeVersion(appId, request, async (path, app) => {
      const restore = { app, version: versionId, targetBranch, wereRunning };
      const { targetHead, revertCommit, warning, successMessage, isDatabaseRestored } =
        await restoreVersion(restore);
      const author = findAuthor(appId, targetHead);
      if (author) {
        const filesBefore =
          revertCommit && (await gitParentCommit({ path, commitHash: revertCommit }));
        const undone = { filesBefore, filesAfter: revertCommit, revertCommit };
        removeTurn({ chatId: author.chatId, firstMessageId: author.id + 1, ...undone });
        await followTurn(appId, "UNDONE", findUndoneTurn(author.chatId)!);
        if (isDatabaseRestored) forgetSqlOfUndoneTurn(author.chatId);
      }

      const notification = {
        kind: warning ? "warning" : "success",
        message: warning || successMessage,
      } as const;
      return { ...appliedResult(app, notification), affectedChatId: author?.chatId ?? null };
    }),
  );
}

/** The answer that has made the version. */
function findAuthor(appId: number, commitHash: string) {
  return db
    .select({ chatId: messages.chatId, id: messages.id })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), eq(messages.commitHash, commitHash)))
    .orderBy(asc(messages.id))
    .get();
}
