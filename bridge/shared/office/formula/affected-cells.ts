import { type CellPosition, type CellRange, isInRange, type SheetRange } from "./addresses.ts";
import { partsOf } from "./array-formulas.ts";
import { isFormula } from "./cell-values.ts";
import { type FormulaNode, parseFormula } from "./parser.ts";
import { findInputs, type FormulaInputs } from "./references.ts";
import {
  blankCell,
  cellAt,
  formulaIn,
  type SheetCell,
  sheetIndexes,
  type Workbook,
} from "./sheet.ts";
import { FormulaError } from "./values.ts";

/** `sheet` is the position of the sheet in its workbook. */
export type WorkbookPosition = CellPosition & { sheet: number };

export type RowFormula = FormulaInputs & { col: number };

/** Called with the position of each formula. */
type FormulaTest = (formula: RowFormula, sheet: number, row: number) => boolean;

/** The cells whose content differs between two snapshots, and the formulas that depend on them. */
export function findAffectedCells(before: Workbook, after: Workbook): WorkbookPosition[] {
  const changed = findChangedCells(before, after);
  const movedNames = findMovedNames(before, after);
  const hasChange = changed.length > 0 || movedNames.size > 0;
  return withDependents(
    after,
    changed,
    ({ readsClock, readsUnknown, references }) =>
      readsClock ||
      (hasChange && readsUnknown) ||
      (movedNames.size > 0 &&
        references.some(({ sheet }) => sheet !== null && movedNames.has(sheet.toLowerCase()))),
  );
}

function findChangedCells(before: Workbook, after: Workbook): WorkbookPosition[] {
  const oldGrids = new Map(before.map(({ id, grid }) => [id, grid]));
  const changed: WorkbookPosition[] = [];
  for (const [sheet, { id, grid }] of after.entries()) {
    const oldGrid = oldGrids.get(id) ?? [];
    for (const [row, cells] of grid.entries()) {
      if (cells === oldGrid[row]) continue;
      for (const [col, cell] of cells.entries()) {
        const old = cellAt(oldGrid, { row, col });
        // A formula with a mistake may have the text of the right one, which is kept with the signs of files.
        const isSame =
          cell === old ||
          (cell.text === old.text &&
            cell.loaded === old.loaded &&
            formulaIn(cell) === formulaIn(old));
        if (!isSame) changed.push({ sheet, row, col });
      }
    }
  }
  return changed;
}

/** The names that now mean another sheet, or none. */
function findMovedNames(before: Workbook, after: Workbook): Set<string> {
  const idsByName = (workbook: Workbook) =>
    new Map([...sheetIndexes(workbook)].map(([name, index]) => [name, workbook[index]?.id]));
  const [old, now] = [idsByName(before), idsByName(after)];
  return new Set([...old.keys(), ...now.keys()].filter((name) => old.get(name) !== now.get(name)));
}

export const keyOf = ({ sheet, row, col }: WorkbookPosition) => `${sheet} ${row} ${col}`;

/** Beyond so many cells, finding the formulas that read each one needs an index. */
const maxCellsWithoutIndex = 10;

/** Adds the formulas that `isAffected` finds, and all that depend on any of the cells. */
export function withDependents(
  workbook: Workbook,
  changed: WorkbookPosition[],
  isAffected: FormulaTest,
): WorkbookPosition[] {
  const indexes = sheetIndexes(workbook);
  const sheetOf: SheetFinder = ({ sheet }, own) =>
    sheet === null ? own : indexes.get(sheet.toLowerCase());
  const affected = [...changed];
  const found = new Set(changed.map(keyOf));
  // This runs over all formulas within a key press, so it allocates only for those that it adds.
  const addWhere = (isWanted: FormulaTest) => (formula: RowFormula, sheet: number, row: number) => {
    if (!isWanted(formula, sheet, row)) return;
    const cell = { sheet, row, col: formula.col };
    const key = keyOf(cell);
    if (!found.has(key)) affected.push(cell);
    found.add(key);
  };
  forEachFormula(workbook, addWhere(isAffected));
  let index: FormulaIndex | undefined;
  // The list grows while it is walked.
  for (const [position, cell] of affected.entries()) {
    if (position === maxCellsWithoutIndex) index = new FormulaIndex(workbook, sheetOf);
    const add = addWhere(({ references }, own) =>
      references.some(
        (reference) => isInRange(reference.range, cell) && sheetOf(reference, own) === cell.sheet,
      ),
    );
    if (index) index.forEachReader(cell, add);
    else forEachFormula(workbook, add);
  }
  return affected;
}

/** The position of the sheet that a formula of another one, or of the same, refers to. */
type SheetFinder = (reference: SheetRange, own: number) => number | undefined;

type FormulaVisit = (formula: RowFormula, sheet: number, row: number) => void;

function forEachFormula(workbook: Workbook, visit: FormulaVisit): void {
  workbook.forEach(({ grid }, sheet) =>
    grid.forEach((cells, row) => {
      for (const formula of formulasOfRow(cells)) visit(formula, sheet, row);
    }),
  );
}

type Entries = Parameters<FormulaVisit>[];

/** Ranges with the formulas that read them, by their address. In a long list, most read the same ones. */
type Readers = Map<string, { sheet: number; range: CellRange; entries: Entries }>;

const blockSize = 64;
const maxBlocks = 4;

/** The formulas by what they read: one cell, a range within a few blocks, or a larger one. */
class FormulaIndex {
  readonly #ofCell = new Map<number, Entries>();
  readonly #ofBlock = new Map<number, Readers>();
  /** By the sheet and columns. */
  readonly #ofColumns = new Map<string, Readers>();

