import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { normalizeApiKey } from "#bridge/shared/models/api-key.ts";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { getShellEnvVar } from "#host/base/login-shell.ts";

/** The provider's key from the settings, else from its variable in the user's login shell. */
export async function findProviderKey(
  { id, name, envVarName }: LanguageModelProvider,
  settings: Pick<UserSettings, "providerSettings">,
): Promise<string | undefined> {
  const saved = normalizeApiKey(settings.providerSettings[id]?.apiKey?.value, name);
  if (saved || !envVarName) return saved;
  return normalizeApiKey(await getShellEnvVar(envVarName), name);
}

/** Like `findProviderKey`, but throws when a cloud provider has no key. */
export async function requireProviderKey(
  ...[provider, settings]: Parameters<typeof findProviderKey>
): Promise<string | undefined> {
  const key = await findProviderKey(provider, settings);
  if (key || provider.type !== "cloud") return key;
  throw validationError(`Add an API key for ${provider.name} in Settings to use its models.`);
}
