/*
 * Decides from the saved settings and the environment variables whether a model provider can be
 * used. Vertex and Azure have rules of their own, as a key alone is not enough for them; any other
 * provider needs one key, from either source.
 */
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { PROVIDER_TO_ENV_VAR } from "#bridge/shared/models/providers.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";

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
  // An unknown name and an empty variable both count as absent.
  const hasVariable = (name: string | undefined) => Boolean(name && envVars[name]);
  switch (providerId) {
    case "vertex":
      // Variables are not consulted for Vertex.
      return Boolean(own?.serviceAccountKey?.value && own.projectId && own.location);
    case "azure":
      // Both values have to come from the same source: a key in the settings and a resource name
      // in the environment don't add up.
      return (
        Boolean(own?.apiKey?.value.trim() && own.resourceName?.trim()) ||
        (hasVariable("AZURE_API_KEY") && hasVariable("AZURE_RESOURCE_NAME"))
      );
    default:
      return (
        Boolean(own?.apiKey?.value) ||
        hasVariable(PROVIDER_TO_ENV_VAR[providerId]) ||
        hasVariable(providerData?.find(({ id }) => id === providerId)?.envVarName)
      );
  }
}
