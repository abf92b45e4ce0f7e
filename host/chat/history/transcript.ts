import { nameAttachments, splitPrompt } from "#bridge/shared/response-tags/attachment-tags.ts";
import type { MessageRow } from "#host/core/database/index.ts";
import { countTokens } from "#host/models/local/window.ts";
import { readCompactionSummary } from "../compaction/messages.ts";
import { readAnswerSteps } from "./answer-steps.ts";
import { readAnswerTags } from "./answer-tags.ts";
import { hasCutSubAgent } from "./earlier-answer.ts";
import { describeUnreportedCalls } from "./sub-agent-calls.ts";

const maxResultLength = 1000;
const leftOut = "[This answer is left out.]";

/** Tools that read or write texts of files, which the project still holds. */
const fileTools = new Set([
  "read_file",
  "write_file",
  "search_replace",
  "list_files",
  "grep",
  "code_search",
  "explore_code",
  "git_show_file",
]);

type TranscriptMessage = Pick<MessageRow, "role" | "content"> &
  Partial<Pick<MessageRow, "approvalState" | "requestId" | "isCompactionSummary">>;

/**
 * A chat for a model that summarises it: all that the user wrote, and the answers without the texts
 * of files. When this has more than `maxTokens`, a text that takes more than half of them loses its middle.
 * Then the oldest answers are left out, but for the summary of what came before, and the longest texts are
 * cut. Short answers go last: they take hardly any room, and may hold what was decided. The newest answer tells where
 * the work stands.
 */
export function formatTranscript(
  messages: readonly TranscriptMessage[],
  maxTokens = Infinity,
): string {
  const whole = messages.map((message) =>
    message.isCompactionSummary ? readCompactionSummary(message.content) : describeMessage(message),
  );
  const isTooLong = countTokens(whole.join("")) > maxTokens;
  const texts = isTooLong ? whole.map((text) => withoutMiddle(text, maxTokens / 2)) : whole;
  const sizes = texts.map(countTokens);
  let size = sizes.reduce((sum, one) => sum + one, 0);
  const answers = [...texts.keys()].filter(
    (index) =>
      messages[index]?.role === "assistant" &&
      !messages[index].isCompactionSummary &&
      texts[index]!.length > leftOut.length,
  );
  const earlier = answers.slice(0, -1);
  const isShort = (index: number) => sizes[index]! < maxTokens / 100;
  for (const index of [...earlier.filter((one) => !isShort(one)), ...earlier.filter(isShort)]) {
    if (!isTooLong || size <= maxTokens) break;
    size -= sizes[index]!;
    texts[index] = leftOut;
    size += sizes[index] = countTokens(leftOut);
  }
  const limit = isTooLong ? commonLimit(sizes, maxTokens) : Infinity;
  return messages
    .flatMap(({ role }, index) => {
      const text = withoutMiddle(texts[index]!, limit);
      return text === "" ? [] : `<message role="${role}">${text}</message>`;
    })
    .join("\n");
}

/** How many tokens the longest texts may have so that all of them fit. */
function commonLimit(sizes: readonly number[], room: number): number {
  let left = room;
  for (const [index, size] of sizes.toSorted((a, b) => a - b).entries()) {
    const share = Math.floor(left / (sizes.length - index));
    if (size > share) return share;
    left -= size;
  }
  return Infinity;
}

function withoutMiddle(text: string, maxTokens: number): string {
  const share = maxTokens / countTokens(text);
  if (share >= 1) return text;
  const half = Math.floor((text.length * share) / 2);
  const omitted = `\n[${text.length - 2 * half} characters are left out here.]\n`;
  return `${text.slice(0, half)}${omitted}${text.slice(text.length - half)}`.toWellFormed();
}

/** The whole plan was sent only in its own turn. */
export const nameThePlan = (prompt: string): string =>
  prompt.replace(
    /^\/implement-plan=(\S+)$/,
    "Please implement the plan in `.velkrinStudio/plans/$1.md`.",
  );

/** What the user has asked for, for a model that reads of it later. */
export const describePrompt = (content: string): string =>
  nameAttachments(splitPrompt(nameThePlan(content)).written);

/** Without thoughts, and without the texts of files. */
export function describeMessage({ role, content, approvalState, requestId }: TranscriptMessage) {
  if (role !== "assistant") return describePrompt(content);
  const steps = readAnswerSteps(content);
  const lines = steps.flatMap((step) => {
    if (step.type === "thought") return [];
    if (step.type === "text") {
      const verdict = approvalState ?? "undecided";
      const { text, outcomes } = readAnswerTags(step.text, verdict, { writesTags: false });
      return [text, ...outcomes];
    }
    if (step.type === "call") {
      const { content: _, search: __, replace: ___, ...input } = step.input;
      return `[${step.tool} ${JSON.stringify(input)}${step.hasNotBegun ? ", not run" : ""}]`;
    }
    return fileTools.has(step.tool) ? [] : step.output.slice(0, maxResultLength).toWellFormed();
  });
  if (requestId && hasCutSubAgent(steps))
    lines.push(...describeUnreportedCalls({ requestId, content }));
  return lines.filter((line) => line.trim() !== "").join("\n");
}
