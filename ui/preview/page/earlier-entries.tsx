import { useAtom, useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import type { MessageOfType, PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Toast } from "#ui/kit/toast.tsx";
import { previewedAppIdAtom, selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";
import { areEarlierEntriesOpenAtom } from "#ui/shared/preview/state.ts";

type Copies = MessageOfType<PageMessage, "morvint-page-has-copies">["copies"];

/**
 * All that the app had in the browser's storage at other times. What changed code has replaced there is among it, and the
 * user is told when that was his. What an older version replaces while he looks at it comes back by itself.
 */
export function EarlierEntries({ isLooking }: { isLooking: boolean }) {
  const { t, format } = useTranslator("home");
  const post = usePostToPreviewPage();
  const [isOpen, setOpen] = useAtom(areEarlierEntriesOpenAtom);
  /** Absent until the page tells them: the last list lacks what it had before the user brought a copy back. */
  const [copies, setCopies] = useState<Copies>();
  const [lost, setLost] = useState<string[]>([]);
  // The page stays while the user works in another project, which he would take the notice for.
  const isShown = useAtomValue(selectedAppIdAtom) === useAtomValue(previewedAppIdAtom);
  usePreviewPageMessages({
    // A page that was still being loaded has not heard it.
    "morvint-page-connects"() {
      if (isOpen) post({ type: "morvint-list-copies" });
    },
    "morvint-page-has-copies": (message) => setCopies(message.copies),
    "morvint-page-lacks-entries"({ examples }) {
      if (!isLooking) setLost(examples);
    },
  });
  useEffect(() => {
    if (!isOpen) return undefined;
    post({ type: "morvint-list-copies" });
    return () => setCopies(undefined);
  }, [isOpen, post]);
  useEffect(() => {
    if (lost.length === 0 || isLooking || !isShown) return undefined;
    const close = () => {
      setLost([]);
      post({ type: "morvint-user-knows-losses" });
    };
    const notice = toast.custom(
      () => (
        <Toast variant="warn" title={t("preview.page.entriesGone")} onClose={close}>
          <ul className="list-disc pl-4">
            {lost.map((example) => (
              <li key={example}>{example}</li>
            ))}
          </ul>
          <p className="mt-1 text-2">{t("preview.page.entriesKept")}</p>
          <Button size="sm" className="mt-2" onClick={() => setOpen(true)}>
            {t("preview.earlierEntries")}
          </Button>
        </Toast>
      ),
      { duration: Infinity },
    );
    return () => void toast.dismiss(notice);
  }, [lost, isLooking, isShown, setOpen, t, post]);

  return (
    <Dialog
      open={isOpen}
      onOpenChange={setOpen}
      title={t("preview.earlierEntries")}
      description={t("preview.pane.earlierEntriesHint")}
    >
      {!copies?.length ? (
        <p className="text-2">{t(copies ? "preview.pane.noEarlierEntries" : "common:loading")}</p>
      ) : (
        <ul className="divide-y rounded-2 border">
          {copies.map(({ copy, example }) => (
            <li key={copy} className="flex items-center gap-3 px-3 py-2">
              <div className="min-w-0 flex-1">
                <p className="font-medium">{format.date(copy)}</p>
                <p className="wrap-anywhere text-2">{example}</p>
              </div>
              <Button
                size="sm"
                onClick={() => {
                  post({ type: "morvint-bring-copy-back", copy });
                  setOpen(false);
                }}
              >
                {t("preview.pane.bringBack")}
              </Button>
            </li>
          ))}
        </ul>
      )}
    </Dialog>
  );
}
