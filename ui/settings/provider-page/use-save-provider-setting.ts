/*
 * Writes part of a provider's entry, then has its revealed copy fetched again.
 */
import type { ProviderSetting } from "#bridge/shared/settings/accounts.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { useQueryClient } from "@tanstack/react-query";
import { queryKeys } from "#ui/base/query-keys.ts";

/** Changes fields of one provider's entry and keeps all else. `undefined` removes a field. */
export function useSaveProviderSetting(providerId: string) {
  const { changeSettings } = useSettings();
  const queryClient = useQueryClient();
  return async (fields: ProviderSetting): Promise<void> => {
    // Merges into the settings handed to the callback, not into those of the last render.
    await changeSettings(({ providerSettings }) => ({
      providerSettings: {
        ...providerSettings,
        [providerId]: { ...providerSettings[providerId], ...fields },
      },
    }));
    // Must follow the write, or a refetch could still bring the old key.
    await queryClient.invalidateQueries({ queryKey: queryKeys.settings.revealed({ providerId }) });
  };
}
