import { useStore } from "jotai";
import { useChatStreamRuntimeDeps } from "#ui/shared/chat-stream/state-hooks.ts";
import { useAppRunRemoteManager } from "#ui/shared/app-run/provider.ts";
import { useScreenshotManager } from "#ui/shared/preview/screenshot/provider.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";
import { previewModeAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useAppOutputEvents } from "./app-output/use-app-output-events.ts";

/** What the preview does on every screen of the window. */
export function usePreviewServices(): void {
  const store = useStore();
  const { requestManualReload } = useAppRunRemoteManager();
  const { requestCapture } = useScreenshotManager();
  useAppOutputEvents();
  useChatStreamRuntimeDeps(requestCapture);
  // The key is taken in every mode, or the browser would reload the whole window.
  useKeyboardShortcut("r", commandModifier(), () => {
    const appId = store.get(selectedAppIdAtom);
    if (appId !== null && store.get(previewModeAtom) === "preview") requestManualReload(appId);
  });
}
