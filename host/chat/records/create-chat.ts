/*
 * Inserts a chat row for an app as an operation of the app's coordinator and returns the new id.
 * Availability is checked before the request is made and again once it runs; then the app is read,
 * its current commit resolved and the row written. A commit that can't be resolved is logged and
 * stored as null, and the chat is still created.
 */
import { eq } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
} from "#host/apps/operation-coordinator.ts";
import { type AppRecord, apps, chats, db } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitResolveRef } from "#host/git/refs.ts";
import { assertAppAvailable } from "../turns/holds.ts";
import { loadChat } from "./load-chat.ts";
import { findMissionWorker } from "./mission-worker.ts";

const logger = createLogger("chat_creation_utils");

/** Adds a chat to an app and returns its id. */
export async function createChatForApp({
  appId,
  title,
  initialChatMode,
  fromChatId,
}: {
  appId: number;
  title?: string;
  initialChatMode?: ChatMode;
  /** Whose model it keeps, and the gates of its mission. */
  fromChatId?: number;
}): Promise<number> {
  assertAppAvailable(appId);
  const request: AppOperationRequest = {
    appId,
    operation: "create-chat",
    resources: [
      { resource: "app-path", mode: "read" },
      "chat-membership",
      // For the commit that it starts from: not in the middle of a git step.
      { resource: "files", mode: "read" },
    ],
    refuseWhenRecording: "start a new chat",
  };
  return appOperationCoordinator.run(request, async () => {
    // The operation may have waited for a while.
    assertAppAvailable(appId);
    const app = db.query.apps.findFirst({ where: eq(apps.id, appId) }).sync();
    if (!app) throw new VelkrinStudioError("App not found", ErrorKind.NotFound);
    const initialCommitHash = app.type === "chat" ? null : await commitOf(app);
    // An explicit mode wins. Otherwise an app of type "chat" gets "local-agent", and for the
    // others null is stored, which resolveChatMode later turns into the user's default.
    const chatMode = initialChatMode ?? (app.type === "chat" ? "local-agent" : null);
    // Without a source chat this is false, which spreads to nothing, so both columns are left out
    // of the insert.
    const origin = fromChatId !== undefined && {
      modelSelection: loadChat(fromChatId).modelSelection,
      missionTaskId: findMissionWorker(fromChatId)?.taskId,
    };
    const { id } = db
      .insert(chats)
      .values({ appId, title, initialCommitHash, chatMode, ...origin })
      .returning({ id: chats.id })
      .get();
    logger.info(
      "Created chat:",
      id,
      "for app:",
      appId,
      "with initial commit hash:",
      initialCommitHash,
    );
    return id;
  });
}

async function commitOf(app: AppRecord): Promise<string | null> {
  try {
    // The await matters: without it a rejected promise would get past the catch and fail the
    // creation of the chat.
    return await gitResolveRef({ path: resolveAppDirectory(app) });
  } catch (error) {
    logger.error("Error getting git revision:", error);
    return null;
  }
}
