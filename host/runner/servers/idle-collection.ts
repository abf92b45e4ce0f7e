import { appOperationCoordinator } from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { runningApps } from "./running-apps.ts";
import { stopRunningApp } from "./stop.ts";

const log = createLogger("process_manager");

const intervalMs = 60_000;
const idleLimitMs = 10 * 60_000;

/** The app that each window shows in its preview, by the window's id. */
const selectedApps = new Map<number, number>();

/** A selected app is never collected; one that is left begins its idle time anew. */
export function setSelectedRuntimeApp(windowId: number, appId: number | null): void {
  for (const viewed of [selectedApps.get(windowId), appId]) {
    const run = typeof viewed === "number" ? runningApps.get(viewed) : undefined;
    if (run) run.lastViewedAt = Date.now();
  }
  if (appId === null) selectedApps.delete(windowId);
  else selectedApps.set(windowId, appId);
}

/** Whether a window has the app's page open. */
export function isInPreview(appId: number): boolean {
  return [...selectedApps.values()].includes(appId);
}

function isIdle(appId: number): boolean {
  const run = runningApps.get(appId);
  if (!run || isInPreview(appId)) return false;
  return Date.now() - run.lastViewedAt >= idleLimitMs;
}

/** Stops the apps that nobody has looked at for a while. */
export async function collectIdleApps(): Promise<void> {
  if (readSettings().previewIdleTimeoutPolicy === "never") return;
  for (const appId of [...runningApps.keys()].filter(isIdle)) {
    const operation = "garbage-collect-app-runtime";
    try {
      await appOperationCoordinator.run({ appId, operation, resources: ["runtime"] }, async () => {
        // The user may have come back while we waited for the lock.
        if (!isIdle(appId)) return;
        log.info(`Garbage collecting idle app ${appId}`);
        await stopRunningApp(appId);
      });
    } catch (error) {
      log.error(`Failed to garbage collect app ${appId}:`, error);
    }
  }
}

let timer: NodeJS.Timeout | undefined;

export function startAppGarbageCollection(): void {
  timer ??= setTimeout(() => {
    void collectIdleApps()
      .catch((error: unknown) => log.error("Error during app garbage collection:", error))
      .then(() => timer?.refresh());
  }, intervalMs);
}

export function stopAppGarbageCollection(): void {
  clearTimeout(timer);
  timer = undefined;
}
