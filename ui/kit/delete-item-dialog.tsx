import { Trash2 } from "lucide-react";
import { type ReactElement, useState } from "react";
import { Button } from "./button.tsx";
import { Dialog } from "./dialog.tsx";
import { IconButton } from "./icon-button.tsx";
import { useKitTexts } from "./texts.ts";

interface DeleteItemDialogProps {
  itemName: string;
  /** What the item is, such as "Prompt". */
  itemType?: string;
  onDelete: () => void;
  /** The button that opens the dialog; without one it is a bin. */
  trigger?: ReactElement;
  /** The deletion runs: the caller starts it and tells. */
  isDeleting?: boolean;
}

/** Asks before one named item is deleted. Either answer closes it. */
export function DeleteItemDialog({
  itemName,
  itemType = "item",
  onDelete,
  trigger,
  isDeleting = false,
}: DeleteItemDialogProps) {
  const texts = useKitTexts();
  const [open, setOpen] = useState(false);
  const confirm = () => {
    setOpen(false);
    onDelete();
  };
  return (
    <Dialog
      alert
      open={open}
      onOpenChange={setOpen}
      trigger={
        trigger ?? (
          <IconButton
            size="sm"
            label={texts.deleteItem(itemType)}
            disabled={isDeleting}
            data-testid="delete-prompt-button"
          >
            <Trash2 />
          </IconButton>
        )
      }
      title={texts.deleteItemTitle(itemType)}
      description={texts.deleteItemConfirmation(itemName)}
      footer={
        <>
          <Button disabled={isDeleting} onClick={() => setOpen(false)}>
            {texts.cancel}
          </Button>
          <Button variant="danger" busy={isDeleting} onClick={confirm}>
            {isDeleting ? texts.deleting : texts.delete}
          </Button>
        </>
      }
    />
  );
}
