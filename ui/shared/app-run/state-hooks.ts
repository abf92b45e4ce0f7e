import { useCallback, useSyncExternalStore } from "react";
import {
  appRunActorKey,
  type AppRunSnapshot,
  type AppRunUrl,
  appRunWindowMachine,
} from "#bridge/shared/machines/app-run.ts";
import { useKeyedSnapshot } from "#ui/base/hooks/store-hooks.ts";
import type { ConsoleEntry } from "./console-entries.ts";
import { useAppRunRemoteManager } from "./provider.ts";

const idleRun = appRunWindowMachine.remote.unavailableSnapshot(appRunActorKey(1));

/** The id of no app. */
const noApp = 0;

/** The run of an app; an idle one where no app is selected. */
export function useAppRunState(appId: number | null): AppRunSnapshot {
  const manager = useAppRunRemoteManager();
  const subscribe = useCallback(
    (listener: () => void) => (appId === null ? () => {} : manager.subscribeKey(appId, listener)),
    [manager, appId],
  );
  return useSyncExternalStore(subscribe, () =>
    appId === null ? idleRun : manager.getSnapshot(appId),
  );
}

/** Null unless the app's server is up. */
export function useAppPreviewUrl(appId: number | null): AppRunUrl | null {
  const { phase, url } = useAppRunState(appId);
  return phase === "ready" || phase === "reloading" ? url : null;
}

/** Grows each time the preview must load again. */
export function usePreviewReloadEpoch(appId: number | null): number {
  return useAppRunState(appId).previewReloadEpoch;
}

export function usePreviewConsoleEntries(appId: number | null): readonly ConsoleEntry[] {
  return useKeyedSnapshot(useAppRunRemoteManager().previewConsole, appId ?? noApp);
}
