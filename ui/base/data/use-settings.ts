import { type QueryClient, queryOptions, useQuery, useQueryClient } from "@tanstack/react-query";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { mirrorTelemetryConsent } from "../telemetry/telemetry.ts";

export const userSettingsQuery = queryOptions({
  queryKey: queryKeys.settings.user,
  queryFn: () => ipcClient.settings.getUserSettings(),
});

const envVarsQuery = queryOptions({
  queryKey: queryKeys.settings.envVars,
  queryFn: () => ipcClient.misc.getEnvVars(),
});

/** All windows are pages of one browser. */
const otherWindows = new BroadcastChannel("settings");

/** Fetches the settings again after another window has changed them, until the returned call. */
export function followOtherWindows(queryClient: QueryClient): () => void {
  const refetch = () => void queryClient.invalidateQueries(userSettingsQuery);
  otherWindows.addEventListener("message", refetch);
  return () => otherWindows.removeEventListener("message", refetch);
}

const noVariables: Readonly<Record<string, string | undefined>> = {};

/** What changes the settings. Dozens of views have it at hand, so it is made once. */
function createChanges(queryClient: QueryClient) {
  const written = {
    onSuccess: (stored: UserSettings) => {
      queryClient.setQueryData(userSettingsQuery.queryKey, stored);
      mirrorTelemetryConsent(stored);
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel takes none
      otherWindows.postMessage("changed");
    },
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
          mutationFn: (partial: Partial<UserSettings>) =>
            ipcClient.settings.setUserSettings(partial),
        })
        .execute(changes),
    /**
     * For a key that holds a map, such as `providerSettings`. The cached record may lack what
     * another window has written since, so the change is made to the host's current one.
     */
    changeSettings: (
      changesOf: (current: UserSettings) => Partial<UserSettings>,
    ): Promise<UserSettings> =>
      mutations
        .build(queryClient, {
          ...written,
          // One after the other, so that each is made to what the one before has written.
          scope: { id: "settings" },
          mutationFn: async (change: typeof changesOf) =>
            ipcClient.settings.setUserSettings(change(await ipcClient.settings.getUserSettings())),
        })
        .execute(changesOf),
    refreshSettings: () => queryClient.invalidateQueries({ queryKey: queryKeys.settings.all }),
  };
}

const changesByClient = new WeakMap<QueryClient, ReturnType<typeof createChanges>>();

/** The user's settings, as all views of the window share them. */
export function useSettings() {
  const queryClient = useQueryClient();
  const changes = changesByClient.get(queryClient) ?? createChanges(queryClient);
  changesByClient.set(queryClient, changes);
  const settings = useQuery(userSettingsQuery);
  const envVars = useQuery(envVarsQuery);
  return {
    /** Null until they have loaded. */
    settings: settings.data ?? null,
    /** The variables that may hold a model provider's key. */
    envVars: envVars.data ?? noVariables,
    loading: settings.isLoading || envVars.isLoading,
    error: settings.error ?? envVars.error,
    ...changes,
  };
}
