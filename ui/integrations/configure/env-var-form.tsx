/*
 * A form for one environment variable, new or existing. It keeps the entry in its own state and
 * reports each change to its owner, which can hand it back as `begun` after a remount. Submitting
 * trims the entry, checks it and passes it on; closing the form is left to the owner.
 */
import { useState } from "react";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { EnvValueField } from "#ui/shared/env-value-field.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface EnvVarFormProps {
  initial?: EnvVar;
  /** What stood in the form before the user looked at something else. */
  begun?: EnvVar;
  onChange: (entry: EnvVar) => void;
  /**
   * Must leave out the key under edit, or saving it under its own name would be refused.
   */
  takenKeys: string[];
  isSaving: boolean;
  onSave: (entry: EnvVar) => void;
  onCancel: () => void;
}

export function EnvVarForm({
  initial,
  begun = initial,
  onChange,
  takenKeys,
  isSaving,
  onSave,
  onCancel,
}: EnvVarFormProps) {
  const { t } = useTranslator("home");
  // The props count at mount only, so a value fetched again later doesn't overwrite what the user
  // types.
  const [{ key, value }, setEntry] = useState(begun ?? { key: "", value: "" });
  // Merges one field into the entry of this render: { value: "2" } on A=1 gives A=2, for the form
  // and its owner alike.
  const change = (changes: Partial<EnvVar>) => {
    setEntry({ key, value, ...changes });
    onChange({ key, value, ...changes });
  };

  const save = () => {
    // Trimmed before the checks, so a value of blanks counts as missing and " A " collides with a
    // taken "A". Line breaks inside a value stay.
    const entry = { key: key.trim(), value: value.trim() };
    if (!entry.key || !entry.value) showError(t("integrations.configure.bothKeyValueRequired"));
    else if (takenKeys.includes(entry.key))
      showError(t("integrations.configure.environmentVariableWithKey"));
    else onSave(entry);
  };

  return (
    <form
      className="grid grid-cols-[1fr_2fr] gap-x-2 gap-y-3"
      onSubmit={(event) => {
        event.preventDefault();
        // Enter can submit as well as the button, so a save that is still running is guarded
        // against here.
        if (!isSaving) save();
      }}
    >
      <Field label={t("integrations.configure.key")} className="min-w-0">
        <TextField
          mono
          autoFocus
          placeholder={t("integrations.configure.eGApiUrl")}
          value={key}
          onValueChange={(next) => change({ key: next })}
        />
      </Field>
      <Field label={t("integrations.configure.value")} className="min-w-0">
        <EnvValueField
          placeholder={t("integrations.configure.httpsApiExampleCom")}
          value={value}
          onValueChange={(next) => change({ value: next })}
        />
      </Field>
      <div className="col-span-2 flex gap-2">
        <Button type="submit" variant="ink" busy={isSaving}>
          {isSaving ? t("common:saving") : t("common:save")}
        </Button>
        <Button onClick={onCancel}>{t("common:cancel")}</Button>
      </div>
    </form>
  );
}
