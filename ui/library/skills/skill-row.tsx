/*
 * Draws one skill of the list, with buttons to edit and delete it. Editing is left to the parent
 * through `onEdit`, while deletion is handled here behind a confirmation. The row does not remove
 * itself: it goes when the parent renders a list without the skill.
 */
import { Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import type { Skill } from "#bridge/contracts/skill.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDeleteSkill } from "./use-skill-actions.ts";

export function SkillRow({ skill, onEdit }: { skill: Skill; onEdit: () => void }) {
  const { t } = useTranslator("home");
  const deletion = useDeleteSkill();
  const [isConfirming, setConfirming] = useState(false);
  // Closes the confirmation without waiting for the host, so the outcome shows up only as a toast.
  // The name is what identifies the skill to the host.
  const remove = () => {
    setConfirming(false);
    deletion.mutate(skill.name);
  };
  return (
    <li className="flex min-h-setting items-center gap-1 border-b py-3">
      <div className="mr-4 min-w-0 flex-1">
        <h2 className="truncate font-mono font-medium">{skill.name}</h2>
        <p className="line-clamp-2 text-small wrap-anywhere text-2">{skill.description}</p>
      </div>
      <IconButton size="sm" label={t("common:edit")} onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton size="sm" label={t("common:delete")} onClick={() => setConfirming(true)}>
        <Trash2 className="text-danger" />
      </IconButton>
      <ConfirmDialog
        isOpen={isConfirming}
        title={t("library.skills.deleteSkill")}
        message={t("library.skills.deleteActionCannotUndone", { name: skill.name })}
        confirmText={t("common:delete")}
        onConfirm={remove}
        onCancel={() => setConfirming(false)}
      />
    </li>
  );
}
