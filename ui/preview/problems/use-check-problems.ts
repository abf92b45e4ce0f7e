import { useQuery } from "@tanstack/react-query";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** The app's last type check. A check is slow, so it runs only through `checkProblems`. */
export function useCheckProblems(appId: number | null) {
  const { data, isLoading, error, refetch } = useQuery({
    queryKey: queryKeys.problems.byApp({ appId: appId ?? 0 }),
    queryFn: async () => {
      // Not translated: a fault of the program.
      if (appId === null) throw new VelkrinStudioError("App ID is required", ErrorKind.Validation);
      return ipcClient.misc.checkProblems({ appId });
    },
    enabled: false,
  });
  return { problemReport: data, isChecking: isLoading, error, checkProblems: refetch };
}
