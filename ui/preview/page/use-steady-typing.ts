import { useEffect, useRef } from "react";
import { usePreviewPageMessages } from "#ui/shared/preview/page-messages.ts";

/** So soon after the focus has left a field, it was the page that took it. */
const takenWithinMs = 500;

/**
 * An app that focuses a field whenever it loads does so with each change of the agent. What the user
 * is typing at that moment would go into the app, so the field in which he types gets the focus back.
 */
export function useSteadyTyping(): void {
  // With Tab the user goes on to the page himself, and after an address and Enter he expects it.
  const isDoneRef = useRef(false);
  const lastRef = useRef<{ field: HTMLElement; leftAt: number } | null>(null);
  useEffect(() => {
    const stop = new AbortController();
    const options = { capture: true, signal: stop.signal };
    const onFocusOut = ({ target }: FocusEvent) => {
      const isField =
        target instanceof HTMLElement && target.matches("input, textarea, [role=textbox]");
      lastRef.current = isField ? { field: target, leftAt: performance.now() } : null;
    };
    const onKeyDown = ({ key, target }: KeyboardEvent) => {
      isDoneRef.current = key === "Tab" || (key === "Enter" && target instanceof HTMLInputElement);
    };
    addEventListener("focusout", onFocusOut, options);
    addEventListener("keydown", onKeyDown, options);
    return () => stop.abort();
  }, []);
  usePreviewPageMessages({
    "morvint-page-took-focus"() {
      const last = lastRef.current;
      if (!last || isDoneRef.current || performance.now() - last.leftAt > takenWithinMs) return;
      // The field alone would be the active element, but the keys would still go to the page.
      window.focus();
      last.field.focus({ preventScroll: true });
    },
  });
}
