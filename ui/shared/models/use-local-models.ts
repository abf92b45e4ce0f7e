/*
 * Lists the models of the local servers in two ways: the Ollama and LM Studio hooks wait for
 * `loadModels`, while `useRunningLocalServers` asks both servers as soon as it is used. They share
 * query keys, so a list fetched one way also shows in the other.
 */
import { type QueryKey, useQueries, useQuery } from "@tanstack/react-query";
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

const servers = [
  { name: "Ollama", queryKey: queryKeys.languageModels.ollamaLocal, list: "listOllamaModels" },
  {
    name: "LM Studio",
    queryKey: queryKeys.languageModels.lmStudioLocal,
    list: "listLmStudioModels",
  },
] as const;

/** The servers on this computer that answer now and have models. */
export function useRunningLocalServers() {
  return useQueries({
    queries: servers.map(({ queryKey, list }) => ({
      queryKey,
      // Must unwrap `models` just as `useLocalModels` does, because both fill the same cache
      // entries.
      queryFn: async () => (await ipcClient.languageModel[list]()).models,
      retry: false,
    })),
  }).flatMap(({ data: models = [] }, index) => {
    // A server that failed or has no models has no first model and drops out. Results keep the
    // order of `servers`, so `index` finds the name.
    const [model] = models;
    return model ? [{ name: servers[index]!.name, model, models }] : [];
  });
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
    // `refetch` runs although the query is disabled, and it reports a failure in its result
    // instead of rejecting. A failed load therefore returns an empty list, while `models` may
    // still hold the last good one.
    const result = await refetch();
    if (!result.error) return result.data ?? [];
    console.error(`Error loading local ${server} models:`, result.error);
    return [];
  };
  return { models: data ?? [], loading: isFetching, error, loadModels };
}
