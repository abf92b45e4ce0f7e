import type { LanguageModelV4 } from "@ai-sdk/provider";

export interface ModelClient {
  model: LanguageModelV4;
  /** The provider whose options a call gets. */
  builtinProviderId: string;
  /** The key of the provider options under which this client looks for the reasoning effort. */
  reasoningEffortProviderId?: string;
  supportsCacheControl?: boolean;
  /** Some servers refuse an earlier tool call without the thought that led to it. */
  needsThoughts?: boolean;
}

export interface ModelClientResult {
  modelClient: ModelClient;
  /** True when calls go through the maker's gateway. */
  isEngineEnabled: boolean;
  isSmartContextEnabled?: boolean;
}
