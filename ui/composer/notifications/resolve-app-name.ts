import type { QueryClient } from "@tanstack/react-query";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** The app's name for a notification, without a request where the window knows it. */
export async function resolveAppName(appId: number, queryClient: QueryClient): Promise<string> {
  const known = queryClient.getQueryData<AppDetails>(queryKeys.apps.detail({ appId }));
  if (known?.name) return known.name;
  try {
    return (await ipcClient.app.getApp(appId)).name || "Morvint Studio";
  } catch (error) {
    console.error("[CHAT_UTILS] Failed to resolve app name via IPC:", error);
    return "Morvint Studio";
  }
}
