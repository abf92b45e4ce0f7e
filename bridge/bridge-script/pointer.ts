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

/** A middle click or a click with a modifier would open a link in a plain browser window. */
export function guardLinkClicks(): void {
  const guard = (event: MouseEvent) => {
    const opensWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (opensWindow && event.target instanceof Element && event.target.closest("a[href]"))
      event.preventDefault();
  };
  addEventListener("click", guard, { capture: true });
  addEventListener("auxclick", guard, { capture: true });
}
