/*
 * Shows a dialog with a single text field and passes its value on. The button and the Enter key go
 * through the same check, so nothing is submitted while the dialog is busy or closing, or while a
 * required value is blank. Submitting does not close the dialog; that is left to the owner.
 */
import { useRef, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { TextField, type TextFieldProps } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface PathDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  description: string;
  field: Pick<TextFieldProps, "placeholder" | "selectText"> & { "data-testid": string };
  initialValue: string;
  allowsEmpty?: boolean;
  busy?: boolean;
  submitLabel: string;
  /** Receives the value trimmed. */
  onSubmit: (value: string) => void;
}

/** Asks for the name of a file or folder, or for a path. */
export function PathDialog({
  field,
  initialValue,
  allowsEmpty = false,
  busy = false,
  submitLabel,
  onSubmit,
  ...dialog
}: PathDialogProps) {
  const { t } = useTranslator("home");
  // Later changes of `initialValue` have no effect; the owner gives the dialog a new key to start
  // afresh.
  const [value, setValue] = useState(initialValue);
  const input = useRef<HTMLInputElement>(null);
  const canSubmit = dialog.open && !busy && (allowsEmpty || value.trim() !== "");
  // Checks again, because Enter in the form arrives here without the button and its `disabled`.
  const submit = () => {
    if (canSubmit) onSubmit(value.trim());
  };
  return (
    <Dialog
      {...dialog}
      initialFocus={input}
      footer={
        <>
          <Button onClick={() => dialog.onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button variant="ink" disabled={!canSubmit} onClick={submit}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          submit();
        }}
      >
        <TextField
          selectText
          {...field}
          ref={input}
          mono
          size="lg"
          className="w-full"
          aria-label={dialog.title}
          spellCheck={false}
          value={value}
          onValueChange={(text) => setValue(text)}
        />
      </form>
    </Dialog>
  );
}
