import type { JSONObject, LanguageModelV4Middleware } from "@ai-sdk/provider";
import type { ResolvedModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";

/** In tokens; -1 leaves the budget to the provider. */
const thinkingBudgets: Readonly<Record<string, number>> = {
  minimal: 0,
  low: 1000,
  medium: 4000,
  high: -1,
};

const budgetFor = (effortLevel: string) => thinkingBudgets[effortLevel] ?? 4000;

const efforts = ["minimal", "low", "medium", "high", "xhigh", "max"] as const;

/** Each client knows which efforts its models take, and sends the nearest one. */
export function withEffort(name: string, effortLevel: string): LanguageModelV4Middleware {
  const reasoning = efforts.find((effort) => effort === effortLevel);
  const thinkingBudget = name.startsWith("gemini-2") ? budgetFor(effortLevel) : undefined;
  return {
    specificationVersion: "v4",
    transformParams: async ({ params }) => ({
      ...params,
      reasoning,
      providerOptions: {
        ...params.providerOptions,
        google: { thinkingConfig: { includeThoughts: true, thinkingBudget } },
        // The client has only an option of its own.
        openrouter: { reasoning: { effort: effortLevel } },
      },
    }),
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
      return {
        thinking: { type: "adaptive", display: "summarized" },
        output_config: { effort },
      };
    case "google":
    case "vertex":
      return {
        thinking: {
          type: "enabled",
          include_thoughts: true,
          budget_tokens: budgetFor(effort),
        },
      };
    default:
      return {};
  }
}
