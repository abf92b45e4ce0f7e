import { useEffect, useEffectEvent } from "react";
import { useReopenClosedTab } from "../chat-tabs/use-reopen-closed-tab.ts";
import { hasCommandModifier } from "#ui/kit/platform.ts";

/** Ctrl, or Cmd, with Shift and T brings back the chat tab that was closed last. */
export function useReopenTabShortcut(): void {
  const { reopenClosedTab } = useReopenClosedTab();

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key.toLowerCase() !== "t" || !event.shiftKey || !hasCommandModifier(event)) return;
    event.preventDefault();
    reopenClosedTab();
  });

  useEffect(() => {
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, []);
}
