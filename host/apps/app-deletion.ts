import { eq, like } from "drizzle-orm";
import { appFieldName } from "#bridge/contracts/chat.ts";
import { entityDisposalPublisher } from "#bridge/host/entity-disposal.ts";
import { errorMessage, externalError } from "#bridge/shared/errors.ts";
import { type AppRecord, apps, db, drafts } from "#host/core/database/index.ts";
import { createLogger } from "#host/base/logging.ts";
import { queueErrorToast } from "#host/core/settings/error-toasts.ts";
import { runEveryStep } from "#host/machines/disposal.ts";
import { findApp, listChatIds, loadApp } from "./app-records.ts";
import { withLeftoverNote } from "./folders/leftovers.ts";
import { isInChosenFolder, removeProjectFolder } from "./folders/remove-project.ts";
import { resolveAppDirectory } from "./names.ts";
import type { AppDeletionHandle } from "./operation-coordinator.ts";
import type { AppServices, ClosedWork, RunFence } from "./services.ts";

const log = createLogger("app_handlers");

export interface DeletionOptions {
  /** Leaves the folder on the disk. */
  keepProjectFiles?: boolean;
  /** Does not fail when somebody else has deleted the app already. */
  allowMissing?: boolean;
  /** Tells the windows to let go of the app and its chats; default true. */
  publishDisposal?: boolean;
}

interface Deletion {
  services: AppServices;
  appId: number;
  handle: AppDeletionHandle;
  runs: RunFence;
  options: DeletionOptions;
}

/**
 * Blocks new work on the app, waits for running work to finish, and deletes it. Returns the row
 * as it was; null when there was none.
 */
export async function deleteQuietApp(deletion: Deletion): Promise<AppRecord | null> {
  const { services, appId, handle } = deletion;
  const { turns, backgroundWork } = services;
  const releases: (() => unknown)[] = [];
  let isDeleted = false;
  try {
    // Opened last of all: a turn that has waited finds everything else working again.
    releases.push(turns.holdAppStreamStarts(appId));
    const closed = backgroundWork.map((work) => {
      const closedWork = work.close(appId);
      releases.push(() => closedWork.reopen(isDeleted));
      return closedWork;
    });
    releases.push(turns.holdAppUnavailable(appId));

    // First: the agent may be in the middle of a command that takes half an hour.
    const endedChats = new Set<number>();
    const endTurns = async () => {
      const chatIds = listChatIds(appId).filter((chatId) => !endedChats.has(chatId));
      for (const chatId of chatIds) {
        endedChats.add(chatId);
        releases.push(turns.holdChatUnavailable(chatId));
      }
      await Promise.all(
        chatIds.map((id) => turns.waitForChatActorIdle(id, { cancelActive: true })),
      );
    };
    await endTurns();
    // One after the other: a failure must find nobody still at work.
    for (const closedWork of closed) await closedWork.settle?.();
    await handle.drain();
    // An operation that had begun before may have added a chat.
    await handle.runExclusive(endTurns);
    const chatIds = [...endedChats];
    const folder = await folderToRemove(findApp(appId), deletion.options);
    const remove = async () => {
      const app = await handle.runExclusive(() => deleteRow(deletion, chatIds, closed));
      isDeleted = true;
      await disposeAll(deletion, chatIds, closed);
      if (folder) await deleteFiles(appId, folder);
      return app;
    };
    return await (folder ? withLeftoverNote(folder, remove) : remove());
  } finally {
    await runEveryStep(releases.toReversed(), `App ${appId} was not reopened everywhere`).catch(
      (error: unknown) => log.warn(error),
    );
  }
}

async function deleteRow(
  { services, appId, runs, options }: Deletion,
  chatIds: number[],
  closed: ClosedWork[],
): Promise<AppRecord | null> {
  const { servers, cloud } = services;
  if (!options.allowMissing) loadApp(appId);
  if (servers.runningAppIds().includes(appId)) {
    log.info(`Stopping app ${appId} before deletion.`);
    await servers
      .stop(appId)
      .catch((error: unknown) => log.error(`Error stopping app ${appId} before deletion:`, error));
  }
  await runs.seal();
  const app = findApp(appId);
  try {
    if (app && !(await cloud.deleteTestUser(app))) {
      throw new Error(
        "Failed to delete the app's temporary Supabase test user. Please retry app deletion.",
      );
    }
    db.transaction(() => {
      for (const work of closed) work.deleteRows?.();
      db.delete(drafts)
        .where(like(drafts.field, appFieldName("%", appId)))
        .run();
      db.delete(apps).where(eq(apps.id, appId)).run();
    });
  } catch (error) {
    log.error(`Error deleting app ${appId} from database:`, error);
    throw externalError(`Failed to delete app from database: ${errorMessage(error)}`, error);
  }
  runs.commit();
  if (options.publishDisposal ?? true) {
    for (const id of chatIds) entityDisposalPublisher.publish({ kind: "chat", id });
    entityDisposalPublisher.publish({ kind: "app", id: appId });
  }
  return app ?? null;
}

/** Lets go of all that is kept in memory. The app is gone, so that a failure changes nothing. */
async function disposeAll(
  { services, appId }: Deletion,
  chatIds: number[],
  closed: ClosedWork[],
): Promise<void> {
  const { servers, turns } = services;
  const steps = [
    ...closed.map((work) => () => work.dispose?.()),
    ...chatIds.map((id) => () => turns.settleUserInput(id)),
    ...chatIds.map((id) => () => turns.settleChatActorsForDeletion(id)),
    () => servers.forget(appId),
  ];
  const disposals = await Promise.allSettled(steps.map(async (step) => step()));
  for (const disposal of disposals) {
    if (disposal.status === "rejected")
      log.warn(`Post-deletion actor cleanup failed for app ${appId}`, disposal.reason);
  }
}

async function folderToRemove(
  app: AppRecord | undefined,
  { keepProjectFiles }: DeletionOptions,
): Promise<string | null> {
  if (!app) return null;
  const folder = resolveAppDirectory(app);
  if (keepProjectFiles) {
    log.info(`App ${app.id}: Preserving project files at "${folder}" as requested by user.`);
    return null;
  }
  // Missions without a project are in the folder of chats without one.
  if (app.isDefaultChatProject || (app.type === "chat" && (await isInChosenFolder(app)))) {
    log.info(`App ${app.id}: "${folder}" stays: it was not made for this project alone.`);
    return null;
  }
  return folder;
}

async function deleteFiles(appId: number, folder: string): Promise<void> {
  try {
    await removeProjectFolder(folder, appId);
  } catch (error) {
    log.warn(
      `App ${appId} was deleted, but its files require manual cleanup. Please delete app files from ${folder} manually.`,
      error,
    );
    // With the reason: the user would remove a folder himself that another project needs.
    queueErrorToast({
      message: `The app was deleted, but files of it are still in ${folder}. ${errorMessage(error)}`,
    });
  }
}
