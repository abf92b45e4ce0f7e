import { skillSlug } from "#bridge/shared/skill-slug.ts";
import { createLogger } from "#host/base/logging.ts";
import { listSkills } from "#host/office/skills/store.ts";
import { slashReference } from "./library-prompts.ts";

const logger = createLogger("chat_stream_handlers");

/** What to append to a prompt so that the model loads each skill that it calls by "/<name>". */
export function describeSkillReferences(text: string): string {
  const slugs = new Set(Array.from(text.matchAll(slashReference), ([word]) => skillSlug(word)));
  if (slugs.size === 0) return "";
  try {
    const skills = listSkills();
    const lines = [...slugs]
      .flatMap((slug) => skills.find(({ name }) => skillSlug(name) === slug) ?? [])
      .map(
        ({ name, description }) =>
          `Skill reference: "${name}" — ${description}. Call read_skill("${name}") to load it if relevant.`,
      );
    return lines.length > 0 ? `\n\n${lines.join("\n")}` : "";
  } catch (error) {
    logger.error("Failed to annotate skill references:", error);
    return "";
  }
}
