/** The environment variable that may hold a provider's key when the settings hold none. */
export const PROVIDER_TO_ENV_VAR: Readonly<Record<string, string>> = {
  openai: "OPENAI_API_KEY",
  anthropic: "ANTHROPIC_API_KEY",
  google: "GEMINI_API_KEY",
  openrouter: "OPENROUTER_API_KEY",
  azure: "AZURE_API_KEY",
  xai: "XAI_API_KEY",
  bedrock: "AWS_BEARER_TOKEN_BEDROCK",
  minimax: "MINIMAX_API_KEY",
};

/** Stands before the id that the user gave a provider of their own. */
export const CUSTOM_PROVIDER_ID_PREFIX = "custom::";

/** What the two fields of such a provider must look like, for the field as for the host. */
export const customProviderPatterns = {
  id: "\\s*\\S+\\s*",
  apiBaseUrl: "\\s*https?://\\S+\\s*",
};

/** How a message to the user names a model. */
export const modelLabel = ({ provider, name }: { provider: string; name: string }): string =>
  `${provider.replace(CUSTOM_PROVIDER_ID_PREFIX, "")}/${name}`;

export function isCustomProviderId(providerId: string): boolean {
  return providerId.startsWith(CUSTOM_PROVIDER_ID_PREFIX);
}

/**
 * On the user's own machine, or a server that he has chosen himself. What he shows to its models, he may want
 * nobody else to read.
 */
export const isOwnProvider = (providerId: string): boolean =>
  isCustomProviderId(providerId) || ["ollama", "lmstudio"].includes(providerId);

interface Model {
  provider: string;
}

/** Whether a model may read, unasked, what the user has said to another one. Without a model, it is the default. */
export const mayReadWordsTo = (other: Model | null | undefined, reader: Model | null | undefined) =>
  !other || !isOwnProvider(other.provider) || reader?.provider === other.provider;
