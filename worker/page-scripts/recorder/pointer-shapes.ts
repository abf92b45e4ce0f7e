// Some maps and drawings draw what the pointer is about to place, and move it along with the pointer. A
// click on that has no place of its own: it is one on the map, where the pointer is.
import { ancestorsOf } from "./elements.ts";
import type { Point } from "./hit-test.ts";

/** How many of the pointer's last places on one element are compared. */
const maxPlaces = 10;
/** An element that rests is passed over by more than this. */
const minDistance = 4;

interface Offset extends Point {
  pointer: Point;
}

export class PointerShapes {
  #element: Element | undefined;
  #pointer: Point | undefined;
  readonly #offsets: Offset[] = [];

  /** To be called before the app handles the move: until then, the element is where the last one put it. */
  noteMove(element: Element, pointer: Point): void {
    if (this.#element !== element) this.#offsets.length = 0;
    else if (this.#pointer) this.#offsets.push(offsetOf(element, this.#pointer));
    if (this.#offsets.length > maxPlaces) this.#offsets.shift();
    this.#element = element;
    this.#pointer = pointer;
  }

  /** What is meant by a press on the element: that, or what it moves on. */
  under(element: Element, pointer: Point): Element {
    if (this.#element !== element) return element;
    const now = offsetOf(element, pointer);
    const hasFollowed = this.#offsets.some(
      (then) => distance(then.pointer, pointer) > minDistance && distance(then, now) < 2,
    );
    return (
      (hasFollowed && [...ancestorsOf(element)].find((node) => holds(node, pointer))) || element
    );
  }
}

function offsetOf(element: Element, pointer: Point): Offset {
  const { left, top } = element.getBoundingClientRect();
  return { x: left - pointer.x, y: top - pointer.y, pointer };
}

const distance = (one: Point, other: Point) => Math.hypot(one.x - other.x, one.y - other.y);

function holds(element: Element, { x, y }: Point): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return x >= left && x < right && y >= top && y < bottom;
}
