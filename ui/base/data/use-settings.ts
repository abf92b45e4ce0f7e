import {
  type QueryClient,
  queryOptions,
  useMutation,
  useQuery,
  useQueryClient,
} from "@tanstack/react-query";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { mirrorTelemetryConsent } from "../telemetry/telemetry.ts";

export const userSettingsQuery = queryOptions({
  queryKey: queryKeys.settings.user,
  queryFn: () => ipcClient.settings.getUserSettings(),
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

/** The user's settings, as all views of the window share them. */
export function useSettings() {
  const queryClient = useQueryClient();
  const settings = useQuery(userSettingsQuery);
  const envVars = useQuery({
    queryKey: queryKeys.settings.envVars,
    queryFn: () => ipcClient.misc.getEnvVars(),
  });
  const written = {
    onSuccess: (stored: UserSettings) => {
      queryClient.setQueryData(userSettingsQuery.queryKey, stored);
      mirrorTelemetryConsent(stored);
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel takes none
      otherWindows.postMessage("changed");
    },
    meta: { showErrorToast: true },
  };
  const update = useMutation({
    ...written,
    mutationFn: (changes: Partial<UserSettings>) => ipcClient.settings.setUserSettings(changes),
  });
  const change = useMutation({
    ...written,
    // One after the other, so that each is made to what the one before has written.
    scope: { id: "settings" },
    mutationFn: async (changesOf: (current: UserSettings) => Partial<UserSettings>) =>
      ipcClient.settings.setUserSettings(changesOf(await ipcClient.settings.getUserSettings())),
  });
  return {
    /** Null until they have loaded. */
    settings: settings.data ?? null,
    /** The variables that may hold a model provider's key. */
    envVars: envVars.data ?? noVariables,
    loading: settings.isLoading || envVars.isLoading,
    error: settings.error ?? envVars.error,
    /**
     * Replaces the given keys, each as a whole, and returns the whole record. Shows a failure, and
     * rejects.
     */
    updateSettings: update.mutateAsync as (changes: Partial<UserSettings>) => Promise<UserSettings>,
    /**
     * For a key that holds a map, such as `providerSettings`. The cached record may lack what
     * another window has written since, so the change is made to the host's current one.
     */
    changeSettings: change.mutateAsync,
    refreshSettings: () => queryClient.invalidateQueries({ queryKey: queryKeys.settings.all }),
  };
}
