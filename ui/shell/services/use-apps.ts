import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

/** Every app; an empty list until they have loaded. */
export function useApps() {
  const { data, isLoading, error } = useQuery({
    queryKey: queryKeys.apps.all,
    queryFn: async () => (await ipcClient.app.listApps()).apps,
  });
  return { apps: data ?? [], loading: isLoading, error };
}
