import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";

/**
 * Opens a web address in the system's browser. The host refuses all but HTTP and HTTPS. Where no program could
 * open it, the error has the address, to be copied.
 */
export function openExternalUrl(url: string): void {
  ipcClient.system.openExternalUrl(url).catch((error: unknown) => showError(errorMessage(error)));
}
