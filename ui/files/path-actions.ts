/*
 * Runs clipboard and folder actions on a path and reports the outcome as toasts, so callers have
 * no promise to wait for.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

export const showFailure = (error: unknown): void => showError(errorMessage(error));

export function copyPath(path: string, confirmation: string | Phrase): void {
  // With both handlers in one `then`, an error thrown by the first is not reported as a failed
  // copy.
  navigator.clipboard.writeText(path).then(
    () => showSuccess(confirmation),
    () => showError(phrase("home:files.failedCopyPath")),
  );
}

export function revealInFolder(absolutePath: string): void {
  ipcClient.system.showItemInFolder(absolutePath).catch(showFailure);
}
