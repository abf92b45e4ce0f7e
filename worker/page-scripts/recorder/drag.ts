import type { RecordedAction } from "#bridge/shared/recorder/records.ts";
import { isUnsure } from "#bridge/shared/recorder/statements.ts";
import { type Aim, isSurface } from "./aim.ts";
import { allElements, isContentEditable, isEditable } from "./elements.ts";
import type { Point } from "./hit-test.ts";
import { hoverBoxClass } from "./hover-box.ts";
import { selectorFor } from "./locator.ts";
import { maxTextLength } from "./parts.ts";
import { normalizeWhiteSpace } from "./playwright-rules.js";

/** A hand that clicks moves the mouse by less than this. */
const minDistance = 6;
/** Inside of one element, it is not a drag before this. */
const minDistanceInside = 20;

type Target = Pick<Aim, "element" | "locator">;

/**
 * One press that may become a drag. Boards and lists move their items while the pointer does, but a
 * replay looks for the place to drop at while all is where it was: so the places at the start count.
 */
export class Drag {
  readonly #source: Aim;
  readonly #start: Point;
  /** The source's. What was used before may close or show something now, and so move it. */
  readonly #box: DOMRect;
  readonly #observer = new MutationObserver((changes) => this.#changes.push(...changes));
  readonly #changes: MutationRecord[] = [];
  #places: Map<Element, DOMRect> | undefined;
  /** The elements that alone had their text: a list may be drawn anew before its locator is chosen. */
  readonly #texts = new Map<Element, string>();
  hasBegun = false;

  constructor(source: Aim, start: Point) {
    this.#source = source;
    this.#start = start;
    this.#box = source.element.getBoundingClientRect();
  }

  move({ x, y }: Point): void {
    this.#measure();
    if (Math.hypot(x - this.#start.x, y - this.#start.y) > minDistance) this.begin();
  }

  begin(): void {
    if (this.hasBegun) return;
    this.hasBegun = true;
    this.#measure();
    const roots = [...this.#places!.keys()].flatMap(({ shadowRoot }) => shadowRoot ?? []);
    for (const root of [document.body, ...roots])
      this.#observer.observe(root, { subtree: true, childList: true, attributes: true });
  }

  /** Some handles follow the pointer from its first pixel on. */
  #measure(): void {
    if (this.#places) return;
    const elements = allElements();
    // Some lists take the pressed row out of the page, and carry a copy of it.
    this.#places = new Map([[this.#source.element, this.#box]]);
    for (const element of elements) this.#places.set(element, element.getBoundingClientRect());
    const byText = Map.groupBy(
      elements.filter(({ childElementCount }) => childElementCount === 0),
      ({ textContent }) => normalizeWhiteSpace(textContent),
    );
    for (const [text, [element, ...others]] of byText)
      if (element && others.length === 0 && text && text.length <= maxTextLength)
        this.#texts.set(element, text);
  }

  /** Whether the press ended elsewhere: then it was no click on its element, even without a drag. */
  hasLeft(point: Point): boolean {
    const place = this.#places?.get(this.#source.element);
    return this.hasBegun && place !== undefined && !contains(place, point);
  }

  /** Undefined when nothing was dragged: then it was a click, or text was selected. */
  end(point: Point, isDropped: boolean): RecordedAction | undefined {
    this.#changes.push(...this.#observer.takeRecords());
    this.#observer.disconnect();
    const { element, locator } = this.#source;
    const place = this.#places?.get(element);
    const isFormatted = isContentEditable(element);
    if (!this.hasBegun || !place) return undefined;
    const isSelected = getSelection()?.type === "Range" || (isEditable(element) && !isFormatted);
    const isInside = contains(place, point);
    // A map or a picture moves in its frame, and what is selected in a text may get a format.
    const isOwn =
      element.localName === "canvas" ||
      (isFormatted ? isSelected : isInside && (this.#isPan(point) || this.#hasFollowed()));
    const isMoved = this.#changes.length > 0 && (!isSelected || this.#hasMovedAny());
    if (!isDropped && !isOwn && (!isMoved || isInside)) return undefined;
    const to = (!isOwn && this.#targetAt(point)) || this.#source;
    // The browser tells the place of a press in parts of a pixel, and that of a move in whole ones.
    const end = {
      x: Math.floor(point.x) + (this.#start.x % 1),
      y: Math.floor(point.y) + (this.#start.y % 1),
    };
    const at = within(this.#places!.get(to.element)!, end);
    return { kind: "drag", locator, from: within(this.#box, this.#start), to: to.locator, at };
  }

  /** Undefined where the drop counts from where the drag began. */
  #targetAt(point: Point): Target | undefined {
    const hit = this.#elementAt(point);
    const target = hit && this.#locate(hit);
    const isFree =
      this.#hasFollowed() && (!hit || this.#isCarried(hit) || isUnsure(target!.locator));
    return isFree ? undefined : target;
  }

  /** How far a corner of the element has moved since the drag began. */
  #moved(element: Element, x: "left" | "right", y: "top" | "bottom"): Point {
    const before = this.#places!.get(element)!;
    const now = element.getBoundingClientRect();
    return { x: now[x] - before[x], y: now[y] - before[y] };
  }

  /** Whoever only selects a text moves nothing. */
  #hasMovedAny(): boolean {
    return [...this.#places!.keys()].some((element) => this.#hasMoved(element));
  }

  #hasFollowed = () => this.#hasMoved(this.#source.element);

  #hasMoved(element: Element): boolean {
    const { x, y } = this.#moved(element, "left", "top");
    return element.getClientRects().length > 0 && Math.hypot(x, y) > minDistance;
  }

  /** Whether it moves with its handle, as a dialog with its title, or one side of it does. */
  #isCarried(element: Element): boolean {
    const handle = this.#moved(this.#source.element, "left", "top");
    return [this.#moved(element, "left", "top"), this.#moved(element, "right", "bottom")].some(
      ({ x, y }) => Math.hypot(x - handle.x, y - handle.y) < 1,
    );
  }

  #isPan({ x, y }: Point): boolean {
    const distance = Math.hypot(x - this.#start.x, y - this.#start.y);
    return (
      distance > minDistanceInside && this.#changes.length > 0 && isSurface(this.#source.element)
    );
  }

  /** A position among others counts for nothing where the app has moved them already. */
  #locate(element: Element): Target {
    const text = this.#texts.get(element);
    if (!element.isConnected && text)
      return { element, locator: { kind: "text", value: text, exact: true } };
    const locator = selectorFor(element);
    // What came or went at the end of a container has moved nothing in it.
    const moved = this.#changes.filter(
      ({ type, nextSibling }) => type === "childList" && nextSibling,
    );
    const container =
      isUnsure(locator) &&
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
      const isKnown = element.isConnected || this.#texts.has(element);
      const isCandidate = isKnown && area <= smallest && contains(box, point);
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
