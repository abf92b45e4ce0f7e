import type { JSONObject } from "@ai-sdk/provider";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";

/** In tokens; -1 leaves the budget to the provider. */
const thinkingBudgets: Readonly<Record<string, number>> = {
  minimal: 0,
  low: 1000,
  medium: 4000,
  high: -1,
};

const adaptiveThinking = { type: "adaptive", display: "summarized" };

function thinkingBudgetFor(effortLevel: string): number {
  return thinkingBudgets[effortLevel] ?? 4000;
}

export function anthropicThinkingOptions({ effortLevel }: ResolvedModelSelection): JSONObject {
  return { thinking: adaptiveThinking, effort: effortLevel, sendReasoning: true };
}

/** Returns nothing for models that cannot think, and for other makers' models on Vertex. */
export function geminiThinkingOptions({
  name,
  effortLevel,
}: ResolvedModelSelection): JSONObject | undefined {
  if (!name.startsWith("gemini") || name.includes("flash-lite") || name.includes("/")) {
    return undefined;
  }
  const amount = name.startsWith("gemini-3")
    ? { thinkingLevel: effortLevel }
    : { thinkingBudget: thinkingBudgetFor(effortLevel) };
  return {
    thinkingConfig: { includeThoughts: true, ...(effortLevel in thinkingBudgets && amount) },
  };
}

/** The fields that ask for reasoning in the body of a request to the gateway. */
export function gatewayReasoningOptions(
  providerId: string | undefined,
  settings: Pick<UserSettings, "selectedChatMode">,
  { effortLevel: effort }: ResolvedModelSelection,
): JSONObject {
  switch (providerId) {
    case "openai":
      return settings.selectedChatMode === "local-agent"
        ? {
            reasoning: { summary: "detailed", effort },
            include: ["reasoning.encrypted_content"],
            store: false,
          }
        : { reasoning_effort: effort };
    case "anthropic":
      return { thinking: adaptiveThinking, output_config: { effort } };
    case "google":
    case "vertex":
      return {
        thinking: {
          type: "enabled",
          include_thoughts: true,
          budget_tokens: thinkingBudgetFor(effort),
        },
      };
    default:
      return {};
  }
}
