import { skipToken, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** Whether the app's Supabase client still holds the project's legacy API key. */
export function useSupabaseLegacyKeyStatus({
  appId,
  projectId,
  enabled,
}: {
  appId: number | null;
  projectId: string | null | undefined;
  enabled: boolean;
}): { hasLegacyKey: boolean } {
  const { data } = useQuery({
    queryKey: queryKeys.supabase.legacyAppKey({ appId: appId ?? 0, projectId: projectId ?? "" }),
    queryFn:
      enabled && appId !== null
        ? () => ipcClient.supabase.detectLegacyAppKey({ appId })
        : skipToken,
  });
  return { hasLegacyKey: enabled && data?.hasLegacyKey === true };
}

/** Rewrites the app's client to the publishable key, which may change and commit a file. */
export function useSwitchToPublishableKey() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (app: { appId: number }) => ipcClient.supabase.switchAppToPublishableKey(app),
    onSuccess: (_, app) => {
      const { supabase, uncommittedFiles, versions } = queryKeys;
      for (const keyOf of [supabase.legacyAppKeyForApp, uncommittedFiles.byApp, versions.list])
        void queryClient.invalidateQueries({ queryKey: keyOf(app) });
    },
  });
}
