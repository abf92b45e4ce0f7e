/*
 * Owns the window's `PreviewIframeManager` and offers it to components. While the provider is
 * mounted, the manager is fed from outside by app runs, by the news that former code has returned,
 * and by deletions of apps. Components read an app's state and send events through the hooks,
 * which lead to that same manager.
 */
import { useStore } from "jotai";
import { useCallback, useEffect, useMemo } from "react";
import { versionPreviewEvents } from "#bridge/contracts/version.ts";
import { createEventClient } from "#bridge/window/clients.ts";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { useKeyedSnapshot, useKeyedStoreSelector } from "#ui/base/hooks/store-hooks.ts";
import { useAppRunRemoteManager } from "../../app-run/provider.ts";
import { followAppRuns } from "./follow-app-runs.ts";
import { PreviewIframeManager } from "./manager.ts";
import type { PreviewIframeEvent, PreviewIframeState } from "./state.ts";

const events = createEventClient(versionPreviewEvents);

const previewIframe = createManagerProvider<PreviewIframeManager>({
  name: "PreviewIframe",
  useOwnedManager: () => {
    const store = useStore();
    return useMemo(() => new PreviewIframeManager(store), [store]);
  },
  useOnMount: (manager) => {
    const runs = useAppRunRemoteManager();
    // `followAppRuns` returns its unsubscribe function, which becomes the cleanup of the effect.
    useEffect(() => followAppRuns(runs, manager), [runs, manager]);
    useEffect(
      () =>
        events.onCodeReturned(({ appId, codeReturn }) => manager.tellCodeReturn(appId, codeReturn)),
      [manager],
    );
    // Can be passed without its object, because `disposeKey` is an arrow function held in a field.
    useEntityDeletedHandler("app", manager.disposeKey);
  },
});

export const PreviewIframeProvider = previewIframe.Provider;
export const usePreviewIframeManager = previewIframe.useManager;

/** The id of no app. */
const noApp = 0;

export function usePreviewIframe(appId: number | null) {
  // Hooks must run at every render, so null becomes an id without a controller, for which the
  // manager returns the initial state.
  const state = useKeyedSnapshot(usePreviewIframeManager(), appId ?? noApp);
  return { state, send: usePreviewIframeSend(appId) };
}

/** Renders again only when the selected value changes; the whole state does with every tab switch. */
export function usePreviewIframeSelector<Value>(
  appId: number,
  select: (state: PreviewIframeState) => Value,
): Value {
  return useKeyedStoreSelector(usePreviewIframeManager(), appId, select);
}

/** The returned function does nothing while `appId` is null. */
export function usePreviewIframeSend(appId: number | null): (event: PreviewIframeEvent) => void {
  const manager = usePreviewIframeManager();
  return useCallback(
    (event) => {
      // `noApp` would be wrong here: sending creates a controller for its id, and the state of "no
      // app" would then no longer be the initial one.
      if (appId !== null) manager.send(appId, event);
    },
    [manager, appId],
  );
}
