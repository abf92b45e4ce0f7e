// A new entry of a list gets the formulas that the entries beside it have, as in other spreadsheet programs: else a
// total would leave it out.
import { regionAround } from "../sheets/region.ts";
import { isTotalLabel } from "../total-label.ts";
import type { CellPosition } from "./addresses.ts";
import { constantOf, hasFigure, isFormula } from "./cell-values.ts";
import {
  areBlankBetween,
  behind,
  columnsRead,
  copyEntry,
  copyFirst,
  countsOn,
  findBefore,
  isBalance,
  isSame,
  nextFilled,
  readBefore,
  secondEntry,
  sideOfSum,
} from "./chains.ts";
import { isTotalAt } from "./moves.ts";
import { findInputs } from "./references.ts";
import { cellAt, formulaIn, type Grid, type PlacedCell, type SheetCell } from "./sheet.ts";
import type { FormulaValue } from "./values.ts";

interface EntryFormula {
  cell: SheetCell;
  /** Other entries have it as well, or it surely is a balance. */
  isSure: boolean;
  /** Where it goes on from another entry, or others from it: as it goes on from a row, and on which side that is. */
  chain?: { side: number; after: (before: number) => SheetCell };
}

/** Whether a total adds up the new entry, and of the others only the one beside it. */
function isOnlyFormula(
  grid: Grid,
  { row, col }: CellPosition,
  beside: number,
  total: number | undefined,
): boolean {
  const formula = formulaIn(cellAt(grid, { row: total ?? -1, col }));
  return findInputs(formula).references.some(({ sheet, range: { minRow, maxRow, minCol } }) => {
    const isWithin = [row, beside].every((each) => each >= minRow && each <= maxRow);
    const filled = grid.slice(minRow, maxRow + 1).filter((cells) => cells[col]?.text);
    return sheet === null && minCol === col && isWithin && filled.length === 1;
  });
}

/** What a new entry has in a column, as the one in the row `beside` it, up or down. */
function formulaLike(
  grid: Grid,
  { row, col }: CellPosition,
  beside: number,
): EntryFormula | undefined {
  const model = cellAt(grid, { row: beside, col });
  const step = Math.sign(beside - row);
  const second = secondEntry(grid, { row: beside, col }, step);
  if (second) {
    const after = (before: number) => copyEntry(cellAt(grid, second), second.row, row, before);
    return { cell: copyFirst(model, beside, row), isSure: true, chain: { side: -step, after } };
  }
  if (!isFormula(model)) return undefined;
  const read = findBefore(grid, { row: beside, col });
  // It goes on from this very row already.
  if (read?.row === row) return undefined;
  const isBetween = read !== undefined && (read.row - row) * step < 0;
  const isCarried = read?.cols.some((each) => cellAt(grid, { row: beside, col: each }).text !== "");
  const before = read && (isBetween || !isCarried ? read.row : beside);
  const after = (from?: number) => copyEntry(model, beside, row, from);
  const cell = after(before);
  const isLike = (other: number | undefined) =>
    other !== undefined &&
    other !== beside &&
    // Prices may all be compared with the first one.
    (!read || findBefore(grid, { row: other, col }) !== undefined) &&
    isSame(copyEntry(cellAt(grid, { row: other, col }), other, row, before), cell);
  const others = [1, -1].flatMap((side) => {
    const next = nextFilled(grid, row, [col], side);
    return [next, next === undefined ? undefined : nextFilled(grid, next, [col], side)];
  });
  const side = read ? Math.sign(read.row - beside) : sideOfSum(formulaIn(model), beside);
  const isSecond =
    read && secondEntry(grid, { row: read.row, col }, Math.sign(beside - read.row))?.row === beside;
  const isSure =
    isBalance(grid, { row: beside, col }) ||
    isSecond ||
    others.some(isLike) ||
    (!read && others.some((total) => isOnlyFormula(grid, { row, col }, beside, total)));
  return { cell, isSure, chain: side === undefined ? undefined : { side, after } };
}

