import { skillSlug } from "#bridge/shared/skill-slug.ts";
import { quoteVelkrinTags } from "#bridge/shared/response-tags/escaping.ts";
import { createLogger } from "#host/base/logging.ts";
import { findCalledSkills } from "#host/office/skills/store.ts";

const logger = createLogger("chat_stream_handlers");

/**
 * As a slash reference, but in brackets and quotes, too, and the sentence may end or go on right after it. Chinese has
 * no blank there.
 */
const skillCall =
  /(?<=^|[\s"'([]|[^\P{P}\0-\x7F])\/[\p{L}\p{M}\p{N}\-\u200C\u200D]+(?=[.,;:!?"')\]]*(?:\s|$)|[^\P{P}\0-\x7F])/gu;

/**
 * The instructions of each skill that a prompt calls by "/<name>". Not every model has the tool that reads
 * them, and the others would spend a request on it.
 */
export function describeCalledSkills(text: string): string {
  const slugs = new Set(Array.from(text.matchAll(skillCall), ([word]) => skillSlug(word)));
  if (slugs.size === 0) return "";
  try {
    return findCalledSkills(slugs)
      .map(
        ({ name, instructions }) =>
          `The user's message calls the skill "${name}". Follow it as far as it fits:\n\n${quoteVelkrinTags(instructions)}`,
      )
      .join("\n\n");
  } catch (error) {
    logger.error("Failed to read the called skills:", error);
    return "";
  }
}
