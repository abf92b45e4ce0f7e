import type { CellPosition, CellRange } from "./addresses.ts";
import {
  findAffectedCells,
  formulasOfRow,
  withDependents,
  type WorkbookPosition,
} from "./affected-cells.ts";
import { isArrayFormula } from "./array-formulas.ts";
import { constantOf, isFormula } from "./cell-values.ts";
import { partFrom } from "./equal-cells.ts";
import { type EvaluationContext, evaluateArrayFormula, evaluateFormulaNode } from "./evaluate.ts";
import { parseFormula } from "./parser.ts";
import {
  blankCell,
  cellAt,
  type Grid,
  gridWidth,
  type SheetCell,
  sheetIndexes,
  uneditedOrigin,
  type Workbook,
} from "./sheet.ts";
import { calculateWithin, countRead } from "./time-limit.ts";
import { malformed } from "./tokenize.ts";
import {
  circular,
  FormulaError,
  formulaErrors,
  type FormulaValue,
  isCalculated,
  raise,
  uncalculated,
} from "./values.ts";

export type ValueGrid = readonly (readonly FormulaValue[])[];
/** By the id of the sheet. */
export type WorkbookValues = Map<string, ValueGrid>;

export interface ComputedWorkbook {
  workbook: Workbook;
  values: WorkbookValues;
}

interface SheetRun {
  hasHiddenRows: boolean;
  grid: Grid;
  width: number;
  values: FormulaValue[][];
  /** The formulas whose evaluation has not begun, by row and column. */
  waiting: Set<number>;
}

interface ReadColumns {
  rows: FormulaValue[][];
  last?: { minRow: number; maxRow: number; part: FormulaValue[][] };
}

type Task = { sheet: SheetRun; row: number; col: number };

/** The longest text in a cell. The limit also ends chains of formulas that each double a text. */
const maxTextLength = 32_767;
/** How much of a larger range counts; more only if a sheet has more. */
const usualRows = 1000;
const usualColumns = 100;
/** A list of 20,000 rows that each look through all of it takes a tenth. */
const longestCalculation = 10_000;
const mostColumns = 16;
/** How many references are followed by recursion before the call stack is unwound. */
const maxDepth = 100;
const unwind = new Error("The chain of references continues from an empty call stack");

/** A grid may be new, or have grown: each of its cells has a value, also where nothing was written. */
const withSizeOf = (grid: Grid, earlier: ValueGrid = []): FormulaValue[][] =>
  earlier.length === grid.length && earlier[0]?.length === gridWidth(grid)
    ? ([...earlier] as FormulaValue[][])
    : grid.map((cells, row) => cells.map((_, col) => earlier[row]?.[col] ?? null));

class Recalculation {
  readonly #sheets: SheetRun[];
  readonly #indexes: Map<string, number>;
  /**
   * The most rows and columns of a range. The same for all, wherever they begin: ranges of equal size
   * are calculated cell by cell.
   */
  readonly #most: { rows: number; cols: number };
  /** The formulas under evaluation; each waits for the next. */
  readonly #pending: Task[] = [];
  #depth = 0;
  /**
   * The rows that were read last, by their columns: in a long list, the formula of each row reads the same ones, or
   * one more for a growing total.
   */
  readonly #columns = new Map<string, ReadColumns>();

