import { existsSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join, parse } from "node:path";
import type { Skill } from "#bridge/contracts/skill.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { skillSlug } from "#bridge/shared/skill-slug.ts";
import { createLogger } from "#host/base/logging.ts";
import { decodeText } from "#host/base/text-encoding.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { db, skills as oldSkillsTable } from "#host/core/database/index.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { builtInSkills } from "./built-in-skills.ts";
import {
  isSkillFile,
  parseSkillFile,
  type SkillFields,
  skillFileName,
  skillFileText,
  storedSkillName,
} from "./skill-file.ts";

/** A file that was made by hand may have any name, so each skill remembers its own. */
export interface StoredSkill {
  skill: Skill & SkillFields;
  path: string;
}

const logger = createLogger("skill-store");
let isMigrationTried = false;

export const skillsDir = (): string => join(getUserDataPath(), "skills");

export const skillPath = (name: string): string => join(skillsDir(), skillFileName(name));

/** Newest first. Users edit these files by hand, so nothing is cached. */
export function readSkillsFolder(): StoredSkill[] {
  const folder = skillsDir();
  mkdirSync(folder, { recursive: true });
  migrateSkillsTableToFiles();
  writeMissingSkills(builtInSkills());
  const skills = readdirSync(folder)
    .filter(isSkillFile)
    .flatMap((fileName) => readSkill(folder, fileName) ?? [])
    .toSorted((a, b) => Number(b.skill.updatedAt) - Number(a.skill.updatedAt));
  return skills.map((stored) => withOwnName(stored, skills));
}

export const isSameName = (a: string, b: string): boolean =>
  storedSkillName(a).toLowerCase() === storedSkillName(b).toLowerCase();

/**
 * Skills are changed and deleted by their names, and a file that was copied or downloaded may have that of
 * another one.
 */
function withOwnName(stored: StoredSkill, all: readonly StoredSkill[]): StoredSkill {
  const { skill, path } = stored;
  const namesakes = all.filter((other) => isSameName(other.skill.name, skill.name));
  const owner = namesakes.find((each) => each.path === skillPath(each.skill.name)) ?? namesakes[0];
  if (owner === stored) return stored;
  return { path, skill: { ...skill, name: `${skill.name} (${parse(path).name})` } };
}

/** One stray file must not take all other skills with it. */
function readSkill(folder: string, fileName: string): StoredSkill | null {
  const path = join(folder, fileName);
  try {
    const text = decodeText(readFileSync(path))?.text;
    if (text === undefined) throw new Error("It is no text.");
    const fields = parseSkillFile(text, fileName);
    return { skill: { ...fields, updatedAt: statSync(path).mtime }, path };
  } catch (error) {
    logger.warn(`Skipped ${fileName}: ${errorMessage(error)}`);
    return null;
  }
}

function writeMissingSkills(skills: readonly SkillFields[]): void {
  for (const skill of skills) {
    const path = skillPath(skill.name);
    if (!existsSync(path)) writeWholeFileSync(path, skillFileText(skill));
  }
}

/** Older versions kept skills in the database. A file never loses to a row, nor a row to another. */
function migrateSkillsTableToFiles(): void {
  if (isMigrationTried) return;
  isMigrationTried = true;
  try {
    const findTable = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'skills'";
    if (!db.$client.prepare(findTable).get()) return;
    const rows = db.select().from(oldSkillsTable).all();
    for (const row of rows) writeSkillOfTable(row);
    db.$client.exec("DROP TABLE skills");
    logger.info(`Migrated ${rows.length} skill(s) from DB to files and dropped the skills table.`);
  } catch (error) {
    logger.warn(`Skill migration skipped: ${errorMessage(error)}`);
  }
}

/** Names that differ only in signs, or are in other scripts, want the same file. */
function writeSkillOfTable(skill: SkillFields): void {
  const base = skillSlug(skill.name) || "skill";
  for (let number = 1; ; number++) {
    const fileName = `${base}${number > 1 ? `-${number}` : ""}.md`;
    const path = join(skillsDir(), fileName);
    if (!existsSync(path)) return writeWholeFileSync(path, skillFileText(skill));
    if (readSkill(skillsDir(), fileName)?.skill.name === storedSkillName(skill.name)) return;
  }
}
