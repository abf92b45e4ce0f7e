import { randomUUID } from "node:crypto";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp, loadApp } from "#host/apps/app-records.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import { isRecordingActive } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppOutput, AppRunOutputSink } from "../app-run/output-sink.ts";
import type { RestartOptions } from "../app-run/state.ts";
import { restartCloudAppInPlace } from "../cloud/run.ts";
import { removeNodeModules } from "../dependencies/npm-install.ts";
import { removeDockerVolumes } from "./docker.ts";
import { freeAppPort } from "./free-port.ts";
import { getAppPort } from "./ports.ts";
import { announcePreviewProxy } from "./preview-proxy.ts";
import {
  type AppStart,
  readRuntimeMode,
  type ReadyWait,
  runningApps,
  waitForAppPreviewReady,
} from "./running-apps.ts";
import { appStartOf, startAppProcess } from "./start.ts";
import { endInstall, stopRunningApp } from "./stop.ts";
import { ensureTestBranchRestored } from "./test-environment.ts";

const log = createLogger("app_runtime_service");

interface StartRequest {
  appId: number;
  output: AppRunOutputSink;
}

export interface ExternalLifecycleRequest extends StartRequest {
  operation: "restart" | "rebuild";
  /** Counts only before the operation has begun. */
  abortSignal?: AbortSignal | undefined;
}

const startClaims = [readResourceClaim("app-path"), "runtime" as const];

/** A server whose page may still be awaited. */
interface Launched {
  ready: Promise<void>;
}

/** Starts, restarts and stops the servers of apps, one operation of an app at a time. */
export class AppRuntimeService {
  /** The starts and restarts that run or wait for their turn. */
  readonly #starts = new Set<{ appId: number; controller: AbortController }>();
  /** The external operations whose end is still to be announced. */
  readonly #claims = new Set<{ appId: number }>();

