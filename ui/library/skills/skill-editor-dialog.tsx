import type { Skill } from "#bridge/contracts/skill.ts";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { SlashCommand } from "../slash-command.tsx";
import { useDraft } from "../use-draft.ts";
import { type SkillDraft, useSaveSkill } from "./use-skill-actions.ts";

interface SkillEditorDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The skill to edit; without one the dialog creates a skill. */
  skill?: Skill;
}

const emptySkillDraft: SkillDraft = { name: "", description: "", instructions: "" };

export function SkillEditorDialog({ open, onOpenChange, skill }: SkillEditorDialogProps) {
  const [draft, change] = useDraft<SkillDraft>(skill ?? emptySkillDraft, open);
  const saving = useSaveSkill(skill);
  const saveLabel = skill ? "Save changes" : "Create skill";

  const save = () => {
    const fields = {
      name: draft.name.trim(),
      description: draft.description.trim(),
      instructions: draft.instructions.trim(),
    };
    if (Object.values(fields).includes(""))
      showError("Name, description, and instructions are all required.");
    else saving.mutate(fields, { onSuccess: () => onOpenChange(false) });
  };

  return (
    <Dialog
      size="lg"
      open={open}
      onOpenChange={onOpenChange}
      title={skill ? "Edit skill" : "New skill"}
      description="A name, when to use it, and the full instructions to follow."
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>Cancel</Button>
          <Button variant="ink" busy={saving.isPending} onClick={save}>
            {saving.isPending ? "Saving..." : saveLabel}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <Field
          label="Name"
          description={
            <>
              Lowercase, hyphenated — this is what you type after <SlashCommand /> and what the
              agent calls it by.
            </>
          }
        >
          <TextField
            size="lg"
            placeholder="e.g. deploy-checklist"
            value={draft.name}
            onValueChange={(name) => change({ name })}
          />
        </Field>
        <Field label="When should the agent use this?">
          <TextArea
            rows={2}
            placeholder="A short description of the situation this applies to."
            value={draft.description}
            onChange={({ target }) => change({ description: target.value })}
          />
        </Field>
        <Field label="Instructions">
          <TextArea
            mono
            rows={10}
            className="max-h-[40vh]"
            placeholder="The full steps the agent should follow."
            value={draft.instructions}
            onChange={({ target }) => change({ instructions: target.value })}
          />
        </Field>
      </div>
    </Dialog>
  );
}