/** The formula of the nearest entry beside a new one. */
function findFormula(
  grid: Grid,
  at: CellPosition,
  isBeside = (_row: number) => true,
): EntryFormula | undefined {
  const rows = [-1, 1]
    .flatMap((step) => nextFilled(grid, at.row, [at.col], step) ?? [])
    .filter(isBeside)
    .toSorted((a, b) => Math.abs(a - at.row) - Math.abs(b - at.row));
  const isPassed = (row: number) => {
    const from = readBefore(formulaIn(cellAt(grid, { row, col: at.col })), row)?.row ?? row;
    return (from - at.row) * (row - at.row) < 0;
  };
  // The next date stays as it is, and the user says which one the new entry has.
  if (rows.some((row) => isPassed(row) && countsOn(grid, { row, col: at.col }))) return undefined;
  const found = rows.flatMap((row) => formulaLike(grid, at, row) ?? []);
  const sure = found.filter(({ isSure }) => isSure);
  // An opening or closing balance may stand nearer, and only repeats another one.
  const isOfEntry = ({ cell }: EntryFormula) => columnsRead(formulaIn(cell), at.row).length > 0;
  return sure.find(isOfEntry) ?? sure[0] ?? found[0];
}

const isTotalRow = (grid: Grid, row: number) =>
  (grid[row] ?? []).some(
    (cell) => isTotalLabel(cell.text) || isTotalAt(formulaIn(cell), "row", row),
  );

/** The nearest entries of a list, above a new one and below it, which have a figure where this has its first. */
function entriesBeside(grid: Grid, { row, col }: CellPosition): [above: number[], below: number[]] {
  const find = (step: number) => {
    const entries: number[] = [];
    // Between two entries may be other new rows, which are still to be filled.
    const isWithin = hasFigure(cellAt(grid, { row: row - step, col }));
    for (let at = row + step; Math.abs(at - row) < 20 && entries.length < 5; at += step) {
      const cells = grid[at] ?? [];
      const amount = cellAt(grid, { row: at, col });
      if (isWithin && cells.every(({ text }) => text === "")) continue;
      const isCalculated = findInputs(formulaIn(amount)).references.length > 0;
      if (isCalculated || !cells.some(hasFigure) || isTotalRow(grid, at)) break;
      if (hasFigure(amount)) entries.push(at);
    }
    return entries;
  };
  return [find(-1), find(1)];
}

/**
 * The formula that the two entries beside a new one have, or all of the nearest five but one: that is an exception, such as
 * a receipt with several rates of tax. A discount that some get, or a column for the hours of each person, is no rule.
 */
function findCommon(
  grid: Grid,
  { row, col }: CellPosition,
  [above, below]: readonly [number[], number[]],
): SheetCell | undefined {
  const distance = (at: number) => Math.abs(at - row);
  const nearest = [...above, ...below].toSorted((a, b) => distance(a) - distance(b)).slice(0, 5);
  const pair = above.length > 0 ? above.slice(0, 2) : below.slice(0, 2);
  for (const rows of [pair, [...above.slice(0, 1), ...below.slice(0, 1)], nearest]) {
    const cells = rows
      .toSorted((a, b) => a - b)
      .map((at) => copyEntry(cellAt(grid, { row: at, col }), at, row));
    const common = cells.find((cell, index) => {
      const next = cells[index + 1];
      const exceptions = cells.filter((other) => !isSame(other, cell));
      return isFormula(cell) && next && isSame(cell, next) && exceptions.length < 2;
    });
    // A balance goes on from each entry.
    const isChain = rows.some((at) => findBefore(grid, { row: at, col }));
    if (common && !isChain && !sideOfSum(formulaIn(common), row)) return common;
  }
  return undefined;
}

/**
 * What a new row of a table has in a column where that in the row `beside` has a formula, as each entry does, or where the
 * others go on from it.
 */
