import { useAtomValue } from "jotai";
import { useState } from "react";
import { usePackageManagerWarningManager } from "./package-manager-warnings.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useAppRunRemoteManager } from "./provider.ts";
import type { AppRunOperation, RestartOptions } from "./requests.ts";
import { useAppRunState } from "./state-hooks.ts";

/** The controls of the given app, else of the selected one. Each resolves when its operation ends, or rejects. */
export function useRunApp(givenAppId?: number | null) {
  const manager = useAppRunRemoteManager();
  const warnings = usePackageManagerWarningManager();
  const selectedAppId = useAtomValue(selectedAppIdAtom);
  const shownAppId = givenAppId === undefined ? selectedAppId : givenAppId;
  const { phase } = useAppRunState(shownAppId);
  /** The app of each operation that has not ended: by now the user may look at another one. */
  const [pendingAppIds, setPendingAppIds] = useState<readonly number[]>([]);

  const perform = async (appId: number, operation: AppRunOperation) => {
    setPendingAppIds((ids) => [...ids, appId]);
    try {
      await manager.dispatch(appId, operation);
    } finally {
      setPendingAppIds((ids) => ids.toSpliced(ids.indexOf(appId), 1));
    }
  };

  return {
    loading:
      phase === "starting" ||
      phase === "stopping" ||
      (shownAppId !== null && pendingAppIds.includes(shownAppId)),

    /** Starts the app unless it runs already. */
    async runApp(appId: number): Promise<void> {
      warnings.clear(appId);
      await perform(appId, { type: "START", startedAt: Date.now() });
    },

    async stopApp(appId: number | null): Promise<void> {
      if (appId !== null) await perform(appId, { type: "STOP", startedAt: Date.now() });
    },

    /** Restarts the given app, else the one that is shown. */
    async restartApp({
      appId = shownAppId,
      removeNodeModules = false,
      recreateSandbox = false,
    }: Partial<RestartOptions & { appId: number | null }> = {}): Promise<void> {
      if (appId === null) return;
      const warning = warnings.getSnapshot(appId);
      const options = { removeNodeModules, recreateSandbox };
      await perform(appId, { type: "RESTART", startedAt: Date.now(), options });
      // A warning that the restart itself raised stays.
      if (warning && warnings.getSnapshot(appId) === warning) warnings.clear(appId);
    },

    refreshAppIframe(): void {
      if (shownAppId !== null) manager.requestManualReload(shownAppId);
    },
  };
}

/** Installs an app's packages again and restarts it. */
export function useRebuildApp(): (appId: number) => Promise<void> {
  const manager = useAppRunRemoteManager();
  return (appId) => manager.dispatch(appId, { type: "REBUILD", startedAt: Date.now() });
}

/** Only logs the failure: the preview shows it from the run's own state. */
export function catchAppRunFailure(
  action: "start" | "restart" | "rebuild" | "stop",
  operation: Promise<void>,
): void {
  operation.catch((error: unknown) => console.error(`[app-run] Failed to ${action} app:`, error));
}
