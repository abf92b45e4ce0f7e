// Recordings and test runs point an app at a throwaway database, against which the user must not work.
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp, isOnTestBranch } from "#host/apps/app-records.ts";
import { stopRecordingSessionForApp } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import type { RunnerServices } from "../services.ts";

const log = createLogger("app_handlers");

let reconcile: RunnerServices["reconcileNeonTestBranch"] | undefined;

export function connectTestEnvironment(services: RunnerServices): void {
  reconcile = (app) => services.reconcileNeonTestBranch(app);
}

/**
 * A recording holds the app's runtime for up to half an hour, so a restart or stop ends it first.
 * They need not wait for this: they queue for the runtime behind its teardown.
 */
export function endRecording(appId: number): void {
  void stopRecordingSessionForApp(appId, "app-stopped", { skipRestart: true });
}

/** Throws when `.env.local` still names the branch. Call it before claiming the app's runtime. */
export async function ensureTestBranchRestored(app: AppRecord): Promise<void> {
  const isRestored = await reconcile?.(app).catch((error: unknown) => {
    const reason = errorMessage(error);
    log.error(`App ${app.id}: retrying the .env.local restore before relaunch failed: ${reason}`);
  });
  if (isRestored || !isOnTestBranch(findApp(app.id) ?? app)) return;
  throw new VelkrinStudioError(
    "Morvint Studio couldn't restore this app's real database settings after recording, so starting it now would run against the temporary test branch. Check your Neon connection, then try again so Morvint Studio can finish recovery.",
    ErrorKind.Precondition,
  );
}
