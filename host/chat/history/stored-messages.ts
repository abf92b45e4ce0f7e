/*
 * Turns the messages of a model run into a form that can be stored and sent again. The repair
 * builds the list anew: each answer keeps only calls that have a result, is cleaned of provider
 * leftovers, and is followed by one tool message with those results. What remains is wrapped with
 * a version mark, unless it is empty or too long to store.
 */
import type { AssistantModelMessage, ModelMessage, ToolResultPart } from "ai";
import type { SharedV4ProviderOptions } from "@ai-sdk/provider";
import { isRecord } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import type { MessageRow } from "#host/core/database/index.ts";

const logger = createLogger("ai_messages_utils");

const AI_MESSAGES_SDK_VERSION = "ai@v6";
const maxStoredLength = 10_000_000;

type AssistantPart = Exclude<AssistantModelMessage["content"], string>[number];

/** The model's own form of messages, for `messages.ai_messages_json`; undefined when none fits. */
export function buildAiMessagesJson(
  modelMessages: ModelMessage[],
): NonNullable<MessageRow["aiMessagesJson"]> | undefined {
  const stored = {
    messages: repairToolCallPairs(modelMessages),
    sdkVersion: AI_MESSAGES_SDK_VERSION,
  };
  if (stored.messages.length === 0) return undefined;
  const { length } = JSON.stringify(stored);
  if (length <= maxStoredLength) return stored;
  logger.warn(`ai_messages_json too large (${length} bytes), skipping save`);
  return undefined;
}

/** Providers refuse a conversation unless every tool call is directly followed by its result. */
export function repairToolCallPairs(messages: ModelMessage[]): ModelMessage[] {
  return messages.flatMap((message, index): ModelMessage[] => {
    // The results are not lost here: the answer that made the calls looks them up among the
    // messages after it. A result that no call asks for disappears.
    if (message.role === "tool") return [];
    if (message.role !== "assistant" || typeof message.content === "string") return [message];

    const offered = resultsUntilNextAnswer(messages.slice(index + 1));
    const results: ToolResultPart[] = [];
    const answered = message.content.filter((part) => {
      if (part.type !== "tool-call") return true;
      // `results` grows in the order of the calls, whatever order the results came in.
      const result = offered.find(({ toolCallId }) => toolCallId === part.toolCallId);
      if (result) results.push(result);
      return result !== undefined;
    });
    const content = sanitizeAssistantParts(answered);
    // Empty only when no call was answered, since an answered call survives the cleaning. So no
    // result is dropped along with the answer.
    if (content.length === 0) return [];
    const answer = { ...message, content };
    return results.length > 0 ? [answer, { role: "tool", content: results }] : [answer];
  });
}

/**
 * A user message in between does not end the search, only the next answer does.
 */
function resultsUntilNextAnswer(following: ModelMessage[]): ToolResultPart[] {
  const end = following.findIndex(({ role }) => role === "assistant");
  return (end < 0 ? following : following.slice(0, end))
    .flatMap((message) => (message.role === "tool" ? message.content : []))
    .filter((part) => part.type === "tool-result");
}

/** Drops what a provider would refuse later: reasoning that led to nothing, and expired ids. */
function sanitizeAssistantParts(parts: AssistantPart[]): AssistantPart[] {
  // Reasoning, text, reasoning keeps the first two parts. Reasoning alone gives index -1, so
  // nothing is kept. The unanswered calls must be gone by now, or reasoning that led only to them
  // would stay.
  return parts.slice(0, parts.findLastIndex(({ type }) => type !== "reasoning") + 1).map((part) => {
    // A copy, because the fields below are deleted and replaced, and the caller still holds the
    // part.
    const copy: AssistantPart & ProviderFields = { ...part };
    for (const field of ["providerOptions", "providerMetadata"] as const) {
      const fields = withoutItemIds(copy[field] ?? {});
      if (Object.keys(fields).length > 0) copy[field] = fields;
      else delete copy[field];
    }
    if (copy.type === "tool-call" && !isRecord(copy.input)) copy.input = {};
    return copy;
  });
}

type ProviderFields = Partial<
  Record<"providerOptions" | "providerMetadata", SharedV4ProviderOptions>
>;

function withoutItemIds(byProvider: SharedV4ProviderOptions): SharedV4ProviderOptions {
  const entries = Object.entries(byProvider).flatMap(([provider, fields]) => {
    if (provider !== "openai" && provider !== "azure") return [[provider, fields] as const];
    const { itemId: _, ...rest } = fields;
    // A provider whose only field was `itemId` goes entirely, so that the caller can delete
    // options that have become empty.
    return Object.keys(rest).length > 0 ? [[provider, rest] as const] : [];
  });
  return Object.fromEntries(entries);
}
