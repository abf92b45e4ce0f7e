import { isTotalLabel } from "../total-label.ts";
import { type CellPosition, type CellRange } from "./addresses.ts";
import { formulasOfRow } from "./affected-cells.ts";
import { hasFigure, readTypedCell } from "./cell-values.ts";
import { nextFilled } from "./chains.ts";
import { isTotalAt, type SheetMove, type Span } from "./moves.ts";
import { formatKind } from "./number-formats.ts";
import { findInputs } from "./references.ts";
import { cellAt, formulaIn, type Grid, type SheetCell, type Workbook } from "./sheet.ts";

/** The lists that a total adds up above itself. */
const listsOf = (grid: Grid, { row, col }: CellPosition): CellRange[] => {
  const formula = formulaIn(cellAt(grid, { row, col }));
  return findInputs(formula).references.flatMap(({ sheet, range }) =>
    sheet === null && range.minCol === col && isTotalAt(formula, "row", range.maxRow + 1)
      ? range
      : [],
  );
};

/** From the first to the last column of a list. In some of its rows, there are others between that are empty. */
function columnsOf(grid: Grid, { minRow, maxRow, minCol, maxCol }: CellRange): Span {
  const rows = grid.slice(Math.max(0, minRow - 1), maxRow + 1);
  const isFilled = (col: number) => rows.some((row) => (row[col]?.text ?? "") !== "");
  let [first, last] = [minCol, maxCol];
  while (isFilled(first - 1)) first--;
  while (isFilled(last + 1)) last++;
  return [first, last];
}

/** What a sum can't mix: a day or a rate among amounts is no entry. */
function measureOf({ text, style }: SheetCell): string {
  const kind = formatKind(style?.numberFormat ?? readTypedCell(text).format);
  return kind === "percent" || kind.startsWith("date") ? kind : "figure";
}

/**
 * Whether a new figure above a total is surely one of the list that this adds up. An entry reads its own row, and may go
 * on from another one, but what is calculated from several may be what is left of a budget, or an average.
 */
function isEntry(grid: Grid, { row, col }: CellPosition, list: CellRange, cols: Span): boolean {
  const cell = cellAt(grid, { row, col });
  const measure = measureOf(cell);
  const isLikeList = () =>
    grid.slice(list.minRow, list.maxRow + 1).some((cells) => measureOf(cells[col]!) === measure);
  if (measure !== "figure" && !isLikeList()) return false;
  const others = findInputs(formulaIn(cell)).references.filter(
    ({ sheet, range: { minRow, maxRow, minCol, maxCol } }) =>
      sheet === null &&
      minCol <= cols[1] &&
      maxCol >= cols[0] &&
      (minRow !== row || maxRow !== row),
  );
  return (
    others.length < 2 &&
    others.every(({ range }) => range.minRow === range.maxRow && range.maxRow < row)
  );
}

/** Whether a range begins in these rows, and reads these columns. */
const beginsIn = (range: CellRange, [first, end]: Span, cols: Span) =>
  range.minRow >= first && range.minRow < end && range.minCol <= cols[1] && range.maxCol >= cols[0];

/**
 * Whether something else begins with these rows, such as the list of the next month, or the deposit in =SUM(E2:E5)-E6.
 * Then they are no free ones.
 */
function haveOwnMeaning(workbook: Workbook, index: number, rows: Span, cols: Span): boolean {
  const nameOf = (sheet: number) => workbook[sheet]?.name.toLowerCase();
  return workbook.some(({ grid }, sheet) =>
    grid.some(
      (cells, row) =>
        !(sheet === index && row >= rows[0] && row < rows[1]) &&
        formulasOfRow(cells).some(({ references }) =>
          references.some(
            ({ sheet: name, range }) =>
              (name?.toLowerCase() ?? nameOf(sheet)) === nameOf(index) &&
              beginsIn(range, rows, cols),
          ),
        ),
    ),
  );
}

/**
 * People write the next entry into a free row above a total, or insert one there, and the total would leave it out, and
 * nobody would see that. The list then has the rows up to that one, and whatever reads the whole list takes them in.
 */
export function findGrownLists(
  workbook: Workbook,
  index: number,
  before: Grid,
  earlier: Workbook,
): SheetMove[] {
  const grid = workbook[index]?.grid ?? [];
  const old = earlier.map((sheet, at) => (at === index ? { ...sheet, grid: before } : sheet));
  const moves: SheetMove[] = [];
  const isFigureAt = (at: CellPosition) => hasFigure(cellAt(grid, at));
  const wasFigureAt = (at: CellPosition) => hasFigure(cellAt(before, at));

  function grow(list: CellRange, total: CellPosition): void {
    const { col } = total;
    const at = list.maxRow + 1;
    const cols = columnsOf(before, list);
    const inList = Array.from({ length: cols[1] - cols[0] + 1 }, (_, place) => cols[0] + place);
    const end = (nextFilled(grid, total.row, inList, -1) ?? -1) + 1;
    const isKnown = moves.some(({ at: row, grown }) => row === at && grown?.cols[0] === cols[0]);
    if (isKnown || end <= at) return;
    const areEntries = grid.slice(at, end).every((cells, place) => {
      const own = { row: at + place, col };
      // What the total has left out so far stays so.
      const isFree = !wasFigureAt(own) && (!isFigureAt(own) || isEntry(grid, own, list, cols));
      const texts = cells.slice(cols[0], cols[1] + 1).map(({ text }) => text);
      return isFree && !texts.some(isTotalLabel);
    });
    // Where a deposit is moved there, the total goes on to subtract it.
    const isCounted = findInputs(formulaIn(cellAt(grid, total))).references.some(
      ({ sheet, range }) => sheet === null && beginsIn(range, [at, end], cols),
    );
    if (areEntries && !isCounted && !haveOwnMeaning(old, index, [at, end], cols))
      moves.push({ axis: "row", at, count: 0, joins: "before", grown: { rows: end - at, cols } });
  }

  for (const [row, cells] of grid.entries()) {
    if (cells === before[row]) continue;
    for (const col of cells.keys()) {
      if (!isFigureAt({ row, col }) || wasFigureAt({ row, col })) continue;
      const total = { row: nextFilled(grid, row, [col], 1) ?? -1, col };
      for (const list of wasFigureAt(total) ? listsOf(grid, total) : []) grow(list, total);
    }
  }
  return moves;
}
