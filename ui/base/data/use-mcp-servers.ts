import { useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

export function useMcpServers() {
  return useQuery({ queryKey: queryKeys.mcp.servers, queryFn: () => ipcClient.mcp.listServers() });
}
