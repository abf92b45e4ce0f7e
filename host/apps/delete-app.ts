/*
 * Runs a deletion in a fixed order: claim the app, end its recording, fence its servers, delete
 * under a lock, then remove its temporary database branch. Whatever happens after the claim, the
 * handle is released. The branch comes last because it is outside the database: a failure there is
 * logged and cannot bring the app back.
 */
import { errorMessage, preconditionError } from "#bridge/shared/errors.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { deleteQuietApp, type DeletionOptions } from "./app-deletion.ts";
import { cleanupOnlyBranchPrefix } from "./app-records.ts";
import {
  type AppDeletionHandle,
  AppDeletionInProgressError,
  appOperationCoordinator,
} from "./operation-coordinator.ts";
import { stopRecordingSessionForApp } from "./recording-holds.ts";
import type { AppServices } from "./services.ts";

const log = createLogger("app_handlers");

/**
 * Deletes an app or a chat project with its chats, after whatever works on it has ended. A failure
 * before the row is gone leaves everything as it was.
 */
export async function deleteApp(
  services: AppServices,
  appId: number,
  options: DeletionOptions = {},
): Promise<void> {
  // Stands before the `try`: a second deletion is refused here, and has no handle to release.
  const handle = beginDeletion(appId);
  let deleted: AppRecord | null;
  try {
    const recording = await stopRecordingSessionForApp(appId, "app-stopped", { skipRestart: true });
    if (!recording.envRestored)
      log.warn(`App ${appId}: isolation teardown couldn't restore .env.local before deletion`);
    // From here on the fence must end in one of two ways: `release` once the deletion has
    // succeeded, `abort` when it throws.
    const runs = services.servers.fence(appId);
    try {
      // The key names no app, so deletions of different apps wait for each other, too.
      deleted = await withKeyedLock("app-deletion", () =>
        deleteQuietApp({ services, appId, handle, runs, options }),
      );
      runs.release();
    } catch (error) {
      runs.abort();
      throw error;
    }
  } finally {
    handle.release();
  }
  if (deleted?.neonTestBranchId) await deleteTestBranch(services, deleted);
}

function beginDeletion(appId: number): AppDeletionHandle {
  try {
    return appOperationCoordinator.beginAppDeletion(appId);
  } catch (error) {
    if (!(error instanceof AppDeletionInProgressError)) throw error;
    throw preconditionError("This app is already being deleted.", error);
  }
}

/** The app is gone already: what fails here can only be told. */
async function deleteTestBranch({ cloud }: AppServices, app: AppRecord): Promise<void> {
  // The prefix is cut off for the message alone; the cloud gets the record as it was stored.
  const branch = app.neonTestBranchId?.replace(cleanupOnlyBranchPrefix, "");
  const refusal = app.neonProjectId
    ? "Neon rejected the delete"
    : "the app was no longer linked to a Neon project, so Morvint Studio could not address the branch";
  // Null means that the branch is gone. A false answer becomes `refusal`, and a rejection becomes
  // its own message through the second argument of `then`.
  const reason = await cloud
    .deleteTestBranch(app)
    .then((isGone) => (isGone ? null : refusal), errorMessage);
  if (reason) {
    log.error(
      `App ${app.id} was deleted but its temporary Neon branch ${branch} could not be removed; it must be deleted manually: ${reason}`,
    );
  }
}
