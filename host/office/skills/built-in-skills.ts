/*
 * Reads the skill files that come with the application, on the first call, and returns the same
 * list from memory afterwards.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { applicationFolder } from "#host/core/project-files.ts";
import { parseSkillFile, type SkillFields } from "./skill-file.ts";

const folder = join(applicationFolder, "host", "office", "skills", "built-in");
const fileNames = ["document-visual-design.md", "docx.md", "pptx.md", "xlsx.md"];

let skills: SkillFields[] | undefined;

/** The skills that ship with the application. */
export function builtInSkills(): readonly SkillFields[] {
  // If a file can't be read or parsed, nothing is stored, and the next call tries again.
  skills ??= fileNames.map((name) =>
    parseSkillFile(readFileSync(join(folder, name), "utf8"), name),
  );
  return skills;
}
