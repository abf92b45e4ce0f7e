import { useCallback, useMemo, useSyncExternalStore } from "react";
import {
  versionPreviewKey,
  versionPreviewWindowMachine,
} from "#bridge/shared/machines/version-preview.ts";
import { useRemoteActor } from "#ui/machines/use-remote-actor.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import type { VersionPaneEvent } from "./events.ts";
import { useVersionPreviewManager } from "./provider.ts";
import {
  closedVersionPreview,
  mergeVersionPaneState,
  noCapabilities,
  versionPreviewCapabilities,
} from "./state.ts";

const noApp = 0;

/** The version preview of an app as this window sees it. Without an app nothing is sent. */
export function useVersionPreview(appId: number | null) {
  const client = useVersionPreviewManager();
  const key = appId ?? noApp;
  const actor = useRemoteActor(versionPreviewWindowMachine, versionPreviewKey(key));
  const pane = useSyncExternalStore(
    useCallback((listener) => client.panes.subscribe(key, listener), [client, key]),
    () => client.panes.getSnapshot(key),
  );

  const hostState = actor.state.state;
  const isReady = actor.connection === "ready";
  const projection = useMemo(() => {
    const state = mergeVersionPaneState(key, hostState, pane);
    return { state, capabilities: isReady ? versionPreviewCapabilities(state) : noCapabilities };
  }, [key, hostState, pane, isReady]);

  const actions = useMemo(() => {
    const send = async (event: VersionPaneEvent, wait: boolean) => {
      if (appId !== null) await client.send(appId, event, { wait });
    };
    return {
      /** Returns at once; a failure shows a toast. */
      send: (event: VersionPaneEvent): void => void send(event, false).catch(showUnavailable),
      /** Resolves when the host has finished the operation, and rejects with its error. */
      sendAndWaitForMutation: (event: VersionPaneEvent) => send(event, true),
      /** The present state, for use after an await. */
      getState: () => (appId === null ? closedVersionPreview : client.getState(appId)),
    };
  }, [client, appId]);

  const isPaneVisible = client.panes.isPaneVisible(key);
  return { state: projection.state, projection, isPaneVisible, ...actions };
}

function showUnavailable(error: unknown): void {
  console.error("Version preview event failed:", error);
  showError(phrase("home:shared.versions.versionControlsTemporarilyUnavailable"));
}