export function continueColumn(
  grid: Grid,
  at: CellPosition,
  beside: number,
): SheetCell | undefined {
  const model = cellAt(grid, { ...at, row: beside });
  if (model.text === "") return undefined;
  const found = findFormula(grid, at);
  const isOfColumn = isFormula(model)
    ? found?.isSure || columnsRead(formulaIn(model), beside).length > 0
    : found?.isSure && found.chain !== undefined;
  return isOfColumn ? found?.cell : undefined;
}

/** The formulas of a list for a new entry, once its first figure is typed that they read. */
export function formulasOfEntry(grid: Grid, typed: CellPosition): PlacedCell[] {
  const { row } = typed;
  const entry = grid[row] ?? [];
  if (entry.some(({ text }) => isTotalLabel(text))) return [];
  // A code or category brings no formula, so it may stand there before the first figure does.
  const isFigure = (col: number) => hasFigure(cellAt(grid, { row, col }));
  const isText = (col: number) => cellAt(grid, { row, col }).text !== "" && !isFigure(col);
  const entries = entriesBeside(grid, typed);
  const besides = entries.flatMap((rows, side) => {
    // The first one of a list has nothing before it to compare with.
    const others = rows.length < 5 ? rows.slice(0, -1) : rows;
    return others.slice(0, 2 - side);
  });
  const found = entry.flatMap((cell, col) => {
    const isOpen = cell.text === "" && col !== typed.col;
    const above = isOpen ? nextFilled(grid, row, [col], -1) : undefined;
    // A year that is typed above a list is a heading.
    if (above === undefined) return [];
    const isBeside = (at: number) => {
      // Its total has formulas of its own, and a figure below it is no entry.
      if (isTotalRow(grid, at)) return false;
      if (Math.abs(at - row) === 1) return true;
      // Other new rows may stand between them, which are still to be filled.
      const isFree = (other: number) => areBlankBetween(grid, row, other);
      const from = readBefore(formulaIn(cellAt(grid, { row: at, col })), at)?.row;
      if (from !== undefined && (from - row) * (at - row) < 0 && isFree(from) && isFree(at))
        return true;
      const ends =
        at > row ? (grid[row - 1] ?? []) : [typed.col, col].map((each) => grid[row + 1]?.[each]);
      if (ends.some((one) => one && one.text !== "") && isFree(at)) return true;
      // The name of a month may stand between them, or an entry without an amount. Below a total, the list has ended.
      const between = grid.slice(Math.min(at, row) + 1, Math.max(at, row));
      const hasEnded = between.some(
        (cells) => hasFigure(cells[typed.col]!) || cells.some(isFormula),
      );
      const { minRow, maxRow } = regionAround(grid, { row: at, col });
      return !hasEnded && row >= minRow - 1 && row <= maxRow + 1;
    };
    const nearest = findFormula(grid, { row, col }, isBeside);
    // Where only the last entry of each day has a balance, or the second line of each article a sum, it is no rule.
    const hasGap = besides.some((at) => grid[at]?.[col]?.text === "");
    const isKnown = nearest?.isSure && !hasGap && (nearest.chain || entries.flat().length < 2);
    const formula = isKnown ? nearest.cell : findCommon(grid, { row, col }, entries);
    if (!formula) return [];
    const { text, plain, style } = formula;
    const placed = { text, plain, style: cell.style ?? style, loaded: cell.loaded };
    return [{ row, col, cell: placed, read: columnsRead(formulaIn(formula), row) }];
  });
  const known = new Set([typed.col]);
  const added = new Set<(typeof found)[number]>();
  for (let count = -1; count < added.size;) {
    count = added.size;
    for (const formula of found) {
      const { col, read } = formula;
      const isRead = [...added].some((other) => other.read.includes(col));
      // A row whose formula was cleared stays as it is.
      const isNew = !read.some(isFigure);
      if (!isNew || !(isRead || read.some((each) => known.has(each)))) continue;
      known.add(col);
      added.add(formula);
    }
  }
  // Running numbers read nothing of their own row, and the name of an article only its code.
  const others = added.size > 0 ? found.filter(({ read }) => read.every(isText)) : [];
  return [...new Set([...added, ...others])].map(({ col, cell }) => ({ row, col, cell }));
}

