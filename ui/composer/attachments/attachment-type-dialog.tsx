/*
 * Asks how a batch of files should be attached, offering one button for each attachment type. The
 * caller opens it by passing files and closes it by passing null; the dialog itself attaches
 * nothing.
 */
import { useRef, useState } from "react";
import { Dialog } from "#ui/kit/dialog.tsx";
import { OptionButton } from "#ui/kit/option-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { attachmentTypeOrder, attachmentTypes } from "./attachment-types.tsx";
import type { AttachmentType } from "./use-attachments.ts";

interface AttachmentTypeDialogProps {
  pendingFiles: readonly File[] | null;
  onConfirm: (type: AttachmentType) => void;
  onCancel: () => void;
}

export function AttachmentTypeDialog({
  pendingFiles,
  onConfirm,
  onCancel,
}: AttachmentTypeDialogProps) {
  const { t } = useTranslator("chat");
  // Goes to the first option, which gets the focus when the dialog opens.
  const firstChoice = useRef<HTMLButtonElement>(null);
  // Kept while the dialog fades out.
  const [count, setCount] = useState(1);
  // Setting state while rendering makes React render again at once, and the comparison ends that
  // after one round. Null is passed over: after three files the count stays 3, so the closing
  // dialog doesn't switch to other words.
  if (pendingFiles && pendingFiles.length !== count) setCount(pendingFiles.length);
  // Not translated: the ends of two keys.
  const number = count === 1 ? "Singular" : "Plural";
  // One file gives the key "attachmentTypeDialog.titleSingular", three give
  // "attachmentTypeDialog.titlePlural".
  return (
    <Dialog
      open={pendingFiles !== null}
      onOpenChange={onCancel}
      initialFocus={firstChoice}
      title={t(`attachmentTypeDialog.title${number}`, { count })}
      description={t(`attachmentTypeDialog.description${number}`)}
    >
      <div className="flex flex-col gap-2">
        {attachmentTypeOrder.map((type, index) => (
          <OptionButton
            key={type}
            ref={index === 0 ? firstChoice : undefined}
            icon={attachmentTypes[type].icon}
            title={t(attachmentTypes[type].title)}
            onClick={() => onConfirm(type)}
          >
            {t(attachmentTypes[type].example)}
          </OptionButton>
        ))}
      </div>
    </Dialog>
  );
}
