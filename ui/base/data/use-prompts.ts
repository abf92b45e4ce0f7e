import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { PromptRecord } from "#bridge/contracts/prompt.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

const noPrompts: readonly PromptRecord[] = [];

/** The prompt library. Its changes show a failure as a toast, and reject. */
export function usePrompts() {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.prompts.all,
    queryFn: () => ipcClient.prompt.list(),
    meta: { showErrorToast: true },
  });
  return {
    prompts: data ?? noPrompts,
    isLoading,
    error,
    refetch,
    createPrompt: usePromptChange(ipcClient.prompt.create),
    /** A null slug clears the stored one. */
    updatePrompt: usePromptChange(ipcClient.prompt.update),
    deletePrompt: usePromptChange(ipcClient.prompt.delete),
  };
}

function usePromptChange<Input, Output>(change: (input: Input) => Promise<Output>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (input: Input) => change(input),
    onSuccess: () => queryClient.invalidateQueries({ queryKey: queryKeys.prompts.all }),
    meta: { showErrorToast: true },
  }).mutateAsync;
}