/** Whether a row has its place in a list, as that of a table has at once, and the formula means the same there. */
function hasPlace(grid: Grid, at: CellPosition, own: SheetCell): boolean {
  const [there, { row }] = [cellAt(grid, at), at];
  const [second] = [1, -1].flatMap((step) => secondEntry(grid, at, step) ?? []);
  if (second) return isSame(copyEntry(own, row, second.row, row), cellAt(grid, second));
  const before = isFormula(there) ? readBefore(formulaIn(there), row) : undefined;
  return before !== undefined && isSame(copyEntry(own, row, row, before.row), there);
}

/**
 * An entry that is pasted into a list goes on from the ones around it there. `cells` are not in the grid yet; `copied` is
 * how they would be as copies, where they were cut.
 */
export function asEntries(
  grid: Grid,
  cells: readonly PlacedCell[],
  copied: readonly PlacedCell[],
): PlacedCell[] {
  const rows = new Set(cells.map(({ row }) => row));
  const around = grid.map((entry, row) => (rows.has(row) ? [] : entry));
  return cells.map((placed, index) => {
    const { row, col, cell } = placed;
    const own = copied[index]!.cell;
    const old = cellAt(grid, { row, col });
    if (isFormula(own) && old.text !== "" && hasPlace(grid, { row, col }, own))
      return { row, col, cell: { ...cell, text: old.text, plain: old.plain } };
    const there = isFormula(own) ? findFormula(around, { row, col }) : undefined;
    if (!there?.isSure || !there.chain) return placed;
    const { side, after } = there.chain;
    const before = readBefore(formulaIn(own), row);
    if (!before || !isSame(after(before.row), own)) return placed;
    const { text, plain } = rows.has(row + side) ? after(row + side) : there.cell;
    return { row, col, cell: { ...cell, text, plain } };
  });
}

/**
 * Whoever copies the line below into a new row, or the first one of a list to its end, has a balance that reads some row
 * further up, or none. It goes on from the entry right beside it. All else is copied as it is: a whole list may begin
 * another one.
 */
export function asNextEntries(
  grid: Grid,
  cells: readonly PlacedCell[],
  copied: readonly PlacedCell[],
): PlacedCell[] {
  const entries = asEntries(grid, cells, copied);
  return cells.map((own, index) => {
    const entry = entries[index]!;
    const { row, col } = own;
    const isFilled = (at: number) => cellAt(grid, { row: at, col }).text !== "";
    const before = readBefore(formulaIn(entry.cell), row)?.row;
    const isBeside = [row - 1, row + 1].some(isFilled) && !isFilled(row);
    return isBeside && before !== undefined && areBlankBetween(grid, row, before) ? entry : own;
  });
}

/**
 * Whoever types the number that the next entry has so far writes an entry before it. The running numbers then go on from
 * the new one: else there would be two with the same number.
 */
export function countOn(
  grid: Grid,
  values: readonly (readonly FormulaValue[])[],
  { row, col, cell }: PlacedCell,
): PlacedCell[] {
  return [1, -1].flatMap((step) => {
    const next = nextFilled(grid, row, [col], step);
    if (next === undefined || values[next]?.[col] !== constantOf(cell)) return [];
    const number = cellAt(grid, { row: next, col });
    const from = behind(grid, { row: next, col });
    const isPassed = from !== undefined && (from - row) * step < 0;
    const isNumber = columnsRead(formulaIn(number), next).length === 0;
    return isPassed && isNumber && !countsOn(grid, { row: next, col })
      ? [{ row: next, col, cell: copyEntry(number, next, next, row) }]
      : [];
  });
}
