/*
 * Asks whether one chat shall be deleted. The dialog keeps no state; the caller opens it, closes
 * it and deletes the chat in `onConfirmDelete`.
 */
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface DeleteChatDialogProps {
  isOpen: boolean;
  onOpenChange: (open: boolean) => void;
  onConfirmDelete: () => void;
  /**
   * May be empty; the question then speaks of "this chat" in the user's language.
   */
  chatTitle: string;
}

export function DeleteChatDialog({
  isOpen,
  onOpenChange,
  onConfirmDelete,
  chatTitle,
}: DeleteChatDialogProps) {
  const { t } = useTranslator("chat");
  const confirm = () => {
    // In `useChatDialogs` this unmounts the dialog. The confirmation below still works, since its
    // callback has already captured the id of the chat.
    onOpenChange(false);
    onConfirmDelete();
  };
  return (
    <Dialog
      alert
      open={isOpen}
      onOpenChange={onOpenChange}
      title={t("deleteChat")}
      description={
        <>
          {t("deleteChatConfirmation", {
            title: chatTitle || t("home:navigation.chatList.thisChat"),
          })}
          <br />
          <br />
          <b className="font-semibold">{t("deleteChatNote")}</b>
        </>
      }
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button variant="danger" onClick={confirm}>
            {t("deleteChat")}
          </Button>
        </>
      }
    />
  );
}
