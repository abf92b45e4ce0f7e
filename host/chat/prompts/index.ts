/** The system prompts. Their wording is in `texts/`; the code here only chooses and joins. */
import { promptText } from "./text.ts";

export { buildDatabasePrompt } from "./database-prompt.ts";
export type { SystemPromptOptions } from "./options.ts";
export { buildSecurityReviewPrompt, getThemePrompt, readAiRules } from "./project-texts.ts";
export { buildSystemPrompt } from "./system-prompt.ts";

/** For the first turn of a chat that continues another one. */
export const chatSummaryPrompt = () => promptText("tasks/chat-summary");

/** For the summary that stands in for the older messages of a long chat. */
export const compactionSummaryPrompt = () => promptText("tasks/compaction-summary");
