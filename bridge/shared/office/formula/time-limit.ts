// Whoever made a workbook chose its formulas, and a few kilobytes of them could keep the window busy for hours whenever
// a cell changes. Nobody can tell beforehand how long they take, so all of them together end by the clock.
import { raise, uncalculated } from "./values.ts";

/** Of cells and letters. To read the clock before each one would take longer than they do. */
const readsBetweenLooks = 100_000;

let end = Infinity;
let readsLeft = 0;

/** What reads many cells or letters says so here. Throws when the time is over. */
export function countRead(size: number): void {
  readsLeft -= size;
  if (readsLeft > 0) return;
  if (performance.now() >= end) raise(uncalculated);
  readsLeft = readsBetweenLooks;
}

export function calculateWithin<Result>(milliseconds: number, calculate: () => Result): Result {
  [end, readsLeft] = [performance.now() + milliseconds, 0];
  try {
    return calculate();
  } finally {
    end = Infinity;
  }
}
