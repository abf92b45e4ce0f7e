import { languageModelContracts } from "#bridge/contracts/language-model.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { getShellEnvVar } from "#host/base/login-shell.ts";
import {
  listLanguageModelProviders,
  listLanguageModels,
  listModelsByProvider,
} from "../catalog/lists.ts";
import { fetchOllamaModels, listLmStudioModels } from "../local-models.ts";
import { requireRemoteProvider } from "./checks.ts";

export function registerModelListHandlers(): void {
  registerContractHandler(languageModelContracts.getProviders, listLanguageModelProviders);
  registerContractHandler(languageModelContracts.getModels, async (_event, { providerId }) => {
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
  const names = [...providers.flatMap(({ envVarName }) => envVarName ?? []), "AZURE_RESOURCE_NAME"];
  return Object.fromEntries(
    await Promise.all(names.map(async (name) => [name, await getShellEnvVar(name)] as const)),
  );
}
