export interface Point {
  x: number;
  y: number;
}

export function elementAt({ x, y }: Point): Element | undefined {
  let hit = document.elementFromPoint(x, y) ?? undefined;
  for (;;) {
    const inner = hit?.shadowRoot?.elementFromPoint(x, y);
    if (!inner || inner === hit) return hit;
    hit = inner;
  }
}

/** What is on top in the middle of the element, where Playwright clicks it; of the part in sight. */
export function elementInTheMiddle(element: Element): Element | undefined {
  const [box] = element.getClientRects();
  const middle = (start: number, end: number, size: number) =>
    (Math.max(start, 0) + Math.min(end, size)) / 2;
  return (
    box &&
    elementAt({
      x: middle(box.left, box.right, innerWidth),
      y: middle(box.top, box.bottom, innerHeight),
    })
  );
}
