/*
 * Writes text to the clipboard, then shows the confirmation, or passes the rejection to showError.
 */
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";

export function copyText(text: string, confirmation: string): void {
  navigator.clipboard.writeText(text).then(() => showSuccess(confirmation), showError);
}
