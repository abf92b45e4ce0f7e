import { useCallback, useEffect, useRef } from "react";
import { toast } from "sonner";
import { showInputRequiredToast } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";

/** Asks the user whether he misses what changed code, or an undo of it, has replaced in the browser's storage. */
export function useLostEntries(): void {
  const { t } = useTranslator("home");
  const post = usePostToPreviewPage();
  const question = useRef<string | number>(undefined);
  const close = useCallback(() => {
    if (question.current !== undefined) toast.dismiss(question.current);
    question.current = undefined;
  }, []);
  useEffect(() => close, [close]);
  usePreviewPageMessages({
    "morvint-page-lacks-entries"({ isLacking, isOtherForm, example }) {
      close();
      if (!isLacking) return;
      question.current = showInputRequiredToast(
        t(isOtherForm ? "preview.page.entriesInOtherForm" : "preview.page.entriesGone", {
          example,
        }),
        (answer) =>
          post({ type: "morvint-bring-entries-back", isWanted: answer === "y", isOtherForm }),
      );
    },
  });
}
