import { and, asc, eq, gte } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { gitResolveRef } from "#host/git/index.ts";
import { findChatAppId } from "#host/machines/access.ts";
import { appliedResult, type ReportProgress, type VersionOperationResult } from "./records.ts";
import { restoreVersion } from "./restore-version.ts";

const log = createLogger("version_handlers");

interface MessageRef {
  chatId: number;
  messageId: number;
}

export interface RevertVersionParams {
  appId: number;
  versionId: string;
  targetBranch: string | null;
  /** The head that the user saw when confirming. */
  expectedHeadOid?: string;
  /** The first message to remove. */
  currentChatMessageId?: MessageRef;
}

/** Makes an earlier version the newest, and removes the messages that made the later ones. */
export function revertVersion(
  { appId, versionId, targetBranch, expectedHeadOid, currentChatMessageId }: RevertVersionParams,
  report: ReportProgress,
): Promise<VersionOperationResult> {
  const request: AppOperationRequest = {
    appId,
    operation: "revert-version",
    resources: [
      readResourceClaim("app-path"),
      "chat-content",
      "provider",
      "repository",
      "runtime-config",
    ],
    refuseWhenRecording: "undo to a previous version",
  };
  return appOperationCoordinator.run(request, async () => {
    const app = loadApp(appId);
    if (expectedHeadOid) await assertHead(resolveAppDirectory(app), targetBranch, expectedHeadOid);
    if (currentChatMessageId && findChatAppId(currentChatMessageId.chatId) !== appId)
      throw new VelkrinStudioError("Chat does not belong to this app", ErrorKind.Validation);

    const restore = { app, version: versionId, targetBranch, report };
    const { completion, warning, successMessage } = await restoreVersion(restore);
    const firstRemoved = currentChatMessageId ?? messageAfterCommit(appId, completion.targetHead);
    if (firstRemoved) removeMessagesFrom(firstRemoved);
    report({ ...completion, nextStep: "completed" });

    const notification = {
      kind: warning ? "warning" : "success",
      message: warning || successMessage,
    } as const;
    return { ...appliedResult(app, notification), affectedChatId: firstRemoved?.chatId ?? null };
  });
}

async function assertHead(path: string, branch: string | null, expected: string): Promise<void> {
  if ((await gitResolveRef({ path, ref: branch ?? "HEAD" })) === expected) return;
  const message = "The app's history changed since you confirmed. Please retry the undo.";
  throw new VelkrinStudioError(message, ErrorKind.Conflict);
}

function messageAfterCommit(appId: number, commitHash: string): MessageRef | undefined {
  const author = db
    .select({ chatId: messages.chatId, id: messages.id })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(and(eq(chats.appId, appId), eq(messages.commitHash, commitHash)))
    .orderBy(asc(messages.id))
    .get();
  return author && { chatId: author.chatId, messageId: author.id + 1 };
}

function removeMessagesFrom({ chatId, messageId }: MessageRef): void {
  const { changes } = db
    .delete(messages)
    .where(and(eq(messages.chatId, chatId), gte(messages.id, messageId)))
    .run();
  log.info(`Deleted ${changes} messages of chat ${chatId}`);
}
