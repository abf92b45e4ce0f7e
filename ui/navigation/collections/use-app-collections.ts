import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { AppCollection } from "#bridge/contracts/app-collection.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

const noCollections: readonly AppCollection[] = [];

/** The collections by name, and their changes. Each change shows its own failure, and rejects. */
export function useAppCollections() {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.appCollections.all,
    queryFn: () => ipcClient.appCollection.list(),
    meta: { showErrorToast: true },
  });
  const create = useCollectionChange(ipcClient.appCollection.create);
  const update = useCollectionChange(ipcClient.appCollection.update);
  const remove = useCollectionChange(ipcClient.appCollection.delete);
  const assign = useCollectionChange(ipcClient.appCollection.assignApps);
  return {
    collections: data ?? noCollections,
    isLoading,
    error,
    refetch,
    createCollection: create.mutateAsync,
    updateCollection: update.mutateAsync,
    deleteCollection: remove.mutateAsync,
    assignApps: assign.mutateAsync,
  };
}

function useCollectionChange<Input, Output>(change: (input: Input) => Promise<Output>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (input: Input) => change(input),
    // Apps carry the collection that they belong to.
    onSuccess: () => {
      void queryClient.invalidateQueries({ queryKey: queryKeys.appCollections.all });
      void queryClient.invalidateQueries({ queryKey: queryKeys.apps.all });
    },
    meta: { showErrorToast: true },
  });
}

/** The collection of each app that is in one. That of `skippedId` does not count. */
export function collectionNameByAppId(
  collections: readonly AppCollection[],
  skippedId?: number,
): ReadonlyMap<number, string> {
  return new Map(
    collections
      .filter(({ id }) => id !== skippedId)
      .flatMap(({ name, appIds }) => appIds.map((appId) => [appId, name] as const)),
  );
}
