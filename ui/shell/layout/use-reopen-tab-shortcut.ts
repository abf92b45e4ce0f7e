import { useReopenClosedTab } from "../chat-tabs/use-reopen-closed-tab.ts";
import { commandModifier, useKeyboardShortcut } from "#ui/base/hooks/use-keyboard-shortcut.ts";

/** Ctrl, or Cmd, with Shift and T brings back the chat tab that was closed last. */
export function useReopenTabShortcut(): void {
  const { reopenClosedTab } = useReopenClosedTab();
  useKeyboardShortcut("t", { ...commandModifier(), shift: true }, reopenClosedTab);
}
