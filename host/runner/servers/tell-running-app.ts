import { basename } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { packageFiles } from "#host/apps/changed-files.ts";
import { hasContent } from "#host/apps/changes/entries.ts";
import { readRecord } from "#host/apps/changes/record.ts";
import type { TellRunningApp } from "#host/apps/services.ts";
import { createLogger } from "#host/base/logging.ts";
import { installMissingPackages } from "../app-run/missing-packages.ts";
import { restartIfStale } from "../app-run/stale-server.ts";
import { finishCloudSandboxSync, scheduleCloudSandboxSync } from "../cloud/sync.ts";
import { findPageChange } from "./page-updates.ts";
import { runningApps, tellsChanges, untilInstalled } from "./running-apps.ts";

const log = createLogger("app_run");

export const tellRunningApp: TellRunningApp = (change) => {
  scheduleCloudSandboxSync(change);
  void showChanges(change.appId, change.changedPaths);
};

/** For a turn, once it is over or its answer has been applied. */
export async function showChangesOfTurn(appId: number, requestId: string | null): Promise<void> {
  const changes = requestId === null ? null : await readRecord(requestId).catch(() => null);
  const files = changes?.filter(({ before, after }) => hasContent(before) || hasContent(after));
  await showChanges(
    appId,
    files?.map(({ path }) => path),
  );
}

/**
 * All that a running app needs once its files have changed, whoever has changed them: missing packages,
 * a server that runs their code, and pages that show them. Without `paths`, any file may have changed.
 */
export async function showChanges(appId: number, paths?: readonly string[]): Promise<void> {
  try {
    await finishCloudSandboxSync(appId);
    const run = runningApps.get(appId);
    const mayLackPackages = !paths || paths.some((path) => packageFiles.includes(basename(path)));
    if (run && (!run.isInstalled || run.isStopping)) {
      // The installation may have begun with the former files, and variables. Nobody waits for its end.
      void untilInstalled(run).then(async () => {
        if (!mayLackPackages || !(await installMissingPackages(appId))) restartIfStale(appId);
      });
      return;
    }
    if (mayLackPackages && (await installMissingPackages(appId))) return;
    const change = tellsChanges(appId) ? "none" : findPageChange(paths);
    if (change !== "none") run?.output.announceChangedFiles({ reachPages: change === "modules" });
    restartIfStale(appId);
  } catch (error) {
    log.warn(`App ${appId} may not show its changed files:`, errorMessage(error));
  }
}
