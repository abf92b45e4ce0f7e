import { useEffect, useState } from "react";
import { toast } from "sonner";
import type { MessageOfType, PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { showInputRequiredToast } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";

/**
 * Asks the user whether he misses what changed code, or an undo of it, has replaced in the browser's storage. What an
 * older version replaces while he looks at it comes back by itself.
 */
export function useLostEntries(isLooking: boolean): void {
  const { t } = useTranslator("home");
  const post = usePostToPreviewPage();
  const [told, setTold] = useState<MessageOfType<PageMessage, "morvint-page-lacks-entries">>();
  usePreviewPageMessages({
    "morvint-page-lacks-entries"(message) {
      if (!isLooking) setTold(message);
    },
  });
  useEffect(() => {
    if (!told?.question || isLooking) return undefined;
    const { copy, example, isOtherForm } = told.question;
    const question = showInputRequiredToast(
      t(isOtherForm ? "preview.page.entriesInOtherForm" : "preview.page.entriesGone", { example }),
      (answer) => post({ type: "morvint-answer-lost-entries", copy, isWanted: answer === "y" }),
    );
    return () => void toast.dismiss(question);
  }, [told, isLooking, t, post]);
}
