/*
 * Lets the user edit a chat's title and saves it over IPC. The text lives in the dialog; its
 * trimmed form decides whether saving is possible and is what gets sent. After a success the
 * caller is told first and the dialog closes last, while a failure leaves it open.
 */
import { type FormEvent, useId, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface RenameChatDialogProps {
  chatId: number;
  currentTitle: string;
  isOpen: boolean;
  onOpenChange: (open: boolean) => void;
  /** Called once the chat has its new title. */
  onRename: () => void;
}

/** Shows the title that the chat had when the dialog was mounted. */
export function RenameChatDialog({
  chatId,
  currentTitle,
  isOpen,
  onOpenChange,
  onRename,
}: RenameChatDialogProps) {
  const { t } = useTranslator("chat");
  // The save button stands in the footer, outside the form. This id links the two, so the button
  // submits the form just as Enter in the field does.
  const formId = useId();
  // `useState` reads `currentTitle` on the first render alone. To show another chat's title the
  // dialog has to be mounted anew, as `useChatDialogs` does by rendering it conditionally.
  const [text, setText] = useState(currentTitle);
  // "  Plan " is saved as "Plan", and "   " becomes empty, which disables the button.
  const title = text.trim();

  const rename = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load a page.
    event.preventDefault();
    if (!title) return;
    try {
      // If this fails, the steps below are skipped: the dialog stays open with the typed text, and
      // the user can try again.
      await ipcClient.chat.updateChat({ chatId, title });
      showSuccess(t("chatRenamed"));
      onRename();
      onOpenChange(false);
    } catch (error) {
      showError(t("failedRenameChat", { error: errorMessage(error) }));
    }
  };
  return (
    <Dialog
      open={isOpen}
      onOpenChange={onOpenChange}
      title={t("renameChat")}
      description={t("renameChatDescription")}
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button type="submit" form={formId} variant="ink" disabled={!title}>
            {t("common:save")}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={(event) => void rename(event)}>
        <Field label={t("chatTitle")}>
          <TextField
            id="chat-title"
            selectText
            size="lg"
            placeholder={t("enterChatTitle")}
            value={text}
            onValueChange={(next) => setText(next)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
