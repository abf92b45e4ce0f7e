import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

export const showFailure = (error: unknown): void => showError(errorMessage(error));

export function copyPath(path: string, confirmation: string): void {
  navigator.clipboard.writeText(path).then(
    () => showSuccess(confirmation),
    () => showError("Failed to copy path"),
  );
}

export function revealInFolder(absolutePath: string): void {
  ipcClient.system.showItemInFolder(absolutePath).catch(showFailure);
}
