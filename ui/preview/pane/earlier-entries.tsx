/*
 * Lists the copies of its storage that the previewed page reports, and has the page bring one
 * back. Everything goes by messages: opening the dialog asks for the list, the answer fills the
 * state, and a click sends the chosen copy's key to the page.
 */
import { useEffect, useState } from "react";
import type { MessageOfType, PageMessage } from "#bridge/shared/preview-page/messages.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { usePostToPreviewPage, usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";

/**
 * Taken from the message itself, so a change to its shape shows up here as a type error.
 */
type Copies = MessageOfType<PageMessage, "morvint-page-has-copies">["copies"];

/** All that the app had in the browser's storage at other times. What changed code has replaced there is among it. */
export function EarlierEntries({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  const { t, format } = useTranslator("home");
  const post = usePostToPreviewPage();
  // Empty until the page answers, so the text for no entries may show first. On a later opening
  // the former list stays until the new one arrives.
  const [copies, setCopies] = useState<Copies>([]);
  usePreviewPageMessages({ "morvint-page-has-copies": (message) => setCopies(message.copies) });
  useEffect(() => {
    if (isOpen) post({ type: "morvint-list-copies" });
  }, [isOpen, post]);

  return (
    <Dialog
      open={isOpen}
      onOpenChange={onClose}
      title={t("preview.earlierEntries")}
      description={t("preview.pane.earlierEntriesHint")}
    >
      {copies.length === 0 ? (
        <p className="text-2">{t("preview.pane.noEarlierEntries")}</p>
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
                  // `copy` is both the moment shown as a date and the key by which the page finds
                  // the entry, so it must go back unchanged. The dialog closes without waiting for
                  // an answer.
                  post({ type: "morvint-bring-copy-back", copy });
                  onClose();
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
