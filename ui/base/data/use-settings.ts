import {
  notifyManager,
  QueriesObserver,
  type QueryClient,
  queryOptions,
  useQueryClient,
} from "@tanstack/react-query";
import { useSyncExternalStore } from "react";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { shareUnchanged } from "../state/share-unchanged.ts";
import { mirrorTelemetryConsent } from "../telemetry/telemetry.ts";

export const userSettingsQuery = queryOptions({
  queryKey: queryKeys.settings.user,
  queryFn: () => ipcClient.settings.getUserSettings(),
});

const envVarsQuery = queryOptions({
  queryKey: queryKeys.settings.envVars,
  queryFn: () => ipcClient.misc.getEnvVars(),
});

const noVariables: Readonly<Record<string, string | undefined>> = {};

/** What changes the settings. Dozens of views have it at hand, so it is made once. */
function createChanges(queryClient: QueryClient) {
  const { queryKey } = userSettingsQuery;
  type Change = (current: UserSettings) => Partial<UserSettings>;
  /** At once, or a switch that is pressed twice quickly would be set to the same both times. */
  const show = (change: Change) => {
    queryClient.setQueryData(queryKey, (shown) => shown && { ...shown, ...change(shown) });
  };
  const written = {
    mutationKey: queryKey,
    onSuccess: (stored: UserSettings) => {
      // What the host has stored so far may lack the changes that are still on their way.
      if (queryClient.isMutating({ mutationKey: queryKey }) === 1)
        queryClient.setQueryData(queryKey, stored);
      mirrorTelemetryConsent(stored);
    },
    onError: () => queryClient.invalidateQueries(userSettingsQuery),
    meta: { showErrorToast: true },
  };
  const mutations = queryClient.getMutationCache();
  return {
    /**
     * Replaces the given keys, each as a whole, and returns the whole record. Shows a failure, and
     * rejects.
     */
    updateSettings: (changes: Partial<UserSettings>): Promise<UserSettings> =>
      mutations
        .build(queryClient, {
          ...written,
          onMutate: (partial: Partial<UserSettings>) => show(() => partial),
          mutationFn: (partial: Partial<UserSettings>) =>
            ipcClient.settings.setUserSettings(partial),
        })
        .execute(changes),
    /**
     * For a key that holds a map, such as `providerSettings`. The cached record may lack what
     * another window has written since, so the change is made to the host's current one.
     */
    changeSettings: (changesOf: Change): Promise<UserSettings> =>
      mutations
        .build(queryClient, {
          ...written,
          onMutate: show,
          // One after the other in all windows, so that each is made to what the one before has written.
          mutationFn: (change: Change) =>
            navigator.locks.request("settings", async () =>
              ipcClient.settings.setUserSettings(
                change(await ipcClient.settings.getUserSettings()),
              ),
            ),
        })
        .execute(changesOf),
    refreshSettings: () => queryClient.invalidateQueries({ queryKey: queryKeys.settings.all }),
  };
}

/**
 * The settings as all views share them, with one subscription: a chat's page has dozens of views that
 * read them, and each would begin and end one of its own with every chat.
 */
function createStore(queryClient: QueryClient) {
  const changes = createChanges(queryClient);
  const read = () => {
    const settings = queryClient.getQueryState(userSettingsQuery.queryKey);
    const envVars = queryClient.getQueryState(envVarsQuery.queryKey);
    return {
      /** Null until they have loaded. */
      settings: settings?.data ?? null,
      /** The variables that may hold a model provider's key. */
      envVars: envVars?.data ?? noVariables,
      loading: [settings, envVars].some((state) => !state || state.status === "pending"),
      error: settings?.error ?? envVars?.error ?? null,
      ...changes,
    };
  };
  let last = read();

  // For as long as a view is there: after that the cache may forget the queries.
  let observer: QueriesObserver | undefined;
  return {
    getSnapshot: () => (last = shareUnchanged(last, read())),
    subscribe: (listener: () => void) => {
      const shared = (observer ??= new QueriesObserver(queryClient, [
        userSettingsQuery,
        envVarsQuery,
      ]));
      const end = shared.subscribe(notifyManager.batchCalls(listener));
      for (const query of shared.getObservers())
        if (query.getCurrentResult().isStale) void query.refetch({ cancelRefetch: false });
      return () => {
        end();
        if (!shared.hasListeners()) observer = undefined;
      };
    },
  };
}

const stores = new WeakMap<QueryClient, ReturnType<typeof createStore>>();

export function useSettings() {
  const queryClient = useQueryClient();
  const store = stores.get(queryClient) ?? createStore(queryClient);
  stores.set(queryClient, store);
  return useSyncExternalStore(store.subscribe, store.getSnapshot);
}
