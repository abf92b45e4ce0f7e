/*
 * Edits the name, description and prompt of an existing custom theme. The inputs write to a draft,
 * and saving sends trimmed copies of all three fields with the theme's id. The dialog closes only
 * after the update has succeeded; a failure shows a toast and leaves the draft in place.
 */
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
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDraft } from "#ui/shared/use-draft.ts";

interface ThemeEditorDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Required, as this dialog has no create mode.
   */
  theme: CustomThemeRecord;
}

export function ThemeEditorDialog({ open, onOpenChange, theme }: ThemeEditorDialogProps) {
  const { t } = useTranslator("home");
  const { mutateAsync: updateTheme, isPending } = useUpdateCustomTheme();
  // A missing description becomes an empty string, so the input has a text to show. No `keptAs` is
  // given, since the form starts from a stored theme and has nothing to keep for a later opening.
  const [draft, change] = useDraft(
    { name: theme.name, description: theme.description ?? "", prompt: theme.prompt },
    open,
    { text: "prompt" },
  );
  // The trimmed values serve both the Save button and the request, so what is checked is what gets
  // sent. A prompt of spaces only becomes empty and disables Save.
  const name = draft.name.trim();
  const prompt = draft.prompt.trim();

  const save = async () => {
    // `mutateAsync` rejects when the update fails, unlike `mutate`, so the error must be caught
    // here. The click handler discards the promise and would leave it unhandled.
    try {
      // An empty text removes the stored one.
      const description = draft.description.trim();
      // Must be awaited before the next two steps: a rejection then skips both the success toast
      // and the closing.
      await updateTheme({ id: theme.id, name, description, prompt });
      showSuccess(t("library.themes.themeUpdatedSuccessfully"));
      onOpenChange(false);
    } catch (error) {
      showError(
        t("library.themes.updateFailed", {
          error: errorMessage(error) || t("library.themes.unknownError"),
        }),
      );
    }
  };

  // Cancel is disabled while the update runs, so that button cannot close the dialog before the
  // result is known.
  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={onOpenChange}
      title={t("editTheme.title")}
      description={t("editTheme.description")}
      footer={
        <>
          <Button disabled={isPending} onClick={() => onOpenChange(false)}>
            {t("common:cancel")}
          </Button>
          <Button
            variant="ink"
            busy={isPending}
            disabled={!name || !prompt}
            onClick={() => void save()}
          >
            {!isPending && <Save />}
            {isPending ? t("common:saving") : t("common:save")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <ThemeNameFields
          draft={draft}
          onChange={change}
          placeholder={t("library.themes.themeName")}
        />
        <Field label={t("library.themes.themePrompt")}>
          <TextArea
            mono
            rows={8}
            className="max-h-[50vh]"
            placeholder={t("library.themes.enterThemeSystemPrompt")}
            value={draft.prompt}
            onChange={({ target }) => change({ prompt: target.value })}
          />
        </Field>
      </div>
    </Dialog>
  );
}
