import { TriangleAlert } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useAppNameCheck } from "#ui/base/data/use-app-names.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";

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
  const formId = useId();
  const [draft, setDraft] = useState(rejectedName);
  const name = draft.trim();
  const settledName = useDebouncedValue(name, 300);
  const check = useAppNameCheck(settledName === rejectedName ? "" : settledName);
  const isChecked =
    name !== "" && name !== rejectedName && name === settledName && !check.isFetching;
  const isTaken = isChecked && check.data?.exists === true;
  const maySubmit = isChecked && !isTaken;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (maySubmit) onSubmit(name);
  };
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && onCancel()}
      title={
        <span className="flex items-center gap-2">
          <TriangleAlert className="text-warn" />
          App name already in use
        </span>
      }
      description={`An app named “${rejectedName}” already exists. Please choose a different name to continue approving this blueprint.`}
      footer={
        <>
          <Button onClick={onCancel}>Cancel</Button>
          <Button type="submit" form={formId} variant="ink" disabled={!maySubmit}>
            Use name & approve
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        <Field
          label="App name"
          error={isTaken && "That name is also already in use. Try another one."}
        >
          <TextField
            id="blueprint-conflict-name"
            size="lg"
            placeholder="Enter a new app name"
            value={draft}
            onValueChange={(text) => setDraft(text)}
          />
        </Field>
      </form>
    </Dialog>
  );
}
