import { overlayClass } from "../dom.ts";
import { bareMark, copyOnceBy, findGap, inertDocument, prepareCopy } from "./copies.ts";

/**
 * What is never shown, our own overlays, the bundlers' error messages, whose copies throw another error, and the files of
 * which the browser has chosen one.
 */
const leftOut = `head, .${overlayClass}, vite-error-overlay, nextjs-portal, source`;

/** The page does nothing else while it is copied, and each element takes a millisecond. */
const manyElements = 1_000;

/** What decides about the place of an element and of those around it. */
const layout = [
  "display",
  "box-sizing",
  "width",
  "height",
  "padding",
  "border-width",
  "border-style",
  "position",
  "float",
  "clear",
  "inset",
  "margin",
  "order",
  "align-self",
  "justify-self",
  "grid-area",
  "vertical-align",
];

interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/**
 * Is called with each node of the page, from the outside in. Prepares its copy, and returns false for what
 * the picture can do without: of a large page all in an element that does not reach the picture, and only
 * keeps its room.
 */
export function createNodeFilter(picture: Area): (node: Node) => boolean {
  const isLarge = document.getElementsByTagName("*").length > manyElements;
  const emptied = new WeakSet<Element>();
  /** Where the content of an element can be seen. */
  const areas = new WeakMap<Element, Area>();

  const isSeen = (element: HTMLElement) => {
    const { display, overflow } = getComputedStyle(element);
    const parent = isFree(element) ? null : element.parentElement;
    const area = (parent && areas.get(parent)) ?? picture;
    const box = element.getBoundingClientRect();
    areas.set(element, overflow === "visible" ? area : overlap(area, box));
    if (box.width === 0 || box.height === 0 || hasNoRoom.test(display)) return true;
    const right = Math.max(box.right, box.left + element.scrollWidth);
    const bottom = Math.max(box.bottom, box.top + element.scrollHeight);
    return meet({ left: box.left, top: box.top, right, bottom }, area);
  };
  const holdsSeen = (element: HTMLElement) =>
    Array.from(element.querySelectorAll("*")).some(
      (inner) =>
        (isFree(inner) || getComputedStyle(inner).position === "sticky") &&
        meet(inner.getBoundingClientRect(), picture),
    );

  return (node) => {
    if (node.parentElement && emptied.has(node.parentElement)) return false;
    if (node instanceof Element && node.matches(leftOut)) return false;
    if (isLarge && node instanceof HTMLElement && !isSeen(node) && !holdsSeen(node)) {
      emptied.add(node);
      copyOnceBy(node, copyRoom);
    } else prepareCopy(node);
    return true;
  };
}

/** A cell may span several columns. */
const hasNoRoom = /^(inline|contents|table-c.*)$/;

/** Such an element may stand outside of its parents. */
const isFree = (element: Element) => /absolute|fixed/.test(getComputedStyle(element).position);

const meet = (one: Area, other: Area) =>
  one.left < other.right &&
  one.top < other.bottom &&
  one.right > other.left &&
  one.bottom > other.top;

const overlap = (one: Area, other: Area): Area => ({
  left: Math.max(one.left, other.left),
  top: Math.max(one.top, other.top),
  right: Math.min(one.right, other.right),
  bottom: Math.min(one.bottom, other.bottom),
});

function copyRoom(element: HTMLElement): HTMLElement {
  const copy = inertDocument.createElement(element.localName);
  const style = getComputedStyle(element);
  const lines = layout.map((name) => `${name}:${style.getPropertyValue(name)}`);
  const margins = `margin-top:${findGap(element, "top")}px;margin-bottom:${findGap(element, "bottom")}px`;
  copy.style.cssText = `${lines.join(";")};${margins};border-color:transparent;flex:none`;
  copy.setAttribute(bareMark, "");
  // The library gives all styles to each copy that has some.
  return Object.defineProperty(copy, "style", { value: undefined });
}
