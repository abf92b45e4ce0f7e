import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The version of this application; null until it is known. */
export function useAppVersion(): string | null {
  const { data } = useQuery({
    queryKey: queryKeys.system.appVersion,
    queryFn: async () => (await ipcClient.system.getAppVersion()).version,
    staleTime: Infinity,
  });
  return data ?? null;
}
