// The host announces every change of a skill, so nothing here refreshes the list.
import { useMutation } from "@tanstack/react-query";
import type { Skill } from "#bridge/contracts/skill.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

export type SkillDraft = Omit<Skill, "updatedAt">;

const reportFailure = (fallback: string) => (error: unknown) =>
  showError(error instanceof Error ? error.message : fallback);

/** Changes `edited`, or creates a skill when there is none. */
export function useSaveSkill(edited: Skill | undefined) {
  return useMutation({
    mutationFn: (draft: SkillDraft) =>
      edited
        ? ipcClient.skill.updateSkill({ ...draft, name: edited.name, newName: draft.name })
        : ipcClient.skill.createSkill(draft),
    onSuccess: () => showSuccess(edited ? "Skill updated" : "Skill created"),
    onError: reportFailure("Failed to save skill"),
  });
}

export function useDeleteSkill() {
  return useMutation({
    mutationFn: (name: string) => ipcClient.skill.deleteSkill(name),
    onSuccess: () => showSuccess("Skill deleted"),
    onError: reportFailure("Failed to delete skill"),
  });
}

export function useOpenSkillsFolder() {
  return useMutation({
    mutationFn: async () => ipcClient.system.showItemInFolder(await ipcClient.skill.getSkillsDir()),
    onError: reportFailure("Failed to open skills folder"),
  });
}
