import { type CellPosition, isInRange, type SheetRange } from "./addresses.ts";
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

type RowFormula = FormulaInputs & { col: number };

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
        if (cell !== old && (cell.text !== old.text || cell.loaded !== old.loaded))
          changed.push({ sheet, row, col });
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

const keyOf = ({ sheet, row, col }: WorkbookPosition) => `${sheet} ${row} ${col}`;

/** Beyond so many cells, finding the formulas that read each one needs an index. */
const maxCellsWithoutIndex = 100;

/** Adds the formulas that `isAffected` finds, and all that depend on any of the cells. */
export function withDependents(
  workbook: Workbook,
  changed: WorkbookPosition[],
  isAffected: FormulaTest,
): WorkbookPosition[] {
  const indexes = sheetIndexes(workbook);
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
    if (position === maxCellsWithoutIndex) index = new FormulaIndex(workbook);
    const add = addWhere(({ references }, own) =>
      references.some(
        ({ sheet, range }) =>
          isInRange(range, cell) &&
          (sheet === null ? own : indexes.get(sheet.toLowerCase())) === cell.sheet,
      ),
    );
    if (index) index.forEachNear(cell, add);
    else forEachFormula(workbook, add);
  }
  return affected;
}

type FormulaVisit = (formula: RowFormula, sheet: number, row: number) => void;

function forEachFormula(workbook: Workbook, visit: FormulaVisit): void {
  workbook.forEach(({ grid }, sheet) =>
    grid.forEach((cells, row) => {
      for (const formula of formulasOfRow(cells)) visit(formula, sheet, row);
    }),
  );
}

const blockHeight = 64;
const maxBlocks = 4;

/** The formulas by the blocks of rows that they read, in whatever sheet. */
class FormulaIndex {
  readonly #blocks = new Map<number, Parameters<FormulaVisit>[]>();
  /** The formulas that read many rows. */
  readonly #tall: Parameters<FormulaVisit>[] = [];

  constructor(workbook: Workbook) {
    forEachFormula(workbook, (...entry) => {
      const blocks = new Set<number>();
      for (const { range } of entry[0].references) {
        const [from, to] = [blockOf(range.minRow), blockOf(range.maxRow)];
        if (to - from > maxBlocks) return void this.#tall.push(entry);
        for (let block = from; block <= to; block++) blocks.add(block);
      }
      for (const block of blocks) {
        const entries = this.#blocks.get(block);
        if (entries) entries.push(entry);
        else this.#blocks.set(block, [entry]);
      }
      return undefined;
    });
  }

  forEachNear({ row }: CellPosition, visit: FormulaVisit): void {
    for (const entry of this.#blocks.get(blockOf(row)) ?? []) visit(...entry);
    for (const entry of this.#tall) visit(...entry);
  }
}

const blockOf = (row: number) => Math.floor(row / blockHeight);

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
