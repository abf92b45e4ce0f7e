import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { parseMessageBlocks } from "#bridge/shared/response-tags/parser.ts";

const replacements: [RegExp, string][] = [
  [/```.*?```/gs, " Code omitted. "],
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
  return replacements.reduce((text, [mark, by]) => text.replace(mark, by), markdown).trim();
}

/** What of an answer is read aloud: its prose, and nothing of its tags. */
export function spokenTextOfMessage(text: string): string {
  const prose = parseMessageBlocks(text).filter(({ kind }) => kind === "markdown");
  return markdownToSpeech(prose.map(({ content }) => content).join(" "));
}

export const lastAssistantMessage = (messages: readonly ChatMessage[]): ChatMessage | undefined =>
  messages.findLast(({ role }) => role === "assistant");
