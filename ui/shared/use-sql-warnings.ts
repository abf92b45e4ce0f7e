import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** Whether SQL changes the schema or deletes data, once the host has read it. */
export function useSqlWarnings(sql: string): { changesSchema?: boolean; deletesData?: boolean } {
  const { data = {} } = useQuery({
    queryKey: queryKeys.proposals.sqlWarnings({ sql }),
    queryFn: () => ipcClient.proposal.describeSql({ sql }),
    enabled: sql !== "",
    staleTime: Infinity,
  });
  return data;
}
