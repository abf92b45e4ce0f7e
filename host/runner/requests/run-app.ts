import { randomUUID } from "node:crypto";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { cleanupOnlyBranchPrefix, findApp } from "#host/apps/app-records.ts";
import { stopRecordingSessionForApp } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import { appRunController } from "../app-run/controller.ts";
import type { RunnerServices } from "../services.ts";

const log = createLogger("app_handlers");

const stopRecording = (appId: number) =>
  stopRecordingSessionForApp(appId, "app-stopped", { skipRestart: true });

const begun = (operationId: string = randomUUID()) => ({ operationId, startedAt: Date.now() });

/** Starts, restarts and stops an app for callers that don't watch its machine. */
export function registerRunHandlers(services: RunnerServices): void {
  registerContractHandler(appContracts.runApp, async (_event, { appId, invocationRef }) => {
    await leaveTestEnvironment(services, appId);
    await appRunController.dispatchStart(appId, begun(invocationRef?.operationId));
  });

  registerContractHandler(appContracts.restartApp, async (_event, input) => {
    const { appId, invocationRef, removeNodeModules = false, recreateSandbox = false } = input;
    await leaveTestEnvironment(services, appId);
    const restart = { ...begun(invocationRef?.operationId), removeNodeModules, recreateSandbox };
    await appRunController.dispatchRestart(appId, restart);
  });

  registerContractHandler(appContracts.stopApp, async (_event, { appId }) => {
    if (!(await stopRecording(appId)).envRestored)
      log.error(
        `App ${appId}: isolation teardown couldn't restore .env.local while stopping; the app is still pointed at the temporary test branch`,
      );
    const run = appRunController.getRunState(appId);
    if (run.type === "idle") return;
    const stop = { ...begun(), activeInvocationRef: run.invocationRef };
    await appRunController.dispatchStop(appId, stop);
  });
}

/** A recording points the app at a throwaway database, against which the user must not work. */
async function leaveTestEnvironment(services: RunnerServices, appId: number): Promise<void> {
  await stopRecording(appId);
  const app = findApp(appId);
  if (!app?.neonTestBranchId) return;
  const isRestored = await services.reconcileNeonTestBranch(app).catch((error: unknown) => {
    const reason = errorMessage(error);
    log.error(`App ${appId}: retrying the .env.local restore before relaunch failed: ${reason}`);
    return false;
  });
  if (isRestored || findApp(appId)?.neonTestBranchId?.startsWith(cleanupOnlyBranchPrefix)) return;
  throw new VelkrinStudioError(
    "Velkrin Studio couldn't restore this app's real database settings after recording, so starting it now would run against the temporary test branch. Check your Neon connection, then try again so Velkrin Studio can finish recovery.",
    ErrorKind.Precondition,
  );
}
