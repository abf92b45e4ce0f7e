/*
 * Shows a dialog with two ways to allow notifications on macOS, each drawn by `Way` as a titled
 * box. The caller owns `open`: the button and the dialog's own closing both just call `onClose`.
 */
import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Maps the `b` marks in the translated texts to bold elements, so translators decide which words
 * stand out.
 */
const marks = { b: <b /> };

export function MacNotificationHelp({ open, onClose }: { open: boolean; onClose: () => void }) {
  const { t } = useTranslator("home");
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t("shared.notifications.allowNotificationsOnMacos")}
      description={t("shared.notifications.ifDidntReceiveTest")}
      footer={
        <Button variant="ink" onClick={onClose}>
          {t("shared.notifications.gotIt")}
        </Button>
      }
    >
      <div className="flex flex-col gap-2">
        <Way title={t("shared.notifications.option1FromNotification")}>
          {richText(t("shared.notifications.clickOptions"), marks)}
        </Way>
        <Way title={t("shared.notifications.option2SystemSettings")}>
          {richText(t("shared.notifications.openSystemSettings"), marks)}
        </Way>
      </div>
    </Dialog>
  );
}

/**
 * The `[&>b]` style reaches direct children only, so bold text must not be wrapped in another
 * element.
 */
function Way({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="rounded-2 border bg-sunken p-3">
      <h3 className="font-medium">{title}</h3>
      <p className="text-2 [&>b]:font-semibold">{children}</p>
    </section>
  );
}
