import type { Skill } from "#bridge/contracts/skill.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { skillSlug } from "#bridge/shared/skill-slug.ts";

export interface SkillFields extends Omit<Skill, "updatedAt"> {
  /** The slugs of the names that it had: a scheduled task still calls it by the one that it knows. */
  formerSlugs?: string[];
}

const fence = "---";
const extension = /\.md$/i;

export const isSkillFile = (fileName: string): boolean => extension.test(fileName);

export const skillFileName = (name: string): string => `${skillSlug(name)}.md`;

/** A line break in a name would end its line of the front matter. */
export const storedSkillName = (name: string): string => name.trim().replaceAll(/[\r\n]+/g, " ");

export function skillFileText(fields: SkillFields): string {
  const { name, description, instructions, formerSlugs = [] } = fields;
  return [
    fence,
    `name: ${storedSkillName(name)}`,
    `description: ${description.replaceAll(/\s+/g, " ").trim()}`,
    ...(formerSlugs.length > 0 ? [`formerly: ${formerSlugs.join(" ")}`] : []),
    fence,
    "",
    `${instructions.trim()}\n`,
  ].join("\n");
}

/** A long value, as other programs write it: a sign after the colon, and then indented lines. */
const foldedValue = /(?<=:[ \t]*)[>|][+-]?[ \t]*((?:\n+[ \t]+.*)+)/g;

/** The front matter is not YAML: values are taken literally, quotes included. */
export function parseSkillFile(text: string, fileName: string): SkillFields {
  const invalid = (reason: string) =>
    new VelkrinStudioError(`Invalid skill file "${fileName}": ${reason}.`, ErrorKind.Validation);
  const lines = text.split(/\r?\n/);
  if (lines[0]?.trim() !== fence) throw invalid("missing frontmatter");
  const end = lines.indexOf(fence, 1);
  if (end < 0) throw invalid("unterminated frontmatter");

  const values = new Map<string, string>();
  const front = lines
    .slice(1, end)
    .join("\n")
    .replaceAll(foldedValue, (_, value: string) => value.replaceAll(/\s+/g, " "));
  for (const line of front.split("\n")) {
    const colon = line.indexOf(":");
    if (colon >= 0) values.set(line.slice(0, colon).trim(), line.slice(colon + 1).trim());
  }
  const body = lines.slice(end + 1).join("\n");
  return {
    name: values.get("name") || skillSlug(fileName.replace(extension, "")),
    description: values.get("description") ?? "",
    instructions: body.trim(),
    formerSlugs: values.get("formerly")?.split(" "),
  };
}
