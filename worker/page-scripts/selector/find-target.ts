import { idAttribute } from "../dom.ts";

export const taggedSelector = `[${idAttribute}]`;

/** The tagged element that the user means when the pointer is on `target`. */
export function findTarget(target: EventTarget | null): HTMLElement | null {
  const element = target instanceof Element ? target.closest<HTMLElement>(taggedSelector) : null;
  const parent = element?.parentElement;
  if (!element || !parent || !isLayerOver(element, parent)) return element;
  return parent.closest<HTMLElement>(taggedSelector) ?? element;
}

/** A layer such as a gradient over a card, which would keep the card from being picked. */
function isLayerOver(element: Element, parent: Element): boolean {
  if (element.matches("img, video, canvas, svg, iframe")) return false;
  const { position, overflowY } = getComputedStyle(element);
  if (position !== "absolute" && position !== "fixed") return false;
  if (overflowY === "auto" || overflowY === "scroll") return false;
  const own = element.getBoundingClientRect();
  const { width, height } = parent.getBoundingClientRect();
  return width > 0 && height > 0 && own.width >= 0.98 * width && own.height >= 0.98 * height;
}
