// Runs an app in a cloud sandbox: the proxy forwards to it, and its log is the app's output.
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRunOutputSink } from "../app-run/output-sink.ts";
import { findBuildsToRun } from "../pnpm/build-policy.ts";
import { defaultPnpmDevCommand, pnpmInstallAndBuildCommand } from "../pnpm/commands.ts";
import { listenOption } from "../servers/dev-command.ts";
import { ensurePreviewProxy } from "../servers/preview-proxy.ts";
import {
  type AppStart,
  type CloudRun,
  isCurrentRun,
  runningApps,
} from "../servers/running-apps.ts";
import {
  createCloudSandbox,
  destroyCloudSandbox,
  openCloudSandboxLogStream,
  restartCloudSandbox,
} from "./client.ts";
import { describeCloudSandboxError, isSandboxGone } from "./errors.ts";
import { fillCloudSandbox, finishCloudSandboxSync, forgetSandboxSession } from "./sync.ts";

const log = createLogger("app_runtime_service");

/**
 * Registers the run only once its sandbox holds the files, so a failed creation or upload leaves
 * no entry in runningApps. The failure is rethrown in the user's words, with the original as its
 * cause.
 */
export async function startCloudApp(start: AppStart): Promise<void> {
  const { run, previewUrl, previewAuthToken } = await createFilledSandbox(start).catch(
    (error: unknown) => {
      throw new Error(describeCloudSandboxError(error), { cause: error });
    },
  );
  runningApps.set(run.appId, run);
  await ensurePreviewProxy(run, previewUrl, previewAuthToken);
  // Not awaited, since it lasts as long as the log does. It reports its own failures to the run's
  // output.
  void streamCloudSandboxLogs(run);
}

/** Returns false when the sandbox has expired, so that the app needs a new one. */
export async function restartCloudAppInPlace(
  run: CloudRun,
  output: AppRunOutputSink,
): Promise<boolean> {
  await finishCloudSandboxSync(run.appId);
  // Aborted before the restart, so that the old stream's end is not shown as an error:
  // streamCloudSandboxLogs keeps quiet once its signal is aborted.
  run.logStream?.abort();
  const preview = await restartCloudSandbox(run.sandboxId).catch((error: unknown) => {
    if (isSandboxGone(error)) return null;
    // The sandbox runs on as it was.
    void streamCloudSandboxLogs(run);
    throw error;
  });
  // The run keeps its old output here, and its log stream stays aborted.
  if (!preview) return false;
  // Set before the new stream opens, which sends to whatever run.output holds when a message
  // comes.
  run.output = output;
  run.lastViewedAt = Date.now();
  await ensurePreviewProxy(run, preview.previewUrl, preview.previewAuthToken);
  void streamCloudSandboxLogs(run);
  return true;
}

async function createFilledSandbox({ appId, appPath, output, ...custom }: AppStart) {
  // A custom command of blanks only trims to "" and so gives way to the default as well.
  const installCommand =
    custom.installCommand?.trim() || pnpmInstallAndBuildCommand(await findBuildsToRun(appPath));
  const startCommand =
    custom.startCommand?.trim() || defaultPnpmDevCommand + (await listenOption(appPath, "0.0.0.0"));
  const created = await createCloudSandbox({ appId, appPath, installCommand, startCommand });
  const { sandboxId } = created;
  const run: CloudRun = {
    mode: "cloud",
    appId,
    appPath,
    sandboxId,
    output,
    lastViewedAt: Date.now(),
    // In the sandbox, from its own copy of the files.
    isInstalled: true,
    syncErrorMessage: null,
  };
  const onSyncStatus = (failure: string | null) => reportSyncStatus(run, failure);
  try {
    // The upload may name a newer address or token.
    const filled = await fillCloudSandbox({ appId, appPath, sandboxId, onSyncStatus });
    return { run, ...created, ...filled };
  } catch (error) {
    // fillCloudSandbox opens the session before it uploads, so a failed upload leaves one behind.
    // It goes first, or a later file change would be sent to the destroyed sandbox. A failed
    // cleanup is only logged, so the caller still gets the first error.
    forgetSandboxSession(appId);
    await destroyCloudSandbox(sandboxId).catch((failure: unknown) =>
      log.warn(
        `Failed to clean up cloud sandbox ${sandboxId} after startup error for app ${appId}:`,
        failure,
      ),
    );
    throw error;
  }
}

async function streamCloudSandboxLogs(run: CloudRun): Promise<void> {
  run.logStream = new AbortController();
  // Held apart from run.logStream, which a restart replaces: this loop must go on watching its own
  // signal.
  const { signal } = run.logStream;
  try {
    for await (const message of openCloudSandboxLogStream(run.sandboxId, signal)) {
      if (signal.aborted || !isCurrentRun(run)) return;
      run.output.send({ type: "stdout", message });
    }
  } catch (error) {
    if (!signal.aborted) run.output.send({ type: "stderr", message: errorMessage(error) });
  }
}

/** Tells the windows of each new failure once, and of the first success after one. */
function reportSyncStatus(run: CloudRun, failure: string | null): void {
  // The message starts as null, so successes are silent until something fails. The results "x",
  // "x", null, null send one error and one recovery.
  if (!isCurrentRun(run) || run.isStopping || failure === run.syncErrorMessage) return;
  run.syncErrorMessage = failure;
  const recovered = "Cloud sandbox sync recovered. Local changes are uploading again.";
  run.output.send(
    failure === null
      ? { type: "sync-recovered", message: recovered }
      : { type: "sync-error", message: failure },
  );
}
