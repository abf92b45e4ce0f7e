// The parts of a prompt that come from the app rather than from the mode.
import { eq } from "drizzle-orm";
import { aiRulesName } from "#host/apps/ai-rules.ts";
import { builtInThemes } from "#host/apps/built-in-themes.ts";
import { findTextForPrompt } from "#host/apps/files/bounded-reader.ts";
import { createLogger } from "#host/base/logging.ts";
import { customThemes, db } from "#host/core/database/index.ts";
import { joinSections, promptText } from "./text.ts";

const themeLogger = createLogger("theme_utils");

const customThemePrefix = "custom:";

/** Where projects of others keep their rules. Mostly they repeat or name each other. */
const otherRules = ["AGENTS.md", "CLAUDE.md", "GEMINI.md", ".github/copilot-instructions.md"];

/** In characters. No model could read more with each prompt, and all of them would fail. */
const longestRules = 100_000;

async function findRules(projectFolder: string, name: string): Promise<string | null> {
  const text = await findTextForPrompt(projectFolder, name);
  if (!text || text.length <= longestRules) return text;
  return `${text.slice(0, longestRules).toWellFormed()}\n\n[The rest of ${name} is left out, since it is too long.]`;
}

export async function readAiRules(projectFolder: string): Promise<string> {
  const own = await findRules(projectFolder, aiRulesName);
  for (const name of otherRules) {
    const text = await findRules(projectFolder, name);
    if (text?.trim()) return joinSections(own?.trim(), `From \`${name}\`:\n\n${text}`);
  }
  return own ?? promptText("notes/default-tech-stack");
}

/** Empty without a theme, and for one that no longer exists. */
export function getThemePrompt(themeId: string | null | undefined): string {
  if (!themeId?.startsWith(customThemePrefix)) {
    return builtInThemes.find(({ id }) => id === themeId)?.prompt ?? "";
  }
  const rowId = Number.parseInt(themeId.slice(customThemePrefix.length), 10);
  if (Number.isNaN(rowId)) {
    themeLogger.warn(`Invalid custom theme ID: ${themeId}`);
    return "";
  }
  const theme = db.select().from(customThemes).where(eq(customThemes.id, rowId)).get();
  if (theme) return `<theme>\n${theme.prompt}\n</theme>`;
  themeLogger.warn(`Custom theme not found: ${themeId}`);
  return "";
}

/** Takes the place of the mode's prompt, and carries the app's own `SECURITY_RULES.md`. */
export async function buildSecurityReviewPrompt(projectFolder: string): Promise<string> {
  const rules = (await findTextForPrompt(projectFolder, "SECURITY_RULES.md")) ?? "";
  return promptText("tasks/security-review", { SECURITY_RULES: rules.trim() && rules });
}
