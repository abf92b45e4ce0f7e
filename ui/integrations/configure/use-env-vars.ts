import { useMutation, useQuery } from "@tanstack/react-query";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

/** `from` is the key to replace or remove, `to` the variable to put there or to add. */
interface EnvVarChange {
  from?: string;
  to?: EnvVar;
}

function applyChange(envVars: EnvVar[], { from, to }: EnvVarChange): EnvVar[] {
  if (to && !envVars.some(({ key }) => key === from))
    return [...envVars.filter(({ key }) => key !== to.key), to];
  return envVars.flatMap((entry) => (entry.key === from ? (to ?? []) : entry));
}

/** The variables of an app's `.env.local`. */
export function useEnvVars(appId: number) {
  const read = () => ipcClient.misc.getAppEnvVars({ appId });
  const list = useQuery({ queryKey: queryKeys.appEnvVars.byApp({ appId }), queryFn: read });
  const { mutate: change, isPending: isSaving } = useMutation({
    // The host writes the file too, so the shown list may be out of date.
    mutationFn: async (one: EnvVarChange) =>
      ipcClient.misc.setAppEnvVars({ appId, envVars: applyChange(await read(), one) }),
    onSuccess() {
      showSuccess("Environment variables saved");
      return list.refetch();
    },
    onError: ({ message }) => showError(`Failed to save environment variables: ${message}`),
  });
  return { envVars: list.data, error: list.error, change, isSaving };
}
