/// <reference lib="dom" />
import type { ViewNotice, ViewPoint } from "#bridge/shared/embedded-view.ts";

/**
 * The open list of a `select` is missing from a view's pictures. An unseen copy in the same place
 * opens this window's own list instead.
 */
export function openDropdown(
  container: HTMLElement,
  lastPress: ViewPoint,
  { rect, press = lastPress, options, selectedIndex }: Extract<ViewNotice, { type: "dropdown" }>,
  { onChoice, onClose }: { onChoice: (index: number) => void; onClose: () => void },
): void {
  // The agent has opened the list: the browser shows it only to the user's own hand.
  if (!navigator.userActivation.isActive) return;
  const select = document.createElement("select");
  for (const option of options) select.add(Object.assign(new Option(option.label), option));
  select.selectedIndex = selectedIndex;
  const pixels = (length: number) => `${length / container.currentCSSZoom}px`;
  select.style.cssText = "position:absolute;opacity:0;pointer-events:none;color:CanvasText";
  Object.assign(select.style, {
    background: "Canvas",
    left: pixels(rect.x + lastPress.x - press.x),
    top: pixels(rect.y + lastPress.y - press.y),
    width: pixels(rect.width),
    height: pixels(rect.height),
  });
  select.tabIndex = -1;
  select.addEventListener("change", () => {
    onChoice(select.selectedIndex);
    onClose();
  });
  // No event tells that the list was closed without a choice.
  select.addEventListener("keyup", () => select.matches(":open") || onClose());
  container.querySelector("select")?.remove();
  container.append(select);
  select.focus({ preventScroll: true });
  select.showPicker();
}
