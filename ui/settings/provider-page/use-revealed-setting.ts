import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** A provider's entry with its keys in clear. The window forgets it with the field that shows it. */
export function useRevealedSetting(providerId: string, { enabled = true } = {}) {
  return useQuery({
    queryKey: queryKeys.settings.revealed({ providerId }),
    queryFn: () => ipcClient.settings.revealProviderSetting({ providerId }),
    enabled,
    gcTime: 0,
  });
}
