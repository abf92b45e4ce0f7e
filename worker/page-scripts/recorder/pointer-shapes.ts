// Some maps and drawings draw what the pointer is about to place, and move it along with the pointer. A
// click on that has no place of its own: it is one on the map, where the pointer is.
import { ancestorsOf } from "./elements.ts";
import type { Point } from "./hit-test.ts";

/** How many of the pointer's last places are compared. */
const maxPlaces = 20;
/** An element that rests is passed over by more than this. */
const minDistance = 4;

interface Place {
  element: Element;
  pointer: Point;
  /** From the pointer to the element's corner. */
  offset: Point;
}

export class PointerShapes {
  readonly #places: Place[] = [];

  noteMove(pointer: Point): void {
    // Once the app has moved its shape there.
    setTimeout(() => {
      const element = document.elementFromPoint(pointer.x, pointer.y);
      if (element) this.#places.push(placeOf(element, pointer));
      if (this.#places.length > maxPlaces) this.#places.shift();
    });
  }

  /** What is meant by a press on the element: that, or what it moves on. */
  under(element: Element, pointer: Point): Element {
    const now = placeOf(element, pointer);
    const hasFollowed = this.#places.some(
      (then) =>
        then.element === element &&
        distance(then.pointer, pointer) > minDistance &&
        distance(then.offset, now.offset) < 2,
    );
    const around = hasFollowed && [...ancestorsOf(element)].find((node) => holds(node, pointer));
    return around || element;
  }
}

function placeOf(element: Element, pointer: Point): Place {
  const { left, top } = element.getBoundingClientRect();
  return { element, pointer, offset: { x: left - pointer.x, y: top - pointer.y } };
}

const distance = (one: Point, other: Point) => Math.hypot(one.x - other.x, one.y - other.y);

function holds(element: Element, { x, y }: Point): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return x >= left && x < right && y >= top && y < bottom;
}
