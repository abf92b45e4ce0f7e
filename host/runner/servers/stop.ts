import { stopRecordingSessionForApp } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import { killProcessTree } from "#host/base/processes.ts";
import { destroyCloudSandbox } from "../cloud/client.ts";
import { forgetSandboxSession } from "../cloud/sync.ts";
import { stopContainer } from "./docker.ts";
import { closePreviewProxy } from "./preview-proxy.ts";
import { isCurrentRun, type LocalRun, type RunningApp, runningApps } from "./running-apps.ts";

const log = createLogger("process_manager");

const stopWaitMs = 5_000;

const exitMessage = "App process exited with code ";

/** Whether this line of an app's log tells of the end of its server. */
export const isExitMessage = (message: string): boolean => message.startsWith(exitMessage);

/**
 * Stops an app's server, if it runs, without taking a lock. Fails only when a sandbox can't be
 * destroyed; the app then counts as still running.
 */
export async function stopRunningApp(
  appId: number,
  { recordingOwnedRestart = false } = {},
): Promise<void> {
  const run = runningApps.get(appId);
  if (!run) return;
  Object.assign(run, { isStopping: true, recordingOwnedRestart });
  try {
    if (run.mode === "cloud") await destroyCloudSandbox(run.sandboxId);
    if (run.mode === "docker") await stopContainer(appId);
    if (run.mode !== "cloud") await stopProcessAndWait(run);
    await endRun(run, { exitCode: null, signal: null });
  } finally {
    Object.assign(run, { isStopping: false, recordingOwnedRestart: false });
  }
}

/** Ends an installation whose start goes on: nobody is told of an exit. */
export async function endInstall(appId: number): Promise<void> {
  const run = runningApps.get(appId);
  runningApps.delete(appId);
  if (run?.mode === "docker") await stopContainer(appId);
  if (run && run.mode !== "cloud") await stopProcessAndWait(run);
}

async function stopProcessAndWait({ process: child, closed }: LocalRun): Promise<void> {
  const limit = Promise.withResolvers<"timeout">();
  const timer = setTimeout(() => {
    // Also after the close: a descendant that holds none of our pipes may still be there.
    void killProcessTree(child, "SIGKILL").then(() => limit.resolve("timeout"));
  }, stopWaitMs);
  await killProcessTree(child, "SIGTERM");
  if ((await Promise.race([closed, limit.promise])) === "timeout")
    log.warn(`Timeout waiting for process (PID: ${child.pid}) to close. It was killed by force.`);
  timer.unref();
}

/**
 * Reports the end of a run and frees all that it holds. The machine ignores the report when it has
 * asked for the stop itself. A second call only waits for the first.
 */
export async function endRun(
  run: RunningApp,
  exit: { exitCode: number | null; signal: string | null },
): Promise<void> {
  const { appId, output } = run;
  if (isCurrentRun(run)) {
    runningApps.delete(appId);
    log.info(`Removed app ${appId} from running map. Current size: ${runningApps.size}`);
    const message = `${exitMessage}${exit.exitCode}`;
    output.send({ type: "app-exit", message, timestamp: Date.now(), ...exit });
    if (run.mode === "cloud") run.logStream?.abort();
    forgetSandboxSession(appId);
    if (!run.recordingOwnedRestart)
      void stopRecordingSessionForApp(appId, "app-stopped", { skipRestart: true });
  }
  await closePreviewProxy(run);
}
