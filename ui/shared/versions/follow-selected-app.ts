/*
 * Keeps one `PreviewWatch` running for the selected app and replaces it when the selection
 * changes, releasing the window's interest in the app before.
 */
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import { attempt, type VersionPreviewClient } from "./client.ts";
import { newVersionPreviewOperationId } from "./events.ts";
import { PreviewWatch } from "./preview-watch.ts";

/** Watches the preview of the selected app, and leaves that of the app before it. */
export function followSelectedApp(
  client: VersionPreviewClient,
  store: WindowStateStore,
): () => void {
  let watch: PreviewWatch | null = null;
  const follow = () => {
    const appId = store.get(selectedAppIdAtom);
    // The old watch stops first, so that it no longer reacts to the changes that leaving its app
    // causes. The leave is not awaited, and the new watch starts at once.
    watch?.stop();
    if (watch) void leaveApp(client, watch.appId, appId);
    watch = appId === null ? null : new PreviewWatch(client, appId);
  };
  const unsubscribe = store.sub(selectedAppIdAtom, follow);
  // The subscription reports later changes only; this call covers the app selected already.
  follow();
  return () => {
    unsubscribe();
    watch?.stop();
  };
}

async function leaveApp(client: VersionPreviewClient, appId: number, nextAppId: number | null) {
  const operationId = newVersionPreviewOperationId();
  try {
    await attempt(() =>
      client.interest.release(appId, operationId, { type: "switch-app", nextAppId }),
    );
    // Sent only after the release has succeeded; if it fails, the pane gets no event and the user
    // sees an error.
    client.panes.send(appId, { type: "APP_CHANGED", nextAppId });
  } catch {
    showError(phrase("home:shared.versions.versionPreviewCouldNot"));
  }
}
