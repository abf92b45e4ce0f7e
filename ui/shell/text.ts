import type { QueryClient } from "@tanstack/react-query";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "./query-keys.ts";

/** Cuts a text at the last blank that lets it fit; the dots come on top of the maximum. */
export function truncateAtWord(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  const blank = text.lastIndexOf(" ", maxLength);
  return `${text.slice(0, blank > 0 ? blank : maxLength)}...`;
}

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

/** "extra-high" becomes "Extra High". */
export function titleCaseWords(text: string): string {
  return text
    .split(/[-_\s]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");
}
