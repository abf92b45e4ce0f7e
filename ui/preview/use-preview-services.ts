import { useStore } from "jotai";
import { useCallback } from "react";
import type { ChatStreamRuntimeDeps } from "#ui/shared/chat-stream/finished-turn.ts";
import { useChatStreamRuntimeDeps } from "#ui/shared/chat-stream/state-hooks.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { usePreviewIframeManager } from "#ui/shared/preview/frame/provider.ts";
import { useScreenshotManager } from "#ui/shared/preview/screenshot/provider.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useAppOutputEvents } from "./app-output/use-app-output-events.ts";

/** What the preview does on every screen of the window. */
export function usePreviewServices(): void {
  const store = useStore();
  const { requestManualReload } = useAppRunRemoteManager();
  const frames = usePreviewIframeManager();
  const { requestCapture } = useScreenshotManager();
  const requestPreviewReload = useCallback<ChatStreamRuntimeDeps["requestPreviewReload"]>(
    (appId, { unlessUpdated }) => {
      if (unlessUpdated && frames.getSnapshot(appId).takesUpdates) return;
      frames.send(appId, { type: "APP_CHANGED" });
      requestManualReload(appId);
    },
    [frames, requestManualReload],
  );
  useAppOutputEvents();
  useChatStreamRuntimeDeps({ requestPreviewReload, requestCapture });
  // The key is taken in every mode, or the browser would reload the whole window.
  useKeyboardShortcut("r", commandModifier(), () => {
    const appId = store.get(selectedAppIdAtom);
    if (appId !== null && store.get(previewModeAtom) === "preview") requestManualReload(appId);
  });
}