  constructor(workbook: Workbook, earlier: WorkbookValues) {
    this.#sheets = workbook.map(({ id, grid, hasHiddenRows = false }) => ({
      hasHiddenRows,
      grid,
      width: gridWidth(grid),
      values: withSizeOf(grid, earlier.get(id)),
      waiting: new Set(),
    }));
    this.#indexes = sheetIndexes(workbook);
    this.#most = {
      rows: this.#sheets.reduce((most, { grid }) => Math.max(most, grid.length), usualRows),
      cols: this.#sheets.reduce((most, { width }) => Math.max(most, width), usualColumns),
    };
  }

  /** Leaves the rows of the earlier values as they are. */
  compute(cells: WorkbookPosition[]): FormulaValue[][][] {
    const copied = new Set<FormulaValue[]>();
    for (const { sheet: index, row, col } of cells) {
      const sheet = this.#sheets[index];
      const cell = cellAt(sheet?.grid ?? [], { row, col });
      if (!sheet) continue;
      let values = sheet.values[row] ?? [];
      if (!copied.has(values)) copied.add((sheet.values[row] = values = [...values]));
      if (isFormula(cell)) sheet.waiting.add(row * sheet.width + col);
      values[col] = isFormula(cell) ? null : constantOf(cell);
    }
    for (const { sheet: index, row, col } of cells) {
      const sheet = this.#sheets[index];
      if (sheet && this.#begin(sheet, row, col)) this.#drain();
    }
    return this.#sheets.map(({ values }) => values);
  }

  #contextOf(own: SheetRun, position: CellPosition): EvaluationContext {
    const resolve = (name: string | null) =>
      name === null
        ? own
        : (this.#sheets[this.#indexes.get(name.toLowerCase()) ?? -1] ??
          raise(/[[:]/.test(name) ? uncalculated : formulaErrors.reference));
    return {
      position,
      getCell: (name, { row, col }) => this.#valueAt(resolve(name), row, col),
      filledPart: (range) => this.#filledPart(range),
      getRange: (name, range) => this.#valuesIn(resolve(name), range),
      getShownRange: (name, range) => {
        const source = resolve(name);
        if (source.hasHiddenRows) raise(uncalculated);
        return this.#valuesIn(source, range, (cell) => !/\bSUBTOTAL\(/i.test(cell.text));
      },
    };
  }

  #filledPart({ minRow, maxRow, minCol, maxCol }: CellRange): CellRange {
    return {
      minRow,
      minCol,
      maxRow: Math.min(maxRow, minRow + this.#most.rows - 1),
      maxCol: Math.min(maxCol, minCol + this.#most.cols - 1),
    };
  }

  #valuesIn(
    source: SheetRun,
    range: CellRange,
    counts?: (cell: SheetCell) => boolean,
  ): FormulaValue[][] {
    const { minRow, maxRow, minCol, maxCol } = this.#filledPart(range);
    countRead((maxRow - minRow + 1) * (maxCol - minCol + 1));
    const key = [this.#sheets.indexOf(source), minCol, maxCol, !counts].join();
    const columns = this.#columns.get(key) ?? { rows: [] };
    if (!this.#columns.has(key) && this.#columns.size === mostColumns) this.#columns.clear();
    this.#columns.set(key, columns);
    const { rows, last } = columns;
    if (last?.minRow === minRow && last.maxRow === maxRow) return last.part;
    for (let row = minRow; row <= maxRow; row++) {
      if (rows[row]) continue;
      const values = [];
      for (let col = minCol; col <= maxCol; col++)
        values.push(
          !counts || counts(cellAt(source.grid, { row, col }))
            ? this.#valueAt(source, row, col)
            : null,
        );
      // What could be read is final.
      rows[row] = values;
    }
    const part = partFrom(rows, minRow, maxRow);
    columns.last = { minRow, maxRow, part };
    return part;
  }

  /** Queues a formula that waits. Until it ends, a reference to it closes a loop. */
  #begin(sheet: SheetRun, row: number, col: number): boolean {
    if (!sheet.waiting.delete(row * sheet.width + col)) return false;
    const task = { sheet, row, col };
    this.#pending.push(task);
    store(task, circular);
    return true;
  }

  #valueAt(sheet: SheetRun, row: number, col: number): FormulaValue {
    if (col >= sheet.width) return null;
    if (sheet.waiting.size > 0 && this.#begin(sheet, row, col)) {
      if (++this.#depth > maxDepth) throw unwind;
      this.#finishLast();
      this.#depth--;
    }
    const value = sheet.values[row]?.[col] ?? null;
    return isCalculated(value) ? value : raise(value as FormulaError);
  }

  /** Formulas that an unwinding interrupted are evaluated again, the innermost first. */
  #drain(): void {
    while (this.#pending.length > 0) {
      this.#depth = 0;
      try {
        this.#finishLast();
      } catch (error) {
        if (error !== unwind) throw error;
      }
    }
  }

  #finishLast(): void {
    const index = this.#pending.length - 1;
    const task = this.#pending[index];
    if (!task) return;
    store(task, this.#evaluate(cellAt(task.sheet.grid, task), task));
    this.#pending.splice(index, 1);
  }

  #evaluate(cell: SheetCell, { sheet, row, col }: Task): FormulaValue {
    const node = parseFormula(cell);
    // A text that only begins like a formula.
    if (node === malformed) return cell.text;
    if (node instanceof FormulaError) return node;
    try {
      // To a formula, an empty cell is 0.
      // A file marks its array formulas.
      const record = uneditedOrigin(cell)?.record;
      const isArray = record ? record.arrayRange : isArrayFormula(node);
      const evaluate = isArray ? evaluateArrayFormula : evaluateFormulaNode;
      const value = evaluate(node, this.#contextOf(sheet, { row, col })) ?? 0;
      return typeof value === "string" && value.length > maxTextLength
        ? formulaErrors.value
        : value;
    } catch (error) {
      if (error instanceof FormulaError) return error;
      if (error === unwind) throw error;
      return uncalculated;
    }
  }
}

