import type { LanguageModelV4 } from "@ai-sdk/provider";

export interface ModelClient {
  model: LanguageModelV4;
  /** The provider whose options a call gets. */
  builtinProviderId: string;
  supportsCacheControl?: boolean;
  /** Some servers refuse an earlier tool call without the thought that led to it. */
  needsThoughts?: boolean;
  /** Set it to show when a call waits for a busy provider; undefined when it goes on. */
  onWait?: (until: Date | undefined) => void;
}

export interface ModelClientResult {
  modelClient: ModelClient;
  /** True when calls go through the maker's gateway. */
  isEngineEnabled: boolean;
  isSmartContextEnabled?: boolean;
}
