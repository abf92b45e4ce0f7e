import { regionAround } from "../sheets/region.ts";
import { isTotalLabel } from "../total-label.ts";
import { constantOf, isFormula } from "./cell-values.ts";
import { nextFilled, readsRow } from "./column-formulas.ts";
import { isTotalAt, type SheetMove } from "./moves.ts";
import { cellAt, formulaIn, type Grid } from "./sheet.ts";

/** The columns where some rows got a figure that were empty. */
const columnsOfFigures = (before: Grid, grid: Grid, row: number): number[] =>
  grid[row] === before[row]
    ? []
    : (grid[row] ?? []).flatMap((cell, col) => {
        if (cell.text === "" || cellAt(before, { row, col }).text !== "") return [];
        const isFigure = isFormula(cell)
          ? readsRow(formulaIn(cell), row)
          : typeof constantOf(cell) === "number";
        return isFigure ? col : [];
      });

/**
 * People write the next entry into the free row above a total, which would leave it out, and nobody would see that. As
 * in other spreadsheet programs, the list then has that row, and whatever reads the whole list takes it in.
 */
export function findGrownLists(before: Grid, grid: Grid): SheetMove[] {
  const moves: SheetMove[] = [];
  for (let first = 1; first < grid.length; first++) {
    const typed = new Set<number>();
    let end = first;
    for (let cols; (cols = columnsOfFigures(before, grid, end)).length > 0; end++)
      for (const col of cols) typed.add(col);
    if (end === first) continue;
    const [at, rows] = [first, end - first];
    first = end;
    const total = [...typed].find((col) => {
      const below = nextFilled(grid, end - 1, [col], 1);
      const cell = below === undefined ? undefined : cellAt(grid, { row: below, col });
      return cell && isFormula(cell) && isTotalAt(formulaIn(cell), "row", at);
    });
    const entries = grid.slice(at, end);
    if (total === undefined || entries.some((row) => row.some(({ text }) => isTotalLabel(text))))
      continue;
    const { minCol, maxCol } = regionAround(before, { row: at - 1, col: total });
    const grown = { rows, cols: [minCol, maxCol] } as const;
    moves.push({ axis: "row", at, count: 0, joins: "before", grown });
  }
  return moves;
}
