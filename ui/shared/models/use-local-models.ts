import { type QueryKey, useQuery } from "@tanstack/react-query";
import type { LocalModel } from "#bridge/contracts/language-model.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

export type LocalModelList = ReturnType<typeof useLocalModels>;

export function useOllamaModels() {
  const { listOllamaModels } = ipcClient.languageModel;
  return useLocalModels("Ollama", queryKeys.languageModels.ollamaLocal, listOllamaModels);
}

export function useLmStudioModels() {
  const { listLmStudioModels } = ipcClient.languageModel;
  return useLocalModels("LMStudio", queryKeys.languageModels.lmStudioLocal, listLmStudioModels);
}

/** Loads only when asked: most users run no local server. */
function useLocalModels(
  server: string,
  queryKey: QueryKey,
  list: () => Promise<{ models: LocalModel[] }>,
) {
  const { data, isFetching, error, refetch } = useQuery({
    queryKey,
    queryFn: async () => (await list()).models,
    enabled: false,
    retry: false,
  });
  const loadModels = async (): Promise<LocalModel[]> => {
    const result = await refetch();
    if (!result.error) return result.data ?? [];
    console.error(`Error loading local ${server} models:`, result.error);
    return [];
  };
  return { models: data ?? [], loading: isFetching, error, loadModels };
}
