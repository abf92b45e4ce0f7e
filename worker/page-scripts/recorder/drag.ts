import type { RecordedAction, RecorderLocator } from "#bridge/shared/recorder/records.ts";
import { type Aim, isSurface } from "./aim.ts";
import { allElements, isContentEditable, isEditable } from "./elements.ts";
import type { Point } from "./hit-test.ts";
import { hoverBoxClass } from "./hover-box.ts";
import { selectorFor } from "./locator.ts";

/** A hand that clicks moves the mouse by less than this. */
const minDistance = 6;
/** Inside of one element, it is not a drag before this. */
const minDistanceInside = 20;

/**
 * One press that may become a drag. Boards and lists move their items while the pointer does, but a
 * replay looks for the place to drop at while all is where it was: so the places at the start count.
 */
export class Drag {
  readonly #source: Aim;
  readonly #start: Point;
  /** In the source. What was used before may close or show something now, and so move it. */
  readonly #from: Point;
  readonly #observer = new MutationObserver((changes) => this.#changes.push(...changes));
  readonly #changes: MutationRecord[] = [];
  #places: Map<Element, DOMRect> | undefined;

  constructor(source: Aim, start: Point) {
    this.#source = source;
    this.#start = start;
    this.#from = within(source.element.getBoundingClientRect(), start);
  }

  move({ x, y }: Point): void {
    if (Math.hypot(x - this.#start.x, y - this.#start.y) > minDistance) this.begin();
  }

  begin(): void {
    if (this.#places) return;
    this.#places = new Map(
      allElements().map((element) => [element, element.getBoundingClientRect()]),
    );
    this.#observer.observe(document.body, { subtree: true, childList: true, attributes: true });
  }

  /** Whether the press ended elsewhere: then it was no click on its element, even without a drag. */
  hasLeft(point: Point): boolean {
    const place = this.#places?.get(this.#source.element);
    return place !== undefined && !contains(place, point);
  }

  /** Undefined when nothing was dragged: then it was a click, or text was selected. */
  end(point: Point, isDropped: boolean): RecordedAction | undefined {
    this.#changes.push(...this.#observer.takeRecords());
    this.#observer.disconnect();
    const { element, locator } = this.#source;
    const place = this.#places?.get(element);
    const isFormatted = isContentEditable(element);
    if (!place || (isEditable(element) && !isFormatted)) return undefined;
    const isSelected = getSelection()?.type === "Range";
    const isInside = contains(place, point);
    // A map or a picture moves in its frame, and what is selected in a text may get a format.
    const isOwn =
      element.localName === "canvas" || (isFormatted ? isSelected : isInside && this.#isPan(point));
    const isMoved = this.#changes.length > 0 && !isSelected;
    if (!isDropped && !isOwn && (!isMoved || isInside)) return undefined;
    const hit = isOwn ? undefined : this.#elementAt(point);
    const to = hit ? this.#locate(hit) : this.#source;
    const at = within(this.#places!.get(to.element)!, point);
    return { kind: "drag", locator, from: this.#from, to: to.locator, at };
  }

  #isPan({ x, y }: Point): boolean {
    const distance = Math.hypot(x - this.#start.x, y - this.#start.y);
    return (
      distance > minDistanceInside && this.#changes.length > 0 && isSurface(this.#source.element)
    );
  }

  /** A position among others counts for nothing where the app has moved them already. */
  #locate(element: Element): { element: Element; locator: RecorderLocator } {
    const locator = selectorFor(element);
    const isByPosition = locator.kind === "css" || locator.nth !== undefined;
    // What came or went at the end of a container has moved nothing in it.
    const moved = this.#changes.filter(
      ({ type, nextSibling }) => type === "childList" && nextSibling,
    );
    const container =
      isByPosition &&
      moved.find(({ target }) => target !== element && target.contains(element))?.target;
    return container instanceof Element && this.#places?.has(container)
      ? this.#locate(container)
      : { element, locator };
  }

  /** Undefined for an empty place of the page: that counts from where the drag began. */
  #elementAt(point: Point): Element | undefined {
    let found: Element | undefined;
    let smallest = Infinity;
    for (const [element, box] of this.#places ?? []) {
      const area = box.width * box.height;
      const isCandidate = area <= smallest && contains(box, point) && element.isConnected;
      if (!isCandidate || element.className === hoverBoxClass) continue;
      if (this.#source.element.contains(element) || element.contains(document.body)) continue;
      found = element;
      smallest = area;
    }
    return found;
  }
}

const contains = ({ left, right, top, bottom }: DOMRect, { x, y }: Point) =>
  x >= left && x < right && y >= top && y < bottom;

const within = ({ left, top }: DOMRect, { x, y }: Point): Point => ({
  x: Math.round(x - left),
  y: Math.round(y - top),
});
