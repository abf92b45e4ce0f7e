import { type EvaluationContext, evaluateFormulaNode } from "./evaluate.ts";
import { type FormulaNode, parseFormula } from "./parser.ts";
import {
  cellAt,
  type Grid,
  gridWidth,
  isFormulaText,
  type SheetCell,
  type SheetModel,
  uneditedOrigin,
  type Workbook,
} from "./sheet.ts";
import { FormulaError, type FormulaValue, raise } from "./values.ts";

export type ValueGrid = readonly (readonly FormulaValue[])[];
/** By the id of the sheet. */
export type WorkbookValues = Map<string, ValueGrid>;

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

/** Cells are immutable, so only an edited one is parsed again. */
const parsedFormulas = new WeakMap<SheetCell, FormulaNode>();

function formulaOf(cell: SheetCell): FormulaNode {
  let node = parsedFormulas.get(cell);
  if (!node) parsedFormulas.set(cell, (node = parseFormula(cell.text.slice(1))));
  return node;
}

class Recalculation {
  readonly #byName = new Map<string, SheetRun>();
  /** The formulas under evaluation; each waits for the next. */
  readonly #pending: Task[] = [];
  readonly #recover: Recover | undefined;
  #depth = 0;

  constructor(recover?: Recover) {
    this.#recover = recover;
  }

  run(workbook: Workbook): WorkbookValues {
    const runs = workbook.map((model) => ({ model, sheet: this.#prepare(model) }));
    for (const key of ["loadedName", "name"] as const)
      for (const { model, sheet } of runs)
        if (model[key]) this.#byName.set(model[key].toLowerCase(), sheet);
    for (const { sheet } of runs)
      for (let row = 0; row < sheet.grid.length; row++)
        for (let col = 0; col < sheet.width; col++) if (this.#begin(sheet, row, col)) this.#drain();
    return new Map(runs.map(({ model, sheet }) => [model.id, sheet.values]));
  }

  #prepare({ grid }: SheetModel): SheetRun {
    const resolve = (name: string | null) =>
      name === null ? sheet : (this.#byName.get(name.toLowerCase()) ?? raise("#REF!"));
    const sheet: SheetRun = {
      grid,
      width: gridWidth(grid),
      values: grid.map((row) => row.map(({ text }) => text)),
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
    const cell = sheet.grid[row]?.[col];
    if (!cell || !isFormulaText(cell.text) || sheet.started[row * sheet.width + col]) return false;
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
    return sheet.values[row]?.[col] ?? "";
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
      return uneditedOrigin(cell)?.keptValue ?? evaluateFormulaNode(formulaOf(cell), context);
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
  new Recalculation(recover).run(workbook);
