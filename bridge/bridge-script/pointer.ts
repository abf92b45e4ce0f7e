/// <reference lib="dom" />

/** The browser's own zoom would outlast the run, and nothing in the window could undo it. */
export function guardWheelZoom(): void {
  addEventListener(
    "wheel",
    (event) => {
      if (event.ctrlKey) event.preventDefault();
    },
    { capture: true, passive: false },
  );
}

/** With a middle click or a modifier, the browser opens a link in a window with tabs. */
export function asksForNewWindow({ button, ctrlKey, metaKey, shiftKey }: MouseEvent): boolean {
  return button === 1 || (button === 0 && (ctrlKey || metaKey || shiftKey));
}

export function guardLinkClicks(): void {
  const guard = (event: MouseEvent) => {
    if (
      asksForNewWindow(event) &&
      event.target instanceof Element &&
      event.target.closest("a[href]")
    )
      event.preventDefault();
  };
  addEventListener("click", guard, { capture: true });
  addEventListener("auxclick", guard, { capture: true });
}
