import { findComposer } from "#ui/base/main-content.ts";

/**
 * Where the focus goes when a menu of the toolbar closes: who has chosen with the mouse types on, the
 * keyboard goes on from the button.
 */
export function backToText(closedBy: string): HTMLElement | boolean {
  // Also when another chat was shown under the menu.
  if (document.activeElement?.matches("[data-composer-editor]")) return false;
  return closedBy === "keyboard" || (findComposer() ?? true);
}
