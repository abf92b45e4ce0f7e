import { type AppRunSnapshot, noPageFailure } from "#bridge/shared/machines/app-run.ts";
import type { AppRunRemoteManager } from "../../app-run/manager.ts";
import { noteCodeChange } from "./code-changes.ts";
import type { PreviewIframeManager } from "./manager.ts";

/**
 * Shows the errors of runs in the preview, resets a frame once for each restart of its app, and tells
 * it of each update.
 */
export function followAppRuns(
  runs: Pick<AppRunRemoteManager, "subscribeRunStateChanged">,
  frames: PreviewIframeManager,
): () => void {
  const restartIds = new Map<number, string>();
  const last = new Map<number, AppRunSnapshot>();
  return runs.subscribeRunStateChanged((appId, run) => {
    const former = last.get(appId) ?? run;
    last.set(appId, run);
    const grows = (count: "fileChanges" | "hotUpdates" | "previewReloadEpoch") =>
      run[count] > former[count];
    const isUpdated = grows("hotUpdates") || grows("fileChanges");
    if (isUpdated) noteCodeChange(appId);
    if (grows("hotUpdates")) frames.send(appId, { type: "APP_UPDATED" });
    if (grows("fileChanges")) frames.send(appId, { type: "APP_CHANGED" });
    // A reload by the user has a phase of its own.
    if (grows("previewReloadEpoch") && former.phase === "ready" && run.phase === "ready")
      frames.send(appId, { type: "APP_RENEWED" });

    const failure = run.operationError?.message;
    // The app runs, and the screen in place of its page says what is missing.
    if (failure && !failure.includes(noPageFailure)) frames.errors.setAppError(appId, failure);
    // The page may have told already that the update does not compile.
    else if (!isUpdated) frames.errors.clearAppError(appId);

    const isRestart = run.phase === "starting" && run.operation !== "run";
    const restartId = isRestart ? run.invocationRef?.operationId : undefined;
    if (restartId === undefined) restartIds.delete(appId);
    else if (restartIds.get(appId) !== restartId) {
      restartIds.set(appId, restartId);
      frames.send(appId, { type: "RUNTIME_RESTARTED" });
    }
  });
}
