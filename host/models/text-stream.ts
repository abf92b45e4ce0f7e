import type { FinishReason, Output, ToolCallRepairFunction, ToolSet } from "ai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";

const logger = createLogger("stream_text_utils");

/**
 * The `output` of a streaming text call. The default one compares and reports the whole text after
 * every delta, which takes quadratic time; this one reports only its length.
 */
export function lengthOnlyTextOutput(): Output.Output<string, number, never> {
  return {
    name: "text",
    responseFormat: Promise.resolve({ type: "text" }),
    parseCompleteOutput: async ({ text }) => text,
    parsePartialOutput: async ({ text }) => ({ partial: text.length }),
    createElementStreamTransform: () => undefined,
  };
}

/**
 * Taking a stream from a `streamText` result leaves a second branch in it, which would keep every
 * part. Call this after taking the stream; the result offers no further stream afterwards.
 */
export function cancelOrphanedStreamBranch(result: object): void {
  if (!("baseStream" in result) || !(result.baseStream instanceof ReadableStream)) return;
  result.baseStream.cancel().catch((error: unknown) => {
    logger.warn("Failed to cancel the unread stream branch", error);
  });
}

/** What a tool has returned, or why it failed; undefined for other parts. */
export function toolOutputOf(part: { type: string; output?: unknown; error?: unknown }): unknown {
  // The library puts the name of its class before what it says.
  if (part.type === "tool-error") return errorMessage(part.error).replace(/^AI_\w+: /, "");
  return part.type === "tool-result" ? part.output : undefined;
}

/**
 * Why an answer is incomplete although its stream reported no error; undefined for a whole one.
 * Most libraries end normally when the connection closes early, or when a proxy sends a web page.
 */
export function describeEarlyEnd(finish: {
  finishReason: FinishReason;
  rawFinishReason: string | undefined;
}): string | undefined {
  const { finishReason, rawFinishReason } = finish;
  const reason = rawFinishReason ? ` (${rawFinishReason})` : "";
  switch (finishReason) {
    case "length":
      return "The model reached its output limit before it finished the answer.";
    case "content-filter":
      return `The provider's content filter stopped the answer${reason}.`;
    case "error":
      return `The model could not finish the answer${reason}.`;
    case "interrupted":
      return "The provider ended the answer before it was finished.";
    default:
      return undefined;
  }
}

const howToWriteLess = (toolName: string) =>
  toolName === "write_file"
    ? "Write smaller files, or add the rest with search_replace."
    : "Call it again with less text.";

/**
 * For a call whose input is no JSON. The library would send the whole input back with the reason,
 * which says nothing of the model's output limit. The input itself is never guessed.
 */
export const explainBrokenToolCall: ToolCallRepairFunction<ToolSet> = async ({
  toolCall: { input, toolName },
  error,
}) => {
  if (errorMessage(error.cause).includes("JSON"))
    error.message = input.trimEnd().endsWith("}")
      ? `The input of ${toolName} is no valid JSON, so nothing was done. Check its quotes and backslashes.`
      : `Your output limit was reached, so ${toolName} has done nothing. ${howToWriteLess(toolName)}`;
  return null;
};