  /** Resolves when the preview is ready. A server that runs already is taken over as it is. */
  async start({ appId, output }: StartRequest): Promise<void> {
    // A recording holds the lock to its end, and another window may open the app meanwhile.
    if (isRecordingActive(appId) && takeOverServer(appId, output)) return;
    await this.#runStart(appId, "start", async (signal) => {
      if (takeOverServer(appId, output)) return null;
      const app = loadApp(appId);
      log.debug(`Starting app ${appId} in path ${app.path}`);
      try {
        await freeAppPort(getAppPort(appId));
        return await launch(appStartOf(app, output), { signal });
      } catch (error) {
        signal.throwIfAborted();
        log.error(`Error running app ${appId}:`, error);
        throw externalFailure(`Failed to run app ${appId}`, error);
      }
    });
  }

  restart(request: StartRequest & Partial<RestartOptions>): Promise<void> {
    const { appId, output } = request;
    log.info(`Restarting app ${appId}`);
    return this.#runStart(appId, "restart", async (signal) => {
      const start = appStartOf(loadApp(appId), output);
      const running = runningApps.get(appId);
      const keepsSandbox =
        running?.mode === "cloud" && readRuntimeMode() === "cloud" && !request.recreateSandbox;
      const isRestarted = keepsSandbox && (await restartCloudAppInPlace(running, output));
      if (!isRestarted) {
        await stopRunningApp(appId);
        await freeAppPort(getAppPort(appId));
        return launch(start, { signal }, async () => {
          if (!request.removeNodeModules) return;
          await removeNodeModules(start.appPath);
          if (readRuntimeMode() === "docker") await removeDockerVolumes(appId);
        });
      }
      await waitForAppPreviewReady(appId, { signal });
      return null;
    });
  }

  stop(appId: number): Promise<void> {
    log.info(`Attempting to stop app ${appId}. Current running apps: ${runningApps.size}`);
    this.cancelStarts(appId);
    const request = { appId, operation: "app-runtime:stop", resources: ["runtime" as const] };
    return appOperationCoordinator.run(request, () =>
      stopRunningApp(appId).catch((error: unknown) => {
        log.error(`Error stopping app ${appId}:`, error);
        throw externalFailure(`Failed to stop app ${appId}`, error);
      }),
    );
  }

  /**
   * A start holds the app's lock until its server is ready, or for a while where that has no page. Whoever
   * wants the server gone anyway need not wait for that.
   */
  cancelStarts(appId: number | "all"): void {
    const reason = new VelkrinStudioError("The app's start was cancelled", ErrorKind.UserCancelled);
    for (const start of this.#starts)
      if (appId === "all" || start.appId === appId) start.controller.abort(reason);
  }

  waitForReady(appId: number): Promise<void> {
    return waitForAppPreviewReady(appId);
  }

  isRunning(appId: number): boolean {
    return runningApps.has(appId);
  }

  /** Whether a start or restart is under way: the preview is not ready yet. */
  isStarting(appId: number): boolean {
    return [...this.#starts].some((start) => start.appId === appId);
  }

  /** A restart that no window has asked for. Its output tells the machine how it goes. */
  async executeExternalLifecycle(request: ExternalLifecycleRequest): Promise<void> {
    const { appId, operation, output } = request;
    if (request.abortSignal?.aborted) {
      const message = "The app lifecycle operation was cancelled before it started";
      throw new VelkrinStudioError(message, ErrorKind.UserCancelled);
    }
    const claim = { appId, lifecycleRequestId: randomUUID() };
    const announce = (event: AppOutput) => {
      if (!this.#claims.has(claim)) return;
      const { lifecycleRequestId } = claim;
      output.send({ ...event, lifecycleRequestId, lifecycleOperation: operation });
    };
    const isRebuild = operation === "rebuild";
    this.#claims.add(claim);
    try {
      const message = isRebuild ? "Rebuilding app" : "Restarting app";
      announce({ type: "agent-lifecycle-started", message, timestamp: Date.now() });
      this.cancelStarts(appId);
      await this.restart({ ...request, removeNodeModules: isRebuild, recreateSandbox: isRebuild });
      announce({ type: "agent-lifecycle-succeeded", message: `App ${operation} succeeded` });
    } catch (error) {
      announce({
        type: "agent-lifecycle-failed",
        message: errorMessage(error),
        lifecycleRuntimeMayBeLive: this.isRunning(appId),
      });
      throw error;
    } finally {
      this.#claims.delete(claim);
    }
  }

  /** The app is gone, or all are about to go: their external operations announce no end. */
  cleanup(appId: number | "all"): void {
    for (const claim of this.#claims)
      if (appId === "all" || claim.appId === appId) this.#claims.delete(claim);
  }

  async #runStart(
    appId: number,
    operation: "start" | "restart",
    work: (signal: AbortSignal) => Promise<Launched | null>,
  ): Promise<void> {
    const start = { appId, controller: new AbortController() };
    const { signal } = start.controller;
    const request = { appId, operation: `app-runtime:${operation}`, resources: startClaims };
    this.#starts.add(start);
    try {
      const app = findApp(appId);
      if (app?.neonTestBranchId) await ensureTestBranchRestored(app);
      const launched = await appOperationCoordinator.run(request, async () => {
        signal.throwIfAborted();
        try {
          return await work(signal);
        } finally {
          if (signal.aborted) await stopRunningApp(appId);
        }
      });
      await launched?.ready;
    } finally {
      this.#starts.delete(start);
    }
  }
}

/** What ends the installation under way, by app. */
const interruptions = new Map<number, () => void>();

/**
 * For whoever is about to give the app the files of another version: nobody needs the packages of the
 * present one any more. The start that installs them goes on with those of the other.
 */
export const interruptInstall = (appId: number) => interruptions.get(appId)?.();

/**
 * Nobody commits, or changes the branch or the database, while packages are installed. A server that
 * never gets ready blocks nobody.
 */
async function launch(
  start: AppStart,
  wait: ReadyWait & { signal: AbortSignal },
  beforeInstall?: () => Promise<void>,
): Promise<Launched> {
  const { appId } = start;
  const { promise: interruption, resolve: interrupt } = Promise.withResolvers<"interrupted">();
  const resources: AppOperationRequest["resources"] = [
    readResourceClaim("repository"),
    readResourceClaim("runtime-config"),
    "packages",
  ];
  const started = await appOperationCoordinator.run(
    { appId, operation: "app-runtime:install", resources },
    async () => {
      interruptions.set(appId, () => interrupt("interrupted"));
      try {
        await beforeInstall?.();
        await startAppProcess(start, wait.signal);
        const { promise: installed, resolve: onInstalled } = Promise.withResolvers<void>();
        const { promise: late, resolve: onLate } = Promise.withResolvers<void>();
        const ready = waitForAppPreviewReady(appId, { ...wait, onInstalled, onLate });
        if (!(await Promise.race([installed, ready, interruption]))) return { ready, late };
        ready.catch(() => {});
        await endInstall(appId);
        return null;
      } finally {
        interruptions.delete(appId);
      }
    },
  );
  // By now the other version waits for its turn, ahead of this.
  if (started) {
    await Promise.race([started.ready, started.late]);
    return started;
  }
  const message = "Installing the packages of the version that the app has now...";
  start.output.send({ type: "stdout", message });
  return launch(start, wait);
}

/** False when no server runs. */
function takeOverServer(appId: number, output: AppRunOutputSink): boolean {
  const running = runningApps.get(appId);
  if (!running) return false;
  log.debug(`App ${appId} is already running.`);
  // The machine would ignore an exit that came under the former invocation.
  running.output = output;
  announcePreviewProxy(running);
  return true;
}

function externalFailure(what: string, cause: unknown): VelkrinStudioError {
  return new VelkrinStudioError(`${what}: ${errorMessage(cause)}`, ErrorKind.External, { cause });
}

export const appRuntimeService = new AppRuntimeService();
