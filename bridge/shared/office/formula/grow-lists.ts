import { isTotalLabel } from "../total-label.ts";
import type { CellRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { constantOf, isFormula } from "./cell-values.ts";
import { columnsRead, nextFilled } from "./column-formulas.ts";
import { isTotalAt, type SheetMove, type Span } from "./moves.ts";
import { findInputs } from "./references.ts";
import { cellAt, formulaIn, type Grid } from "./sheet.ts";

/** The columns where a row has got a figure. */
const columnsOfFigures = (before: Grid, grid: Grid, row: number): number[] =>
  grid[row] === before[row]
    ? []
    : (grid[row] ?? []).flatMap((cell, col) => {
        if (cell.text === "" || cellAt(before, { row, col }).text !== "") return [];
        const isFigure = isFormula(cell)
          ? columnsRead(formulaIn(cell), row).length > 0
          : typeof constantOf(cell) === "number";
        return isFigure ? col : [];
      });

/** What the totals of a row add up right above themselves, where that ends before row `at`. */
const listsAbove = (grid: Grid, totals: number, at: number): CellRange[] =>
  (grid[totals] ?? []).flatMap((cell, col) =>
    isFormula(cell) && isTotalAt(formulaIn(cell), "row", at)
      ? findInputs(formulaIn(cell)).references.flatMap(({ range }) =>
          range.maxRow === at - 1 && range.minCol === col ? range : [],
        )
      : [],
  );

/** Whether others read a cell of these rows alone, such as the deposit in =SUM(E2:E5)-E6. Then they are no free ones. */
const haveOwnMeaning = (grid: Grid, first: number, end: number) =>
  [...grid.slice(0, first), ...grid.slice(end)].some((cells) =>
    formulasOfRow(cells).some(({ references }) =>
      references.some(
        ({ sheet, range }) => sheet === null && range.minRow >= first && range.maxRow < end,
      ),
    ),
  );

/** From the first to the last column of a list. In some of its rows, there are others between that are empty. */
function columnsOf(grid: Grid, { minRow, maxRow, minCol, maxCol }: CellRange): Span {
  const rows = grid.slice(Math.max(0, minRow - 1), maxRow + 1);
  const isFilled = (col: number) => rows.some((row) => (row[col]?.text ?? "") !== "");
  let [first, last] = [minCol, maxCol];
  while (isFilled(first - 1)) first--;
  while (isFilled(last + 1)) last++;
  return [first, last];
}

/**
 * People write the next entry into the free row above a total, which would leave it out, and nobody would see that. As
 * in other spreadsheet programs, the list then has that row, and whatever reads the whole list takes it in.
 */
export function findGrownLists(before: Grid, grid: Grid): SheetMove[] {
  const moves: SheetMove[] = [];
  const columns = [...(grid[0] ?? []).keys()];
  for (let at = 1; at < grid.length; at++) {
    const typed: number[] = [];
    let end = at;
    for (let cols; (cols = columnsOfFigures(before, grid, end)).length > 0; end++)
      typed.push(...cols);
    if (end === at) continue;
    const [list] = listsAbove(grid, nextFilled(grid, end - 1, columns, 1) ?? -1, at);
    const cols = list && columnsOf(before, list);
    const isTotal = grid.slice(at, end).some((row) => row.some(({ text }) => isTotalLabel(text)));
    const isInList = cols && typed.some((col) => col >= cols[0] && col <= cols[1]);
    if (isInList && !isTotal && !haveOwnMeaning(before, at, end))
      moves.push({ axis: "row", at, count: 0, joins: "before", grown: { rows: end - at, cols } });
    at = end;
  }
  return moves;
}
