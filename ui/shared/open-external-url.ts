import { ipcClient } from "#bridge/window/ipc-client.ts";

/** Opens a web address in the system's browser. The host refuses all but HTTP and HTTPS. */
export function openExternalUrl(url: string): void {
  ipcClient.system.openExternalUrl(url).catch((error: unknown) => {
    console.warn("Could not open the link:", error);
  });
}
