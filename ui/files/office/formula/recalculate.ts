import { findAffectedCells, formulasOfRow, type WorkbookPosition } from "./affected-cells.ts";
import { type EvaluationContext, evaluateFormulaNode } from "./evaluate.ts";
import { parseFormula } from "./parser.ts";
import {
  cellAt,
  type Grid,
  gridWidth,
  isFormulaText,
  type SheetCell,
  sheetIndexes,
  uneditedOrigin,
  type Workbook,
} from "./sheet.ts";
import { FormulaError, type FormulaValue, raise } from "./values.ts";

export type ValueGrid = readonly (readonly FormulaValue[])[];
/** By the id of the sheet. */
export type WorkbookValues = Map<string, ValueGrid>;

export interface ComputedWorkbook {
  workbook: Workbook;
  values: WorkbookValues;
  hasLoop: boolean;
}

/** May return a value to stand in place of a formula's error. */
type Recover = (cell: SheetCell) => FormulaValue | undefined;

interface SheetRun {
  grid: Grid;
  width: number;
  values: FormulaValue[][];
  /** One flag for each cell, set when its evaluation begins. */
  started: Uint8Array;
  context: EvaluationContext;
}

type Task = { sheet: SheetRun; row: number; col: number };

/** How many references are followed by recursion before the call stack is unwound. */
const maxDepth = 100;
const unwind = new Error("The chain of references continues from an empty call stack");

class Recalculation {
  readonly #workbook: Workbook;
  readonly #sheets: SheetRun[];
  readonly #indexes: Map<string, number>;
  /** The formulas under evaluation; each waits for the next. */
  readonly #pending: Task[] = [];
  readonly #recover: Recover | undefined;
  #depth = 0;
  hasLoop = false;

  constructor(workbook: Workbook, recover?: Recover) {
    this.#workbook = workbook;
    this.#sheets = workbook.map(({ grid }) => this.#prepare(grid));
    this.#indexes = sheetIndexes(workbook);
    this.#recover = recover;
  }

  computeAll(): WorkbookValues {
    for (const sheet of this.#sheets)
      sheet.values = sheet.grid.map((cells) => cells.map(({ text }) => text));
    for (const sheet of this.#sheets)
      sheet.grid.forEach((cells, row) => {
        for (const { col } of formulasOfRow(cells)) this.#compute(sheet, row, col);
      });
    return this.#values();
  }

  /** Takes the values of all other cells from `earlier`, which stays as it is. */
  computeOnly(cells: WorkbookPosition[], earlier: WorkbookValues): WorkbookValues {
    for (const [index, sheet] of this.#sheets.entries()) {
      const values = earlier.get(this.#workbook[index]?.id ?? "") ?? [];
      sheet.values = [...values] as FormulaValue[][];
      sheet.started.fill(1);
      for (const cell of cells.filter((each) => each.sheet === index)) {
        const { row, col } = cell;
        sheet.values[row] = sheet.values[row]?.with(col, cellAt(sheet.grid, cell).text) ?? [];
        sheet.started[row * sheet.width + col] = 0;
      }
    }
    // In the order of `computeAll`, so that a new loop is entered at the same cell.
    for (const cell of cells.toSorted(
      (a, b) => a.sheet - b.sheet || a.row - b.row || a.col - b.col,
    )) {
      const sheet = this.#sheets[cell.sheet];
      if (sheet) this.#compute(sheet, cell.row, cell.col);
    }
    return this.#values();
  }

  #compute(sheet: SheetRun, row: number, col: number): void {
    if (this.#begin(sheet, row, col)) this.#drain();
  }

  #values(): WorkbookValues {
    return new Map(this.#workbook.map(({ id }, index) => [id, this.#sheets[index]?.values ?? []]));
  }

  #prepare(grid: Grid): SheetRun {
    const resolve = (name: string | null) =>
      name === null
        ? sheet
        : (this.#sheets[this.#indexes.get(name.toLowerCase()) ?? -1] ?? raise("#REF!"));
    const sheet: SheetRun = {
      grid,
      width: gridWidth(grid),
      values: [],
      started: new Uint8Array(grid.length * gridWidth(grid)),
      context: {
        getCell: (name, { row, col }) => this.#valueAt(resolve(name), row, col),
        getRange: (name, { minRow, maxRow, minCol, maxCol }) => {
          const source = resolve(name);
          const rows = [];
          for (let row = minRow; row <= maxRow && row < source.grid.length; row++) {
            const values = [];
            for (let col = minCol; col <= maxCol && col < source.width; col++)
              values.push(this.#valueAt(source, row, col));
            if (values.length > 0) rows.push(values);
          }
          return rows;
        },
      },
    };
    return sheet;
  }

  /** Queues a formula that has not been begun. Until it ends, a reference to it closes a loop. */
  #begin(sheet: SheetRun, row: number, col: number): boolean {
    if (sheet.started[row * sheet.width + col]) return false;
    if (!isFormulaText(sheet.grid[row]?.[col]?.text ?? "")) return false;
    sheet.started[row * sheet.width + col] = 1;
    const task = { sheet, row, col };
    this.#pending.push(task);
    store(task, "#CIRCULAR!");
    return true;
  }

  #valueAt(sheet: SheetRun, row: number, col: number): FormulaValue {
    if (this.#begin(sheet, row, col)) {
      if (++this.#depth > maxDepth) throw unwind;
      this.#finishLast();
      this.#depth--;
    }
    const value = sheet.values[row]?.[col] ?? "";
    this.hasLoop ||= value === "#CIRCULAR!";
    return value;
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
    store(task, this.#evaluate(cellAt(task.sheet.grid, task), task.sheet.context));
    this.#pending.splice(index, 1);
  }

  #evaluate(cell: SheetCell, context: EvaluationContext): FormulaValue {
    try {
      return uneditedOrigin(cell)?.keptValue ?? evaluateFormulaNode(parseFormula(cell), context);
    } catch (error) {
      if (error === unwind) throw error;
      return this.#recover?.(cell) ?? (error instanceof FormulaError ? error.message : "#ERROR!");
    }
  }
}

function store({ sheet, row, col }: Task, value: FormulaValue): void {
  const values = sheet.values[row];
  if (values) values[col] = value;
}

/** Computes every cell once. Never throws: an error becomes the value of its cell. */
export const recalculateWorkbook = (workbook: Workbook, recover?: Recover): WorkbookValues =>
  new Recalculation(workbook, recover).computeAll();

/** As `recalculateWorkbook`, but after a small edit it computes only what the edit affects. */
export function computeWorkbook(workbook: Workbook, earlier?: ComputedWorkbook): ComputedWorkbook {
  const recalculation = new Recalculation(workbook);
  // The values in a loop depend on where it is entered, which any edit can change.
  const affected = earlier && !earlier.hasLoop && findAffectedCells(earlier.workbook, workbook);
  const values = affected
    ? recalculation.computeOnly(affected, earlier.values)
    : recalculation.computeAll();
  return { workbook, values, hasLoop: recalculation.hasLoop };
}
