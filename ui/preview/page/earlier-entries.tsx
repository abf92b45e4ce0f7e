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

type Lists = MessageOfType<PageMessage, "morvint-page-has-copies">["copies"];

/** More would fill the window. */
const maxOffers = 3;

/**
 * All that the app had in the browser's storage at other times. Where its code was changed, the user is offered what he may
 * miss by that. What an older version replaces while he looks at it comes back by itself.
 */
export function EarlierEntries({ isLooking }: { isLooking: boolean }) {
  const { t } = useTranslator("home");
  const post = usePostToPreviewPage();
  const [isOpen, setOpen] = useAtom(areEarlierEntriesOpenAtom);
  /** Absent until the page tells them: the last ones lack what it had before the user brought one back. */
  const [lists, setLists] = useState<Lists>();
  const [offers, setOffers] = useState<Lists>([]);
  // The page stays while the user works in another project, which he would take the notice for.
  const isShown = useAtomValue(selectedAppIdAtom) === useAtomValue(previewedAppIdAtom);
  usePreviewPageMessages({
    // A page that was still being loaded has not heard it.
    "morvint-page-connects"() {
      if (isOpen) post({ type: "morvint-list-copies" });
    },
    "morvint-page-has-copies": ({ copies }) => setLists(copies),
    "morvint-page-lacks-entries"({ copies }) {
      if (!isLooking) setOffers(copies);
    },
  });
  useEffect(() => {
    if (!isOpen) return undefined;
    post({ type: "morvint-list-copies" });
    return () => setLists(undefined);
  }, [isOpen, post]);
  useEffect(() => {
    if (offers.length === 0 || isLooking || !isShown) return undefined;
    const close = () => {
      setOffers([]);
      post({ type: "morvint-user-knows-losses" });
    };
    const notice = toast.custom(
      () => (
        <Toast variant="warn" title={t("preview.page.entriesMayDiffer")} onClose={close}>
          <p className="my-1 text-2">{t("preview.page.entriesKept")}</p>
          <FormerLists lists={offers.slice(0, maxOffers)} />
          <Button size="sm" className="mt-2" onClick={() => setOpen(true)}>
            {t("preview.earlierEntries")}
          </Button>
        </Toast>
      ),
      { duration: Infinity },
    );
    return () => void toast.dismiss(notice);
  }, [offers, isLooking, isShown, setOpen, t, post]);

  return (
    <Dialog
      open={isOpen}
      onOpenChange={setOpen}
      title={t("preview.earlierEntries")}
      description={t("preview.pane.earlierEntriesHint")}
    >
      {lists?.length ? (
        <FormerLists lists={lists} onChosen={() => setOpen(false)} />
      ) : (
        <p className="text-2">{t(lists ? "preview.pane.noEarlierEntries" : "common:loading")}</p>
      )}
    </Dialog>
  );
}

function FormerLists({ lists, onChosen }: { lists: Lists; onChosen?: () => void }) {
  const { t, format } = useTranslator("home");
  const post = usePostToPreviewPage();
  return (
    <ul className="divide-y rounded-2 border">
      {lists.map(({ copy, name, example, isHidden }) => (
        <li key={`${copy} ${name}`} className="flex items-center gap-3 px-3 py-2">
          <div className="min-w-0 flex-1">
            <p className="font-medium">{format.date(copy)}</p>
            <p className="wrap-anywhere text-2">{example}</p>
            {isHidden && <p className="text-small">{t("preview.page.shownByOtherVersion")}</p>}
          </div>
          {!isHidden && (
            <Button
              size="sm"
              onClick={() => {
                post({ type: "morvint-bring-copy-back", copy, name });
                onChosen?.();
              }}
            >
              {t("preview.pane.bringBack")}
            </Button>
          )}
        </li>
      ))}
    </ul>
  );
}
