import { queryOptions, useQuery } from "@tanstack/react-query";
import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

export const modelsByProviderQuery = queryOptions({
  queryKey: queryKeys.languageModels.byProviders,
  queryFn: () => ipcClient.languageModel.getModelsByProviders(),
});

/** The models of every provider but the local ones. */
export function useLanguageModelsByProviders() {
  return useQuery(modelsByProviderQuery);
}

/** Finds a custom model by its id, else the provider's first model of that name. */
export function findModelInCatalog(
  catalog: Record<string, LanguageModel[]> | undefined,
  { provider, name, customModelId }: ModelSelection,
): LanguageModel | undefined {
  const models = catalog?.[provider] ?? [];
  return (
    models.find(({ type, id }) => type === "custom" && id === customModelId) ??
    models.find(({ apiName }) => apiName === name)
  );
}

/** The selection that stands for a model of the catalog. */
export function candidateFromCatalogModel(provider: string, model: LanguageModel): ModelSelection {
  return {
    provider,
    name: model.apiName,
    ...(model.type === "custom" && { customModelId: model.id }),
  };
}
