import { type FocusEvent, useRef } from "react";
import { typeOn } from "#ui/base/main-content.ts";

/**
 * For the element that holds the buttons of a composer. Who has chosen in a menu with the mouse types
 * on, so the focus that comes back to its button goes on to the text. The keyboard stays there.
 */
export function useTypeOn() {
  const isPressed = useRef(false);
  const release = () => {
    isPressed.current = false;
  };
  return {
    onPointerDown() {
      isPressed.current = true;
    },
    onPointerUp: release,
    onPointerLeave: release,
    onFocus({ target, currentTarget }: FocusEvent) {
      const isOwn = currentTarget.contains(target) && !target.matches(":focus-visible");
      if (isOwn && !isPressed.current) typeOn();
    },
  };
}
