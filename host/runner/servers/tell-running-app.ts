import type { TellRunningApp } from "#host/apps/services.ts";
import { restartIfStale } from "../app-run/stale-server.ts";
import { scheduleCloudSandboxSync } from "../cloud/sync.ts";
import { findSoleChanges } from "./page-updates.ts";
import { announcePreviewProxy } from "./preview-proxy.ts";
import { runningApps, tellsChanges } from "./running-apps.ts";

export const tellRunningApp: TellRunningApp = (change) => {
  scheduleCloudSandboxSync(change);
  const run = runningApps.get(change.appId);
  if (run && run.mode !== "cloud" && !tellsChanges(change.appId)) run.output.announceChangedFiles();
  restartIfStale(change.appId);
};

/**
 * After an answer was applied that had ended before, as when the user approves it: windows follow only
 * what a turn has changed until its end.
 */
export async function showAppliedAnswer(appId: number, requestId: string | null): Promise<void> {
  const only = requestId === null ? undefined : await findSoleChanges(appId, requestId);
  const run = runningApps.get(appId);
  if (run && only === undefined) announcePreviewProxy(run);
  else if (run && only === "modules") run.output.announceChangedFiles();
  restartIfStale(appId);
}
