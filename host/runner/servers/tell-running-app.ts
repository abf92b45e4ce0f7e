import type { TellRunningApp } from "#host/apps/services.ts";
import { restartIfStale } from "../app-run/stale-server.ts";
import { scheduleCloudSandboxSync } from "../cloud/sync.ts";
import { runningApps, tellsChanges } from "./running-apps.ts";

export const tellRunningApp: TellRunningApp = (change) => {
  scheduleCloudSandboxSync(change);
  const run = runningApps.get(change.appId);
  if (run && run.mode !== "cloud" && !tellsChanges(change.appId)) run.output.announceChangedFiles();
  restartIfStale(change.appId);
};
