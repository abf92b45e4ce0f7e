/*
 * Connects the skill requests of the windows to the skill store, which does the actual work.
 */
import { skillContracts } from "#bridge/contracts/skill.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { skillsDir } from "./skills-folder.ts";
import { createSkill, deleteSkill, getSkill, listSkills, updateSkill } from "./store.ts";

export function registerSkillHandlers(): void {
  registerContractHandler(skillContracts.listSkills, () => ({ skills: listSkills() }));
  registerContractHandler(skillContracts.getSkillsDir, () => skillsDir());
  registerContractHandler(skillContracts.getSkill, (_event, name) => getSkill(name));
  registerContractHandler(skillContracts.createSkill, (_event, fields) => createSkill(fields));
  // The old name finds the skill, and newName travels as the name among the changes. Without a
  // newName, that field is undefined.
  registerContractHandler(skillContracts.updateSkill, (_event, { name, newName, ...changes }) =>
    updateSkill(name, { ...changes, name: newName }),
  );
  // The void drops whatever deleteSkill returns, so the answer carries no value.
  registerContractHandler(skillContracts.deleteSkill, (_event, name) => void deleteSkill(name));
}
