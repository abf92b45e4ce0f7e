/*
 * Provides the two halves of a theme form: name with description, and the prompt with the save
 * button. Both are controlled, showing the draft they are given and reporting each edit as a
 * change of one field. The save button depends on the name, which is edited in the other half, so
 * both halves must get the same draft.
 */
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

export interface ThemeDraft {
  name: string;
  /**
   * May stay empty; an empty text stands for no description.
   */
  description: string;
  prompt: string;
}

export interface ThemeFormProps {
  draft: ThemeDraft;
  /**
   * Receives only the fields that changed. The owner must merge them into its draft, or the other
   * fields are lost.
   */
  onChange: (changes: Partial<ThemeDraft>) => void;
  onSave: () => void;
  isSaving: boolean;
}

/**
 * Asks only for the draft and onChange, so it can also stand in a form that saves in some other
 * way.
 */
export function ThemeNameFields({
  draft,
  onChange,
  placeholder,
}: Pick<ThemeFormProps, "draft" | "onChange"> & { placeholder: string }) {
  const { t } = useTranslator("home");
  return (
    <div className="grid grid-cols-2 gap-2">
      <Field label={t("shared.themes.themeName")}>
        <TextField
          size="lg"
          placeholder={placeholder}
          value={draft.name}
          onValueChange={(name) => onChange({ name })}
        />
      </Field>
      <Field label={t("shared.themes.descriptionOptional")}>
        <TextField
          size="lg"
          placeholder={t("shared.themes.aBriefDescriptionOfYour")}
          value={draft.description}
          onValueChange={(description) => onChange({ description })}
        />
      </Field>
    </div>
  );
}

/** The prompt, and the button that saves the theme. */
export function ThemePromptField({
  draft,
  onChange,
  onSave,
  isSaving,
  label,
  placeholder,
}: ThemeFormProps & { label: string; placeholder: string }) {
  const { t } = useTranslator("home");
  // The button needs a name and a prompt that are more than blanks: "  " trims to an empty text
  // and keeps it disabled.
  return (
    <>
      <Field label={label}>
        <TextArea
          mono
          rows={11}
          className="max-h-md"
          placeholder={placeholder}
          value={draft.prompt}
          onChange={({ target }) => onChange({ prompt: target.value })}
        />
      </Field>
      <Button
        variant="ink"
        size="lg"
        busy={isSaving}
        disabled={!draft.name.trim() || !draft.prompt.trim()}
        onClick={onSave}
      >
        {isSaving ? t("common:saving") : t("shared.themes.saveTheme")}
      </Button>
    </>
  );
}
