/*
 * Asks the host for the state of Node.js, cached once for all apps.
 */
import { queryOptions } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "../query-keys.ts";

export const nodejsStatusQuery = queryOptions({
  queryKey: queryKeys.system.nodejsStatus,
  queryFn: () => ipcClient.system.getNodejsStatus(),
});
