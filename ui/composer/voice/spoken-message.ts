import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { parseMessageBlocks } from "#bridge/shared/response-tags/parser.ts";
import { phrase } from "#ui/base/translations/translator.ts";

const replacements: [RegExp, string][] = [
  [/`([^`]+)`/g, "$1"],
  [/!\[[^\][]*\]\([^)]*\)/g, ""],
  [/\[([^\][]+)\]\([^)]*\)/g, "$1"],
  [/^ {0,3}#{1,6} +/gm, ""],
  [/^[ \t]*[-*+] +/gm, ""],
  [/^[ \t]*\d+[.)] +/gm, ""],
  [/[>*_~]/g, ""],
  [/\s+/g, " "],
];

/** The words of a Markdown text, without its marks and its code. */
function markdownToSpeech(markdown: string): string {
  const codeOmitted = ` ${String(phrase("home:shared.messages.codeOmitted"))} `;
  const words = markdown.replaceAll(/```.*?```/gs, codeOmitted);
  return replacements.reduce((text, [mark, by]) => text.replace(mark, by), words).trim();
}

/**
 * What of an answer is read aloud: its last words, which tell the outcome. What stands before its
 * tags only accompanied the work.
 */
export function spokenTextOfMessage(text: string, maxLength: number): string {
  const last = parseMessageBlocks(text).findLast(
    ({ kind, content }) => kind === "markdown" && markdownToSpeech(content) !== "",
  );
  const words = markdownToSpeech(last?.content ?? "");
  if (words.length <= maxLength) return words;
  const start = words.slice(0, maxLength);
  return /^.*[.!?](?=\s)/s.exec(start)?.[0] ?? start;
}

export const lastAssistantMessage = (messages: readonly ChatMessage[]): ChatMessage | undefined =>
  messages.findLast(({ role }) => role === "assistant");
