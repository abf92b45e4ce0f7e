import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

export type ContextList = "contextPaths" | "smartContextAutoIncludes" | "excludePaths";

export interface PatternChange {
  list: ContextList;
  change: (patterns: string[]) => string[];
}

/** The patterns that decide which of an app's files the model is shown. */
export function useContextPaths(appId: number, enabled = true) {
  const queryClient = useQueryClient();
  const query = {
    queryKey: queryKeys.contextPaths.byApp({ appId }),
    queryFn: () => ipcClient.context.getContextPaths({ appId }),
  };
  const { data: lists, isLoading } = useQuery({ ...query, enabled });

  const update = useMutation({
    // A write replaces all three lists, so writes run one after the other, in all windows, each on
    // what is stored.
    mutationFn: ({ list, change }: PatternChange) =>
      navigator.locks.request("context-paths", async () => {
        const stored = await query.queryFn();
        const entriesOf = (name: ContextList) => {
          const patterns = stored[name].map(({ globPath }) => globPath);
          return (name === list ? change(patterns) : patterns).map((globPath) => ({ globPath }));
        };
        await ipcClient.context.setContextPaths({
          appId,
          chatContext: {
            contextPaths: entriesOf("contextPaths"),
            smartContextAutoIncludes: entriesOf("smartContextAutoIncludes"),
            excludePaths: entriesOf("excludePaths"),
          },
        });
      }),
    onSuccess: () => {
      void queryClient.invalidateQueries({ queryKey: queryKeys.tokenCount.all });
      return queryClient.invalidateQueries({ queryKey: query.queryKey });
    },
    onError: (error) => showError(errorMessage(error)),
  });

  /** Resolves to whether the change was stored. */
  const changePatterns = (change: PatternChange) =>
    update.mutateAsync(change).then(
      () => true,
      () => false,
    );
  return { lists, isLoading, changePatterns };
}
