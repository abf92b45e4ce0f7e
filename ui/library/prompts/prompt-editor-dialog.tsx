/*
 * Edits a stored prompt, or creates one from blank fields or from an offered text. The starting
 * values go into a draft, the inputs change that draft, and saving turns it into an update or a
 * create call. The slash command is checked against the shared pattern both while it is typed and
 * before Save can be pressed. A successful save drops the kept draft and closes the dialog; a
 * failed one does neither, so the user can try again.
 */
import { useMutation } from "@tanstack/react-query";
import { Save } from "lucide-react";
import {
  type PromptOffer,
  type PromptRecord,
  promptSlugPattern,
} from "#bridge/contracts/prompt.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { usePrompts } from "#ui/base/data/use-prompts.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDraft } from "#ui/shared/use-draft.ts";

interface PromptEditorDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The prompt to edit; without one the dialog creates a prompt. */
  prompt?: PromptRecord;
  /**
   * Starting text for a new prompt. It counts only when `prompt` is absent, and it brings no slug
   * into the form.
   */
  prefill?: PromptOffer;
}

export function PromptEditorDialog({
  open,
  onOpenChange,
  prompt,
  prefill,
}: PromptEditorDialogProps) {
  const { t } = useTranslator("home");
  const { createPrompt, updatePrompt } = usePrompts();
  const source = prompt ?? prefill;
  // Only a form that begins blank gets a name to be kept under. With a stored or an offered prompt
  // `keptAs` is null, which keeps that text out of the next blank form.
  const [draft, change, forget] = useDraft(
    {
      title: source?.title ?? "",
      description: source?.description ?? "",
      content: source?.content ?? "",
      slug: prompt?.slug ?? "",
    },
    open,
    { keptAs: source ? null : "library-prompt", subject: prefill, text: "content" },
  );
  // A stored slug can be invalid, and what an input method has left: the field takes no other such change.
  const isSlugValid = promptSlugPattern.test(draft.slug);

  const saving = useMutation({
    async mutationFn() {
      // Title and description lose their outer spaces, but the content goes out as typed: the
      // title " Fix bug " is saved as "Fix bug", while an indent at the start of the content
      // survives.
      const fields = {
        title: draft.title.trim(),
        // An empty text removes the stored one.
        description: draft.description.trim(),
        content: draft.content,
      };
      // An emptied slug is sent as null in an update and as undefined for a new prompt, so neither
      // call receives an empty string.
      if (prompt) await updatePrompt({ ...fields, id: prompt.id, slug: draft.slug || null });
      else await createPrompt({ ...fields, slug: draft.slug || undefined });
    },
    onSuccess() {
      forget();
      onOpenChange(false);
    },
  });

  // Save is disabled while the title or the content is only whitespace or the slug does not fit
  // the pattern. The mutation relies on this and checks nothing itself.
  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={onOpenChange}
      title={prompt ? t("prompt.editTitle") : t("prompt.createTitle")}
      description={prompt ? t("prompt.editDescription") : t("prompt.createDescription")}
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button
            variant="ink"
            busy={saving.isPending}
            disabled={!draft.title.trim() || !draft.content.trim() || !isSlugValid}
            onClick={() => saving.mutate()}
          >
            {!saving.isPending && <Save />}
            {t("common:save")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <TextField
          size="lg"
          aria-label={t("library.prompts.title")}
          placeholder={t("library.prompts.title")}
          value={draft.title}
          onValueChange={(title) => change({ title })}
        />
        <TextField
          size="lg"
          aria-label={t("library.prompts.description")}
          placeholder={t("library.prompts.descriptionOptional")}
          value={draft.description}
          onValueChange={(description) => change({ description })}
        />
        <Field
          description={t("library.prompts.usedAsCommandIn")}
          error={!isSlugValid && t("library.prompts.useOnlyLettersNumbers")}
        >
          <TextField
            mono
            size="lg"
            aria-label={t("library.prompts.slashCommand")}
            placeholder={t("library.prompts.slashCommandOptional")}
            value={draft.slug}
            // An input method replaces what it has composed, and must find that as it was.
            onValueChange={(slug, { event }) => {
              // A change is taken in three cases: during composition, when the slug already held
              // is invalid, or when the new one fits the pattern. The second case lets the user
              // repair a bad slug step by step, since the texts on the way may still be invalid.
              // From a valid slug, a keystroke that would break it is ignored.
              const isComposing = event instanceof InputEvent && event.isComposing;
              if (isComposing || !isSlugValid || promptSlugPattern.test(slug)) change({ slug });
            }}
          />
        </Field>
        <TextArea
          rows={7}
          aria-label={t("library.prompts.content")}
          placeholder={t("library.prompts.content")}
          className="max-h-[calc(60vh-100px)]"
          value={draft.content}
          onChange={({ target }) => change({ content: target.value })}
        />
      </div>
    </Dialog>
  );
}
