/*
 * Asks before pasted lines go to a shell that would run them at once. The answer is only a yes or
 * no, so the caller keeps the text; the line breaks are unified just for display.
 */
import { useState } from "react";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { WholeText } from "#ui/shared/user-input/whole-text.tsx";

interface RunLinesDialogProps {
  lines: string;
  onDecide: (isAllowed: boolean) => void;
}

export function RunLinesDialog({ lines, onDecide }: RunLinesDialogProps) {
  const { t } = useTranslator("chat");
  // Keeps the paste button disabled until `WholeText` reports the text as read.
  const [isRead, setRead] = useState(false);
  return (
    <ConfirmDialog
      isOpen
      title={t("terminal.pasteLines")}
      message={t("terminal.pasteLinesDescription")}
      confirmText={t("terminal.context.paste")}
      confirmVariant="ink"
      confirmDisabled={!isRead}
      onConfirm={() => onDecide(true)}
      onCancel={() => onDecide(false)}
    >
      <WholeText text={lines.replaceAll(/\r\n?/g, "\n")} onRead={setRead} />
    </ConfirmDialog>
  );
}