  constructor(workbook: Workbook, sheetOf: SheetFinder) {
    forEachFormula(workbook, (...entry) => {
      for (const reference of entry[0].references)
        this.#add(entry, sheetOf(reference, entry[1]) ?? -1, reference.range);
    });
  }

  #add(entry: Entries[number], sheet: number, range: CellRange): void {
    const { minRow, maxRow, minCol, maxCol } = range;
    if (minRow === maxRow && minCol === maxCol) {
      const cell = numberOf({ sheet, row: minRow, col: minCol });
      getOrAdd(this.#ofCell, cell, () => []).push(entry);
      return;
    }
    const blocks = blocksOf(sheet, range);
    const places = blocks
      ? blocks.map((block) => getOrAdd(this.#ofBlock, block, () => new Map()))
      : [getOrAdd(this.#ofColumns, [sheet, minCol, maxCol].join(), () => new Map())];
    const address = [minRow, maxRow, minCol, maxCol].join();
    for (const readers of places)
      getOrAdd(readers, address, () => ({ sheet, range, entries: [] })).entries.push(entry);
  }

  /** Visits the formulas of a range only for the first of its cells. */
  forEachReader(cell: WorkbookPosition, visit: FormulaVisit): void {
    for (const entry of this.#ofCell.get(numberOf(cell)) ?? []) visit(...entry);
    const block = this.#ofBlock.get(numberOf(blockOf(cell)));
    for (const readers of [...(block ? [block] : []), ...this.#ofColumns.values()])
      for (const [address, { sheet, range, entries }] of readers) {
        // All of these have the same columns.
        if (readers !== block && !isInColumns(range, sheet, cell)) break;
        if (sheet !== cell.sheet || !isInRange(range, cell)) continue;
        for (const entry of entries) visit(...entry);
        readers.delete(address);
      }
  }
}

const isInColumns = ({ minCol, maxCol }: CellRange, sheet: number, cell: WorkbookPosition) =>
  sheet === cell.sheet && cell.col >= minCol && cell.col <= maxCol;

/** Sheets have up to a million rows and 16,384 columns. */
const numberOf = ({ sheet, row, col }: WorkbookPosition) => (sheet * 2 ** 20 + row) * 2 ** 14 + col;

const blockOf = ({ sheet, row, col }: WorkbookPosition): WorkbookPosition => ({
  sheet,
  row: Math.floor(row / blockSize),
  col: Math.floor(col / blockSize),
});

/** Undefined for too many. */
function blocksOf(sheet: number, range: CellRange): number[] | undefined {
  const first = blockOf({ sheet, row: range.minRow, col: range.minCol });
  const last = blockOf({ sheet, row: range.maxRow, col: range.maxCol });
  if ((last.row - first.row + 1) * (last.col - first.col + 1) > maxBlocks) return undefined;
  const blocks = [];
  for (let { row } = first; row <= last.row; row++)
    for (let { col } = first; col <= last.col; col++) blocks.push(numberOf({ sheet, row, col }));
  return blocks;
}

function getOrAdd<Key, Value>(map: Map<Key, Value>, key: Key, create: () => Value): Value {
  let value = map.get(key);
  if (value === undefined) map.set(key, (value = create()));
  return value;
}

/** Snapshots share their unchanged rows, so only an edited one is searched again. */
const formulasByRow = new WeakMap<readonly SheetCell[], RowFormula[]>();

export function formulasOfRow(cells: readonly SheetCell[]): RowFormula[] {
  let formulas = formulasByRow.get(cells);
  if (formulas) return formulas;
  formulasByRow.set(cells, (formulas = []));
  for (const [col, cell] of cells.entries())
    if (cell !== blankCell && isFormula(cell)) formulas.push({ col, ...inputsOf(cell) });
  return formulas;
}

const endsWithCell = /,[^,():]*[A-Z]\$?\d+\s*\)/i;

function inputsOf(cell: SheetCell): FormulaInputs {
  const text = formulaIn(cell);
  const inputs = findInputs(text);
  if (!/\b(?:SUM|AVERAGE)IF\(/i.test(text)) return inputs;
  // Mostly both ranges are of one size. To read thousands of formulas word by word takes long.
  const sizes = inputs.references.map(
    ({ range }) => `${range.maxRow - range.minRow} ${range.maxCol - range.minCol}`,
  );
  if (!endsWithCell.test(text) && new Set(sizes.filter((size) => size !== "0 0")).size < 2)
    return inputs;
  const node = parseFormula(cell);
  const summed = node instanceof FormulaError ? [] : findSummed(node);
  if (summed.length === 0) return inputs;
  return { ...inputs, readsPlaces: true, references: [...inputs.references, ...summed] };
}

/** SUMIF(A1:A9,"x",C1) reads C1:C9. */
function findSummed(node: FormulaNode): SheetRange[] {
  const found = partsOf(node).flatMap(findSummed);
  if (node.type !== "call" || !/^(?:SUM|AVERAGE)IF$/.test(node.name)) return found;
  const [tested, , summed] = node.args;
  if (tested?.type !== "range" || summed?.type !== "range") return found;
  const { minRow, minCol } = summed.range;
  const maxRow = minRow + tested.range.maxRow - tested.range.minRow;
  const maxCol = minCol + tested.range.maxCol - tested.range.minCol;
  if (maxRow <= summed.range.maxRow && maxCol <= summed.range.maxCol) return found;
  return [...found, { sheet: summed.sheet, range: { minRow, minCol, maxRow, maxCol } }];
}
