// The host announces every change of a skill, so nothing here refreshes the list.
import { useMutation } from "@tanstack/react-query";
import type { Skill } from "#bridge/contracts/skill.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { changedFields } from "#ui/shared/changed-fields.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * What the user can enter; the time of the last change is not part of it.
 */
export type SkillDraft = Omit<Skill, "updatedAt">;

/**
 * Takes the fallback first and returns the handler for the mutation. A thrown `Error` shows its
 * own message; any other value shows the fallback.
 */
const reportFailure = (fallback: string) => (error: unknown) =>
  showError(error instanceof Error ? error.message : fallback);

/** Changes `edited`, or creates a skill when there is none. */
export function useSaveSkill(edited: Skill | undefined) {
  const { t } = useTranslator("home");
  return useMutation({
    mutationFn: (draft: SkillDraft) => {
      if (!edited) return ipcClient.skill.createSkill(draft);
      // Only changed fields are sent, so an edit leaves the others as the host has them. The name
      // is taken out because the old one must address the skill: renaming "deploy" to "ship" sends
      // `name` "deploy" and `newName` "ship". With the name unchanged, `newName` is undefined.
      const { name: newName, ...changes } = changedFields(edited, draft);
      return ipcClient.skill.updateSkill({ ...changes, name: edited.name, newName });
    },
    onSuccess: () =>
      showSuccess(edited ? t("library.skills.skillUpdated") : t("library.skills.skillCreated")),
    onError: reportFailure(t("library.skills.failedSaveSkill")),
  });
}

export function useDeleteSkill() {
  const { t } = useTranslator("home");
  return useMutation({
    mutationFn: (name: string) => ipcClient.skill.deleteSkill(name),
    onSuccess: () => showSuccess(t("library.skills.skillDeleted")),
    onError: reportFailure(t("library.skills.failedDeleteSkill")),
  });
}

export function useOpenSkillsFolder() {
  const { t } = useTranslator("home");
  return useMutation({
    // The folder's path is fetched first; a failure in either step ends in the same error toast.
    mutationFn: async () => ipcClient.system.showItemInFolder(await ipcClient.skill.getSkillsDir()),
    onError: reportFailure(t("library.skills.failedOpenSkillsFolder")),
  });
}
