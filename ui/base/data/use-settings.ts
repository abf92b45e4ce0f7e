import { queryOptions, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";
import { mirrorTelemetryConsent } from "../telemetry/telemetry.ts";

export const userSettingsQuery = queryOptions({
  queryKey: queryKeys.settings.user,
  queryFn: () => ipcClient.settings.getUserSettings(),
});

const noVariables: Readonly<Record<string, string | undefined>> = {};

/** The user's settings, as all views of the window share them. */
export function useSettings() {
  const queryClient = useQueryClient();
  const settings = useQuery(userSettingsQuery);
  const envVars = useQuery({
    queryKey: queryKeys.settings.envVars,
    queryFn: () => ipcClient.misc.getEnvVars(),
  });
  const update = useMutation({
    mutationFn: (changes: Partial<UserSettings>) => ipcClient.settings.setUserSettings(changes),
    onSuccess: (stored) => {
      queryClient.setQueryData(userSettingsQuery.queryKey, stored);
      mirrorTelemetryConsent(stored);
    },
    meta: { showErrorToast: true },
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
    changeSettings: async (change: (current: UserSettings) => Partial<UserSettings>) =>
      update.mutateAsync(change(await ipcClient.settings.getUserSettings())),
    refreshSettings: () => queryClient.invalidateQueries({ queryKey: queryKeys.settings.all }),
  };
}
