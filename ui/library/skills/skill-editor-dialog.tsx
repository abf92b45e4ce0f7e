/*
 * Edits a skill or creates a new one, depending on whether a skill is passed in. The inputs write
 * to a draft; saving trims it, refuses it if a field is blank, and otherwise hands it to the save
 * mutation. That mutation compares it with the skill passed in, so the caller should pass the
 * current version rather than the one from when the dialog opened. Only a successful save forgets
 * the draft.
 */
import type { Skill } from "#bridge/contracts/skill.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDraft } from "#ui/shared/use-draft.ts";
import { SlashCommand } from "../slash-command.tsx";
import { type SkillDraft, useSaveSkill } from "./use-skill-actions.ts";

interface SkillEditorDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The skill to edit; without one the dialog creates a skill. */
  skill?: Skill;
}

/**
 * Kept outside the component so that each render of a blank dialog passes the same object as its
 * source.
 */
const emptySkillDraft: SkillDraft = { name: "", description: "", instructions: "" };

export function SkillEditorDialog({ open, onOpenChange, skill }: SkillEditorDialogProps) {
  const { t } = useTranslator("home");
  // Only a new skill is kept under a name. The text of an existing one has its stored version to
  // start from, and must not turn up in the form for a new skill.
  const [draft, change, forget] = useDraft<SkillDraft>(skill ?? emptySkillDraft, open, {
    keptAs: skill ? null : "skill",
    text: "instructions",
  });
  // Used after a successful save only. Cancel calls `onOpenChange` directly, so it does not
  // discard what was begun for a new skill.
  const close = () => {
    forget();
    onOpenChange(false);
  };
  const saving = useSaveSkill(skill);
  const saveLabel = skill ? t("library.skills.saveChanges") : t("library.skills.createSkill");

  const save = () => {
    const fields = {
      name: draft.name.trim(),
      description: draft.description.trim(),
      instructions: draft.instructions.trim(),
    };
    // All three fields are required, and trimming comes first: a name of two spaces becomes empty,
    // so an error is shown and nothing is sent. `close` runs after the hook's own success handler,
    // which shows the toast; on a failure it does not run and the dialog stays open.
    if (Object.values(fields).includes(""))
      showError(t("library.skills.nameDescriptionInstructionsAll"));
    else saving.mutate(fields, { onSuccess: close });
  };

  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={onOpenChange}
      title={skill ? t("library.skills.editSkill") : t("library.skills.newSkill")}
      description={t("library.skills.nameWhenUseFull")}
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>{t("common:cancel")}</Button>
          <Button variant="ink" busy={saving.isPending} onClick={save}>
            {saving.isPending ? t("common:saving") : saveLabel}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <Field
          label={t("library.skills.name")}
          description={<>{richText(t("library.skills.nameRule"), { command: <SlashCommand /> })}</>}
        >
          <TextField
            size="lg"
            placeholder={t("library.skills.eGDeployChecklist")}
            value={draft.name}
            onValueChange={(name) => change({ name })}
          />
        </Field>
        <Field label={t("library.skills.whenShouldAgentUse")}>
          <TextArea
            rows={2}
            placeholder={t("library.skills.shortDescriptionSituationApplies")}
            value={draft.description}
            onChange={({ target }) => change({ description: target.value })}
          />
        </Field>
        <Field label={t("library.skills.instructions")}>
          <TextArea
            mono
            rows={10}
            className="max-h-[40vh]"
            placeholder={t("library.skills.fullStepsAgentShould")}
            value={draft.instructions}
            onChange={({ target }) => change({ instructions: target.value })}
          />
        </Field>
      </div>
    </Dialog>
  );
}
