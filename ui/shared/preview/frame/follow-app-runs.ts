import type { AppRunRemoteManager } from "../../app-run/manager.ts";
import type { PreviewIframeManager } from "./manager.ts";

/** Shows the errors of runs in the preview, and resets a frame once for each restart of its app. */
export function followAppRuns(
  runs: Pick<AppRunRemoteManager, "subscribeRunStateChanged">,
  frames: PreviewIframeManager,
): () => void {
  const restartIds = new Map<number, string>();
  return runs.subscribeRunStateChanged((appId, run) => {
    if (run.operationError) frames.errors.setAppError(appId, run.operationError.message);
    else frames.errors.clearAppError(appId);

    const isRestart = run.phase === "starting" && run.operation !== "run";
    const restartId = isRestart ? run.invocationRef?.operationId : undefined;
    if (restartId === undefined) restartIds.delete(appId);
    else if (restartIds.get(appId) !== restartId) {
      restartIds.set(appId, restartId);
      frames.send(appId, { type: "RUNTIME_RESTARTED" });
    }
  });
}
