import { useState } from "react";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";

interface EnvVarFormProps {
  initial?: EnvVar;
  takenKeys: string[];
  isSaving: boolean;
  onSave: (entry: EnvVar) => void;
  onCancel: () => void;
}

export function EnvVarForm({ initial, takenKeys, isSaving, onSave, onCancel }: EnvVarFormProps) {
  const [key, setKey] = useState(initial?.key ?? "");
  const [value, setValue] = useState(initial?.value ?? "");

  const save = () => {
    const entry = { key: key.trim(), value: value.trim() };
    if (!entry.key || !entry.value) showError("Both key and value are required");
    else if (takenKeys.includes(entry.key))
      showError("Environment variable with this key already exists");
    else onSave(entry);
  };

  return (
    <form
      className="grid grid-cols-[1fr_2fr] gap-x-2 gap-y-3"
      onSubmit={(event) => {
        event.preventDefault();
        save();
      }}
    >
      <Field label="Key" className="min-w-0">
        <TextField mono autoFocus placeholder="e.g., API_URL" value={key} onValueChange={setKey} />
      </Field>
      <Field label="Value" className="min-w-0">
        {/* A text field would drop the line breaks of a private key. */}
        {initial?.value.includes("\n") ? (
          <TextArea mono value={value} onChange={(event) => setValue(event.target.value)} />
        ) : (
          <TextField
            mono
            placeholder="https://api.example.com"
            value={value}
            onValueChange={setValue}
          />
        )}
      </Field>
      <div className="col-span-2 flex gap-2">
        <Button type="submit" variant="ink" busy={isSaving}>
          {isSaving ? "Saving..." : "Save"}
        </Button>
        <Button onClick={onCancel}>Cancel</Button>
      </div>
    </form>
  );
}
