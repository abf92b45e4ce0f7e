import { idAttribute } from "../dom.ts";

export const taggedSelector = `[${idAttribute}]`;

/** While the user picks, these get no events, and the element around them is the target. */
export const keepingPointer = ":is(iframe, video, audio)";

/** The tagged element that the user means with the pointer where the event says. */
export function findTarget({ target, clientX, clientY }: MouseEvent): HTMLElement | null {
  if (!(target instanceof Element)) return null;
  const element =
    findCovered(target, clientX, clientY) ?? target.closest<HTMLElement>(taggedSelector);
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

function findCovered(target: Element, x: number, y: number): HTMLElement | undefined {
  const elements = target.querySelectorAll<HTMLElement>(keepingPointer + taggedSelector);
  return Array.from(elements).find((element) => {
    const { top, right, bottom, left } = element.getBoundingClientRect();
    return x >= left && x < right && y >= top && y < bottom;
  });
}
