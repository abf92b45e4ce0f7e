import { useEffect, useEffectEvent } from "react";
import { shortcutKey } from "#bridge/shared/shortcut-key.ts";
import { isMacPlatform } from "#ui/kit/platform.ts";

/** The modifiers that must be held. Others may be held too. */
interface Modifiers {
  ctrl?: boolean;
  shift?: boolean;
  meta?: boolean;
}

/** Cmd on macOS, Ctrl elsewhere. */
export const commandModifier = (): Modifiers => (isMacPlatform() ? { meta: true } : { ctrl: true });

/** Calls back when the keys are pressed anywhere in the window's own page. */
export function useKeyboardShortcut(
  key: string,
  { ctrl, shift, meta }: Modifiers,
  callback: () => void,
  enabled = true,
): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const lacksModifier =
      (ctrl && !event.ctrlKey) || (shift && !event.shiftKey) || (meta && !event.metaKey);
    if (!enabled || lacksModifier || shortcutKey(event) !== key) return;
    event.preventDefault();
    callback();
  });

  useEffect(() => {
    addEventListener("keydown", onKeyDown);
    return () => removeEventListener("keydown", onKeyDown);
  }, []);
}
