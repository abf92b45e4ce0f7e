import { Save } from "lucide-react";
import type { CustomThemeRecord } from "#bridge/contracts/template.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { ThemeNameFields } from "#ui/shared/themes/theme-fields.tsx";
import { useUpdateCustomTheme } from "#ui/base/data/use-themes.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useDraft } from "../use-draft.ts";

interface ThemeEditorDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  theme: CustomThemeRecord;
}

export function ThemeEditorDialog({ open, onOpenChange, theme }: ThemeEditorDialogProps) {
  const { mutateAsync: updateTheme, isPending } = useUpdateCustomTheme();
  const [draft, change] = useDraft(
    { name: theme.name, description: theme.description ?? "", prompt: theme.prompt },
    open,
  );
  const name = draft.name.trim();
  const prompt = draft.prompt.trim();

  const save = async () => {
    try {
      const description = draft.description.trim() || undefined;
      await updateTheme({ id: theme.id, name, description, prompt });
      showSuccess("Theme updated successfully");
      onOpenChange(false);
    } catch (error) {
      showError(`Failed to update theme: ${errorMessage(error) || "Unknown error"}`);
    }
  };

  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={onOpenChange}
      title="Edit Theme"
      description="Modify your custom theme settings and prompt."
      footer={
        <>
          <Button disabled={isPending} onClick={() => onOpenChange(false)}>
            Cancel
          </Button>
          <Button
            variant="ink"
            busy={isPending}
            disabled={!name || !prompt}
            onClick={() => void save()}
          >
            {!isPending && <Save />}
            {isPending ? "Saving..." : "Save"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <ThemeNameFields draft={draft} onChange={change} placeholder="Theme name" />
        <Field label="Theme Prompt">
          <TextArea
            mono
            rows={8}
            className="max-h-[50vh]"
            placeholder="Enter your theme system prompt..."
            value={draft.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        </Field>
      </div>
    </Dialog>
  );
}
