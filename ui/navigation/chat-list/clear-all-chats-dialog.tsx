/*
 * Asks whether all chats of an app shall be deleted, and names the app and the number of chats. It
 * keeps no state and deletes nothing: the caller controls whether it is open and does the work in
 * `onConfirmClear`.
 */
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface ClearAllChatsDialogProps {
  isOpen: boolean;
  onOpenChange: (open: boolean) => void;
  onConfirmClear: () => void;
  appName: string;
  chatCount: number;
}

export function ClearAllChatsDialog({
  isOpen,
  onOpenChange,
  onConfirmClear,
  appName,
  chatCount,
}: ClearAllChatsDialogProps) {
  const { t } = useTranslator("chat");
  const confirm = () => {
    // Closes right away and does not wait for the deletion, whose outcome the dialog would not
    // show.
    onOpenChange(false);
    onConfirmClear();
  };
  return (
    <Dialog
      alert
      open={isOpen}
      onOpenChange={onOpenChange}
      title={t("clearAllChats")}
      description={t("clearAllChatsConfirmation", { name: appName, count: chatCount })}
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button variant="danger" onClick={confirm}>
            {t("clearAllChats")}
          </Button>
        </>
      }
    />
  );
}
