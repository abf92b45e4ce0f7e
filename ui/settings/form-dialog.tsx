/*
 * Wraps a form in a dialog, with the cancel and submit buttons in the footer. The caller owns the
 * open state and `isSaving`; while that flag is set, requests to close and to submit both stop
 * here and never reach the caller.
 */
import { type ReactNode, useId } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";

interface FormDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  description: string;
  submitLabel: string;
  /** While it saves, the dialog cannot be closed. */
  isSaving: boolean;
  onSubmit: () => void;
  /** The fields. */
  children: ReactNode;
}

export function FormDialog({
  onOpenChange,
  submitLabel,
  isSaving,
  onSubmit,
  children,
  ...dialog
}: FormDialogProps) {
  // The footer is handed over apart from the form, so the submit button finds its form by this id.
  const formId = useId();
  return (
    <Dialog
      {...dialog}
      onOpenChange={(open) => !isSaving && onOpenChange(open)}
      footer={
        <>
          <Button disabled={isSaving} onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button type="submit" form={formId} variant="ink" busy={isSaving}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="flex flex-col gap-3"
        onSubmit={(event) => {
          // The browser would otherwise send the form itself and reload the page.
          event.preventDefault();
          if (!isSaving) onSubmit();
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}
