/*
 * Shows a notice that has to be accepted or cancelled, and leaves all consequences to its owner.
 */
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface CommunityTemplateNoticeProps {
  isOpen: boolean;
  onAccept: () => void;
  /** Also called by Escape. */
  onCancel: () => void;
}

/** Warns of code that strangers have written, before the first of their templates is selected. */
export function CommunityTemplateNotice({
  isOpen,
  onAccept,
  onCancel,
}: CommunityTemplateNoticeProps) {
  const { t } = useTranslator("home");
  // Neither button closes the dialog by itself: it stays until the owner sets `isOpen` to false.
  // Only a change to closed is passed on, as a cancellation, so that dismissing the dialog can
  // never count as accepting.
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && onCancel()}
      title={t("communityCodeNotice")}
      footer={
        <>
          <Button onClick={onCancel}>{t("common:cancel")}</Button>
          <Button variant="ask" onClick={onAccept}>
            {t("common:accept")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-2">
        <p>{t("communityCodeWarning")}</p>
        <p>{t("communityCodeRisk")}</p>
        <p>{t("communityCodeReview")}</p>
      </div>
    </Dialog>
  );
}
