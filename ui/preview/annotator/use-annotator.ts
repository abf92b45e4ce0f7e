import { useAtom } from "jotai";
import { useCallback, useEffect, useRef } from "react";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { annotatorScreenshotAtom } from "#ui/shared/preview/state.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Asks the page for a screenshot to draw on; there is one for as long as the annotator is open. */
export function useAnnotator({ isAllowed }: { isAllowed: boolean }) {
  const { t } = useTranslator("home");
  const [screenshot, setScreenshot] = useAtom(annotatorScreenshotAtom);
  const post = usePostToPreviewPage();
  const pendingId = useRef<string | null>(null);

  const close = useCallback(() => {
    pendingId.current = null;
    setScreenshot(null);
  }, [setScreenshot]);
  useEffect(() => (isAllowed ? close : undefined), [isAllowed, close]);

  const ask = () => {
    if (pendingId.current)
      post({ type: "velkrin-studio-take-screenshot", requestId: pendingId.current });
  };
  usePreviewPageMessages({
    // The page that was asked has been loaded anew meanwhile.
    "velkrin-studio-component-selector-initialized": ask,
    "velkrin-studio-screenshot-response"({ requestId, success, dataUrl, viewTop = 0, error }) {
      if (requestId !== pendingId.current) return;
      pendingId.current = null;
      // Any other address would make the window fetch what the page names.
      if (success && dataUrl?.startsWith("data:image/png;"))
        setScreenshot({ url: dataUrl, viewTop });
      else showError(error ?? t("preview.annotator.pageSentNoScreenshot"));
    },
  });

  const open = () => {
    pendingId.current = crypto.randomUUID();
    ask();
  };
  return { screenshot, open, close };
}
