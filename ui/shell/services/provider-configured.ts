import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";

/** The environment variables that may hold the key of a built-in provider. */
const keyVariables: Readonly<Record<string, string>> = {
  openai: "OPENAI_API_KEY",
  anthropic: "ANTHROPIC_API_KEY",
  google: "GEMINI_API_KEY",
  openrouter: "OPENROUTER_API_KEY",
  azure: "AZURE_API_KEY",
  xai: "XAI_API_KEY",
  bedrock: "AWS_BEARER_TOKEN_BEDROCK",
  minimax: "MINIMAX_API_KEY",
};

interface ProviderFacts {
  settings: Pick<UserSettings, "providerSettings"> | null;
  envVars: Readonly<Record<string, string | undefined>>;
  providerData: readonly LanguageModelProvider[] | undefined;
  /** While the facts are incomplete, no provider counts. */
  isLoading: boolean;
}

/** True when a model provider has all that a request to it needs. */
export function isProviderConfigured(
  providerId: string,
  { settings, envVars, providerData, isLoading }: ProviderFacts,
): boolean {
  if (isLoading) return false;
  const own = settings?.providerSettings[providerId];
  const hasVariable = (name: string | undefined) => Boolean(name && envVars[name]);
  switch (providerId) {
    case "vertex":
      return Boolean(own?.serviceAccountKey?.value && own.projectId && own.location);
    case "azure":
      return (
        Boolean(own?.apiKey?.value.trim() && own.resourceName?.trim()) ||
        (hasVariable("AZURE_API_KEY") && hasVariable("AZURE_RESOURCE_NAME"))
      );
    default:
      return (
        Boolean(own?.apiKey?.value) ||
        hasVariable(keyVariables[providerId]) ||
        hasVariable(providerData?.find(({ id }) => id === providerId)?.envVarName)
      );
  }
}
