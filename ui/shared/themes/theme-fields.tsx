import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";

export interface ThemeDraft {
  name: string;
  description: string;
  prompt: string;
}

export interface ThemeFormProps {
  draft: ThemeDraft;
  onChange: (changes: Partial<ThemeDraft>) => void;
  onSave: () => void;
  isSaving: boolean;
}

export function ThemeNameFields({
  draft,
  onChange,
  placeholder,
}: Pick<ThemeFormProps, "draft" | "onChange"> & { placeholder: string }) {
  return (
    <div className="grid grid-cols-2 gap-2">
      <Field label="Theme Name">
        <TextField
          size="lg"
          placeholder={placeholder}
          value={draft.name}
          onValueChange={(name) => onChange({ name })}
        />
      </Field>
      <Field label="Description (optional)">
        <TextField
          size="lg"
          placeholder="A brief description of your theme"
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
        {isSaving ? "Saving..." : "Save Theme"}
      </Button>
    </>
  );
}
