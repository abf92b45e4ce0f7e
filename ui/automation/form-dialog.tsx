/*
 * Puts a form into a dialog whose submit button lies in the footer, outside the form element, and
 * joins the two by an id. The caller owns the open state and the fields.
 */
import { type ReactNode, useId } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";

export interface OpenState {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

interface FormDialogProps extends OpenState {
  title: string;
  description: string;
  submitLabel: string;
  canSubmit?: boolean;
  isBusy: boolean;
  /**
   * The dialog does not close by itself after this; it stays until the caller changes `open`.
   */
  onSubmit: () => void;
  children: ReactNode;
}

export function FormDialog({
  submitLabel,
  canSubmit = true,
  isBusy,
  onSubmit,
  children,
  ...dialog
}: FormDialogProps) {
  // Unique to each mounted dialog, so the footer's button submits its own form.
  const formId = useId();
  return (
    <Dialog
      {...dialog}
      size="lg"
      footer={
        <>
          <Button onClick={() => dialog.onOpenChange(false)}>Cancel</Button>
          <Button type="submit" form={formId} variant="ink" disabled={!canSubmit} busy={isBusy}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={formId}
        noValidate
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load a page.
          event.preventDefault();
          // Checked here as well as on the button, so a submit event while busy does not start the
          // work twice.
          if (canSubmit && !isBusy) onSubmit();
        }}
      >
        {children}
      </form>
    </Dialog>
  );
}

export function OptionalLabel({ children }: { children: string }) {
  return (
    <>
      {children} <span className="font-normal text-3">(optional)</span>
    </>
  );
}
