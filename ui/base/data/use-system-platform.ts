import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** The host's name of its platform, such as "darwin". */
export function useSystemPlatform() {
  return useQuery({
    queryKey: queryKeys.system.platform,
    queryFn: () => ipcClient.system.getSystemPlatform(),
    staleTime: Infinity,
  });
}