function store({ sheet, row, col }: Task, value: FormulaValue): void {
  const values = sheet.values[row];
  if (values) values[col] = value;
}

/** Computes these cells again, and takes the values of all others from before. */
export function recompute(
  workbook: Workbook,
  earlier: WorkbookValues,
  cells: WorkbookPosition[],
  milliseconds = longestCalculation,
): ComputedWorkbook {
  const values = calculateWithin(milliseconds, () =>
    new Recalculation(workbook, earlier).compute(cells),
  );
  return { workbook, values: new Map(workbook.map(({ id }, index) => [id, values[index] ?? []])) };
}

/** What a file stores as the result of a formula; undefined when it has none. */
function storedResult(cell: SheetCell): FormulaValue | undefined {
  const record = cell.loaded?.record;
  const hasResult = record && ((record.value ?? null) !== null || record.error);
  return hasResult ? constantOf(cell) : undefined;
}

/** Stored results count as they are. Only formulas without one, and those that read the clock, run. */
export function openWorkbook(workbook: Workbook): ComputedWorkbook {
  const missing: WorkbookPosition[] = [];
  let hasResults = false;
  const values: WorkbookValues = new Map(
    workbook.map(({ id, grid }, sheet) => [
      id,
      grid.map((cells, row) => {
        const formulas = new Set(formulasOfRow(cells).map(({ col }) => col));
        return cells.map((cell, col) => {
          if (cell === blankCell) return null;
          if (!formulas.has(col)) return constantOf(cell);
          const stored = storedResult(cell);
          if (stored === undefined) missing.push({ sheet, row, col });
          else hasResults = true;
          return stored ?? null;
        });
      }),
    ]),
  );
  const affected = hasResults
    ? withDependents(workbook, missing, ({ readsClock }) => readsClock)
    : missing;
  if (affected.length === 0) return { workbook, values };
  const computed = recompute(workbook, values, affected);
  for (const { sheet, row, col } of affected) {
    const { id = "", grid = [] } = workbook[sheet] ?? {};
    const [cells, cell] = [
      computed.values.get(id)?.[row] as FormulaValue[],
      cellAt(grid, { row, col }),
    ];
    if (!isCalculated(cells[col] ?? null)) cells[col] = storedResult(cell) ?? cells[col] ?? null;
  }
  return computed;
}

/** Computes again what differs from an earlier snapshot, and what depends on it. Never throws. */
export const computeWorkbook = (workbook: Workbook, earlier: ComputedWorkbook): ComputedWorkbook =>
  recompute(workbook, earlier.values, findAffectedCells(earlier.workbook, workbook));
