import type { CellRange } from "#bridge/shared/office/formula/addresses.ts";
import type { SheetCell } from "#bridge/shared/office/formula/sheet.ts";
import type { FormulaValue } from "#bridge/shared/office/formula/values.ts";

export const rowHeight = 24;
export const rowHeaderWidth = 44;

export type Box = { left: number; top: number; width: number; height: number };

/** Where each column begins, and last where the grid ends. */
export function columnEdges(widths: readonly number[]): number[] {
  let edge = rowHeaderWidth;
  return [edge, ...widths.map((width) => (edge += width))];
}

export function boxOf({ minRow, maxRow, minCol, maxCol }: CellRange, edges: number[]): Box {
  const left = edges[minCol] ?? 0;
  return {
    left,
    top: (minRow + 1) * rowHeight,
    width: (edges[maxCol + 1] ?? left) - left,
    height: (maxRow - minRow + 1) * rowHeight,
  };
}

const between = (from: number, to: number) =>
  Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => from + index);

/** The rows and columns in view, and a few more so that scrolling shows no gap. */
export function visibleLines(view: Box, rowCount: number, edges: number[]) {
  const rowAt = (y: number) => Math.floor(y / rowHeight);
  const colAt = (x: number) => edges.findLastIndex((edge) => edge <= x);
  return {
    rows: between(
      Math.max(0, rowAt(view.top) - 4),
      Math.min(rowCount - 1, rowAt(view.top + view.height) + 4),
    ),
    cols: between(
      Math.max(0, colAt(view.left) - 1),
      Math.min(edges.length - 2, colAt(view.left + view.width) + 1),
    ),
  };
}

const cellPadding = 12;

/** Undefined for what has to stay in its own cell. */
export function roomForText(
  cells: readonly SheetCell[],
  value: FormulaValue | undefined,
  col: number,
  widths: readonly number[],
): number | undefined {
  const isFree = (cell: SheetCell | undefined) => cell?.text === "" && !cell.style?.fill;
  const { align = "left", options } = cells[col]?.style ?? {};
  if (typeof value !== "string" || value === "" || options || align === "right") return undefined;
  if (!isFree(cells[col + 1])) return undefined;
  let end = col + 1;
  while (isFree(cells[end])) end++;
  return widths.slice(col, end).reduce((sum, width) => sum + width, -cellPadding);
}

/** Scrolls as little as is needed to show a box beside the sticky headers. */
export function scrollToShow(scroller: HTMLElement, { left, top, width, height }: Box): void {
  const { scrollLeft, scrollTop, clientWidth, clientHeight } = scroller;
  scroller.scrollTo(
    Math.min(Math.max(scrollLeft, left + width - clientWidth), left - rowHeaderWidth),
    Math.min(Math.max(scrollTop, top + height - clientHeight), top - rowHeight),
  );
}
