/*
 * Asks for another app name when the chosen one is already in use. The draft starts as the
 * rejected name and goes through useNewAppName, which gives back the name to submit and whether it
 * is taken or usable. The dialog has no closed state of its own: cancelling or dismissing it calls
 * onCancel, and the caller must then stop rendering it.
 */
import { TriangleAlert } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useNewAppName } from "#ui/base/data/use-app-names.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface BlueprintNameConflictDialogProps {
  rejectedName: string;
  onCancel: () => void;
  onSubmit: (name: string) => void;
}

export function BlueprintNameConflictDialog({
  rejectedName,
  onCancel,
  onSubmit,
}: BlueprintNameConflictDialogProps) {
  const { t } = useTranslator("chat");
  // Ties the submit button to the form: it stands in the footer, outside the form element, and
  // would otherwise submit nothing.
  const formId = useId();
  // Outer spaces do not make a new name: with "Notes" rejected, "Notes " still counts as the
  // refused one, and the hook does not get to see it.
  const [draft, setDraft] = useState(rejectedName);
  // The host has already refused the first name.
  const { name, isTaken, isUsable } = useNewAppName(draft.trim() === rejectedName ? "" : draft);
  const submit = (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    if (isUsable) onSubmit(name);
  };
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onCancel()}
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert className="text-warn" />
          {t("transcript.cards.appNameAlreadyIn")}
        </span>
      }
      description={t("transcript.cards.appNamedAlreadyExists", { rejectedName })}
      footer={
        <>
          <Button onClick={onCancel}>{t("common:cancel")}</Button>
          <Button type="submit" form={formId} variant="ink" disabled={!isUsable}>
            {t("transcript.cards.useNameApprove")}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        <Field
          label={t("transcript.cards.appName3")}
          error={isTaken && t("transcript.cards.nameAlsoAlreadyIn")}
        >
          <TextField
            id="blueprint-conflict-name"
            size="lg"
            placeholder={t("transcript.cards.enterNewAppName")}
            value={draft}
            onValueChange={(text) => setDraft(text)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
