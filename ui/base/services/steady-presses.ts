const roles = ["button", "checkbox", "menuitem", "option", "radio", "switch", "tab", "treeitem"];
const controls = [
  "a",
  "button",
  "input",
  "label",
  "summary",
  ...roles.map((role) => `[role=${role}]`),
].join();

/** Further than a hand moves that only clicks, in pixels. */
const stillHand = 4;

/**
 * What moves away from under the pointer between the press and the release gets its click all the
 * same. A banner, or the end of an answer, may move half a window at any moment.
 */
export function keepPresses(): () => void {
  let pressed: { control: HTMLElement; x: number; y: number } | undefined;
  const stop = new AbortController();
  const options = { capture: true, signal: stop.signal };
  function onPress({ target, clientX: x, clientY: y }: PointerEvent) {
    const control = target instanceof Element && target.closest<HTMLElement>(controls);
    pressed = control ? { control, x, y } : undefined;
  }
  function onClick(event: MouseEvent) {
    // Our own code also clicks, such as on a link to a download.
    if (!event.isTrusted) return;
    const press = pressed;
    pressed = undefined;
    // The browser sends the click to what holds both the pressed element and the one there now.
    if (!press || !(event.target instanceof Node) || event.target === press.control) return;
    if (!event.target.contains(press.control)) return;
    const { clientX: x, clientY: y } = event;
    const isStill = Math.hypot(x - press.x, y - press.y) <= stillHand;
    const isThere = Array.from(press.control.getClientRects()).some(
      ({ left, right, top, bottom }) => left <= x && x <= right && top <= y && y <= bottom,
    );
    if (!isStill || isThere) return;
    event.stopPropagation();
    press.control.click();
  }
  addEventListener("pointerdown", onPress, options);
  addEventListener("click", onClick, options);
  return () => stop.abort();
}
