import { truncateCodePoints } from "#bridge/shared/app-names.ts";
import { sentenceEnd } from "#bridge/shared/sentence-end.ts";
import { writtenPromptOf } from "#bridge/shared/response-tags/attachment-tags.ts";
import { readMediaMentions } from "../mentions/media.ts";
import { removeElements } from "../response-tags/closed-part.ts";

const maxTitleLength = 60;

export function stripThinkingAndProblemReports(text: string): string {
  return removeElements(text, /<think>.*?<\/think>/gs, /<\/think>/g)
    .replace(/<velkrin-studio-problem-report[^>]*>.*?<\/velkrin-studio-problem-report>/gs, "")
    .trim();
}

/** Without examples in its history, a model that only answers questions writes no tags. */
export function stripVelkrinTags(text: string): string {
  const element = /<velkrin-studio-[^>]*>.*?<\/velkrin-studio-[^>]*>/gs;
  return removeElements(text, element, /<\/velkrin-studio-[^<>]*>/g).trim();
}

/** For a title that a model has written: each list of chats fetches it whole. */
export const fitTitle = (title: string): string => title.slice(0, 200).toWellFormed();

/**
 * The first sentence of the prompt that says something ("Great!" does not), cut at a word. Encoded
 * file names make no title.
 */
export function titleFromPrompt(prompt: string): string {
  const line = readMediaMentions(writtenPromptOf(prompt))
    .replace(/(?:\s|`{3,}\w*)+/g, " ")
    .trim();
  const sentences = line.split(sentenceEnd).map((text) => text.trim());
  const sentence = sentences.find((text) => text.split(" ").length > 2) ?? (sentences[0] || line);
  if (sentence.length <= maxTitleLength) return sentence;
  const start = truncateCodePoints(sentence, maxTitleLength - 3);
  return `${start.replace(/ \S*$/, "")}…`;
}

const dates = new Intl.DateTimeFormat("en-GB", { dateStyle: "full", timeStyle: "short" });

/** Models guess the date unless they are told, and with the time when "in an hour" is. */
export const todayIs = (date: Date) => `Today is ${dates.format(date)}.`;
