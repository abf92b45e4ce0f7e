/*
 * Puts the caller's fields into a form within a `Dialog`, with cancel and submit buttons in the
 * footer. The submit button stands outside the form and is tied to it by `formId`, so clicking it
 * and pressing Enter in a field reach the same handler. A submit closes nothing: the caller saves,
 * reports that through `isSaving`, and sets `open` to false when done.
 */
import { type ReactNode, useId } from "react";
import { Button } from "./button.tsx";
import { Dialog, type DialogProps } from "./dialog.tsx";
import { useKitTexts } from "./texts.ts";

interface FormDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  description: ReactNode;
  size?: DialogProps["size"];
  initialFocus?: DialogProps["initialFocus"];
  submitLabel: string;
  canSubmit?: boolean;
  /** For a form that reports all its problems itself. */
  noValidate?: boolean;
  /** While it saves, the dialog cannot be closed. */
  isSaving: boolean;
  onSubmit: () => void;
  /** The fields. */
  children: ReactNode;
}

export function FormDialog({
  onOpenChange,
  submitLabel,
  canSubmit = true,
  noValidate,
  isSaving,
  onSubmit,
  children,
  ...dialog
}: FormDialogProps) {
  // Unique for each mounted dialog, so that a submit button never sends the form of another one.
  const formId = useId();
  const texts = useKitTexts();
  return (
    <Dialog
      {...dialog}
      onOpenChange={(open) => !isSaving && onOpenChange(open)}
      footer={
        <>
          <Button disabled={isSaving} onClick={() => onOpenChange(false)}>
            {texts.cancel}
          </Button>
          <Button type="submit" form={formId} variant="ink" disabled={!canSubmit} busy={isSaving}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        noValidate={noValidate}
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // Otherwise the browser would send the form itself and load a new page.
          event.preventDefault();
          // Checked again here, since a submit started by script does not go through the button.
          if (canSubmit && !isSaving) onSubmit();
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}
