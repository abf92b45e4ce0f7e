import { useMemo } from "react";
import {
  appRunActorKey,
  type AppRunSnapshot,
  type AppRunUrl,
  appRunWindowMachine,
} from "#bridge/shared/machines/app-run.ts";
import {
  useKeyedSnapshot,
  useStoreSelector,
  useStoreSnapshot,
} from "#ui/base/hooks/store-hooks.ts";
import type { ConsoleEntry } from "./console-entries.ts";
import { useAppRunRemoteManager } from "./provider.ts";

const idleRun = appRunWindowMachine.remote.unavailableSnapshot(appRunActorKey(1));

/** The id of no app. */
const noApp = 0;

function useAppRunStore(appId: number | null) {
  const manager = useAppRunRemoteManager();
  return useMemo(
    () => ({
      subscribe: (listener: () => void) =>
        appId === null ? () => {} : manager.subscribeKey(appId, listener),
      getSnapshot: () => (appId === null ? idleRun : manager.getSnapshot(appId)),
    }),
    [manager, appId],
  );
}

/** The run of an app; an idle one where no app is selected. */
export function useAppRunState(appId: number | null): AppRunSnapshot {
  return useStoreSnapshot(useAppRunStore(appId));
}

/** Null unless the app's server is up. It stays the same object while the app's pages are updated. */
export function useAppPreviewUrl(appId: number | null): AppRunUrl | null {
  return useStoreSelector(useAppRunStore(appId), previewUrlOf, isSameUrl);
}

const previewUrlOf = ({ phase, url }: AppRunSnapshot): AppRunUrl | null =>
  phase === "ready" || phase === "reloading" ? url : null;

const isSameUrl = (one: AppRunUrl | null, other: AppRunUrl | null): boolean =>
  one?.appUrl === other?.appUrl &&
  one?.originalUrl === other?.originalUrl &&
  one?.mode === other?.mode &&
  one?.isMoved === other?.isMoved;

/** Grows each time the preview must load again. */
export function usePreviewReloadEpoch(appId: number | null): number {
  return useAppRunState(appId).previewReloadEpoch;
}

export function usePreviewConsoleEntries(appId: number | null): readonly ConsoleEntry[] {
  return useKeyedSnapshot(useAppRunRemoteManager().previewConsole, appId ?? noApp);
}
