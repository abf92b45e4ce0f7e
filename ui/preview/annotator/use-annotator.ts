import { useAtom } from "jotai";
import { useCallback, useEffect, useRef } from "react";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { annotatorScreenshotAtom } from "#ui/shared/preview/state.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

/** Asks the page for a screenshot to draw on; there is one for as long as the annotator is open. */
export function useAnnotator({ isAllowed }: { isAllowed: boolean }) {
  const [screenshot, setScreenshot] = useAtom(annotatorScreenshotAtom);
  const post = usePostToPreviewPage();
  const pendingId = useRef<string | null>(null);

  const close = useCallback(() => {
    pendingId.current = null;
    setScreenshot(null);
  }, [setScreenshot]);
  useEffect(() => (isAllowed ? close : undefined), [isAllowed, close]);

  usePreviewPageMessages({
    "velkrin-studio-screenshot-response"({ requestId, success, dataUrl, error }) {
      if (requestId !== pendingId.current) return;
      pendingId.current = null;
      // Any other address would make the window fetch what the page names.
      if (success && dataUrl?.startsWith("data:image/png;")) setScreenshot(dataUrl);
      else showError(error ?? "The page sent no screenshot.");
    },
  });

  const open = () => {
    pendingId.current = crypto.randomUUID();
    post({ type: "velkrin-studio-take-screenshot", requestId: pendingId.current });
  };
  return { screenshot, open, close };
}
