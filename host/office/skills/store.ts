// Every operation is synchronous, so that two never interleave.
import { existsSync, rmSync } from "node:fs";
import { basename } from "node:path";
import type { Skill } from "#bridge/contracts/skill.ts";
import { conflictError, ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { skillSlug } from "#bridge/shared/skill-slug.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { type SkillFields, skillFileText } from "./skill-file.ts";
import { isSameName, readSkillsFolder, skillPath, type StoredSkill } from "./skills-folder.ts";

/** Newest first. */
export const listSkills = (): Skill[] => readSkillsFolder().map(({ skill }) => skill);

/** Ignores case and surrounding blanks. */
export const findSkillByName = (name: string): Skill | null => findStored(name)?.skill ?? null;

/**
 * Those that a prompt calls by these slugs. A skill also listens to its former names, and to that of its
 * file: older versions left accented letters out of both.
 */
export function findCalledSkills(slugs: Iterable<string>): Skill[] {
  const stored = readSkillsFolder();
  const find = (slug: string) =>
    stored.find(({ skill }) => skillSlug(skill.name) === slug) ??
    stored.find(({ path }) => basename(path) === `${slug}.md`) ??
    stored.find(({ skill }) => skill.formerSlugs?.includes(slug));
  return [...new Set(Array.from(slugs, find))].flatMap((found) => found?.skill ?? []);
}

export const getSkill = (name: string): Skill => getStored(name).skill;

export function createSkill(fields: SkillFields): Skill {
  writeWholeFileSync(freePathFor(fields.name), skillFileText(fields));
  return getSkill(fields.name);
}

/** What is absent from the changes stays as it is. */
export function updateSkill(name: string, changes: Partial<SkillFields>): Skill {
  const { skill, path: oldPath } = getStored(name);
  const { name: newName = skill.name } = changes;
  const isRenamed = !isSameName(newName, skill.name);
  const formerSlugs = new Set(skill.formerSlugs);
  if (isRenamed) formerSlugs.add(skillSlug(skill.name));
  const fields = {
    name: newName,
    description: changes.description ?? skill.description,
    instructions: changes.instructions ?? skill.instructions,
    formerSlugs: [...formerSlugs],
  };
  const path = isRenamed ? freePathFor(newName, oldPath) : oldPath;
  writeWholeFileSync(path, skillFileText(fields));
  if (path !== oldPath) rmSync(oldPath, { force: true });
  return getSkill(fields.name);
}

/** Returns whether there was such a skill. A built-in one comes back at the next listing. */
export function deleteSkill(name: string): boolean {
  const stored = findStored(name);
  if (stored) rmSync(stored.path, { force: true });
  return stored !== undefined;
}

function findStored(name: string): StoredSkill | undefined {
  return readSkillsFolder().find(({ skill }) => isSameName(skill.name, name));
}

function getStored(name: string): StoredSkill {
  const stored = findStored(name);
  if (!stored) throw new VelkrinStudioError("Skill not found", ErrorKind.NotFound);
  return stored;
}

/** The file for a new name. Refuses a name that would overwrite or hide another skill. */
function freePathFor(name: string, ownPath?: string): string {
  const slug = skillSlug(name);
  if (!slug)
    throw new VelkrinStudioError(
      "Skill name must contain at least one letter or number.",
      ErrorKind.Validation,
    );
  const rival = readSkillsFolder().find(
    ({ skill, path }) => path !== ownPath && skillSlug(skill.name) === slug,
  )?.skill;
  if (rival) {
    const taken = isSameName(rival.name, name) ? name.trim() : rival.name;
    throw conflictError(`A skill named "${taken}" already exists — use update instead.`);
  }
  const path = skillPath(name);
  if (path !== ownPath && existsSync(path))
    throw conflictError(`The skills folder already has a file named "${slug}.md".`);
  return path;
}
