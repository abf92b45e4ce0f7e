/*
 * Answers the requests that only read: providers, models, local servers and environment variables.
 * The lists come from the catalog and local modules; what is added here is two flags on each
 * provider, a refusal of unknown or local ones, and the masking of variables before they are
 * returned.
 */
import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { getShellEnvVar } from "#host/base/login-shell.ts";
import { maskKey } from "#host/core/settings/index.ts";
import { AUTO_ALIAS_IDS } from "../catalog/aliases.ts";
import { getLanguageModelCatalog } from "../catalog/catalog.ts";
import {
  listLanguageModelProviders,
  listLanguageModels,
  listModelsByProvider,
} from "../catalog/lists.ts";
import { fetchOllamaModels, listLmStudioModels } from "../local/lists.ts";
import { canGenerateImages } from "../media/image-model.ts";
import { requireRemoteProvider } from "./checks.ts";

export function registerModelListHandlers(): void {
  registerContractHandler(languageModelContracts.getProviders, async () => {
    const { aliases } = await getLanguageModelCatalog();
    // A provider serves `auto` if at least one of these aliases currently resolves to a model of
    // it.
    const ofAuto = aliases.filter(({ id }) => AUTO_ALIAS_IDS.includes(id));
    return (await listLanguageModelProviders()).map((provider) => ({
      ...provider,
      generatesImages: canGenerateImages(provider),
      servesAuto: ofAuto.some(({ resolvedModel }) => resolvedModel.providerId === provider.id),
    }));
  });
  registerContractHandler(languageModelContracts.getModels, async (_event, { providerId }) => {
    // Called for its refusal alone; the provider it returns is not needed.
    await requireRemoteProvider(providerId, "fetched");
    return listLanguageModels({ providerId });
  });
  registerContractHandler(languageModelContracts.getModelsByProviders, listModelsByProvider);
  registerContractHandler(languageModelContracts.listOllamaModels, fetchOllamaModels);
  registerContractHandler(languageModelContracts.listLmStudioModels, listLmStudioModels);
  registerContractHandler(miscContracts.getEnvVars, readProviderVariables);
}

/** The variables of the user's login shell that can set a provider up, and no others. */
async function readProviderVariables(): Promise<Record<string, string | undefined>> {
  const providers = await listLanguageModelProviders();
  // `?? []` makes `flatMap` leave out a provider without a variable. The last name is not taken
  // from a provider, so it is added by hand.
  const names = [...providers.flatMap(({ envVarName }) => envVarName ?? []), "AZURE_RESOURCE_NAME"];
  const readMasked = async (name: string) => {
    const value = await getShellEnvVar(name);
    // An unset variable stays undefined, so `maskKey` is given only text and the caller can tell
    // set from unset.
    return [name, value && maskKey(value)] as const;
  };
  return Object.fromEntries(await Promise.all(names.map(readMasked)));
}
