import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import type { EnvVarChange } from "#bridge/contracts/misc.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { pollMs } from "#ui/base/data/use-repository-status.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The variables of an app's `.env.local`. */
export function useEnvVars(appId: number) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const queryKey = queryKeys.appEnvVars.byApp({ appId });
  const { data: keys, error } = useQuery({
    queryKey,
    queryFn: () => ipcClient.misc.getAppEnvVars({ appId }),
    // Git ignores the file, so nobody notices what other programs change in it.
    staleTime: 0,
    refetchInterval: pollMs,
  });
  const { mutate: change, isPending: isSaving } = useMutation({
    mutationFn: (one: EnvVarChange) => ipcClient.misc.changeAppEnvVars({ appId, changes: [one] }),
    onSuccess() {
      showSuccess(t("integrations.configure.environmentVariablesSaved"));
      return queryClient.invalidateQueries({ queryKey });
    },
    onError: ({ message }) =>
      showError(t("integrations.configure.failedSaveEnvironmentVariables", { message })),
  });
  return { keys, error, change, isSaving };
}

/** Many values are secrets: the window has one only while it is shown or edited. */
export function useEnvVarValue({ appId, key }: { appId: number; key: string }, isWanted: boolean) {
  return useQuery({
    queryKey: queryKeys.appEnvVars.value({ appId, key }),
    queryFn: () => ipcClient.misc.revealAppEnvVar({ appId, key }),
    enabled: isWanted,
    staleTime: 0,
    gcTime: 0,
    meta: { showErrorToast: true },
  }).data;
}
