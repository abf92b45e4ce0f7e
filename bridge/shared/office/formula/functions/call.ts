import type { CellPosition, CellRange, SheetRange } from "../addresses.ts";
import type { FormulaValue } from "../values.ts";

/** The arguments of one call. Each is evaluated when it is asked for; an error in it is thrown. */
export interface CallArguments {
  readonly count: number;
  /** Where the formula stands. */
  readonly position: CellPosition;
  /** False for an argument that was left out. */
  has(index: number): boolean;
  value(index: number, fallback?: FormulaValue): FormulaValue;
  /** The value, which may be an error. */
  result(index: number): FormulaValue;
  number(index: number, fallback?: number): number;
  text(index: number, fallback?: string): string;
  boolean(index: number, fallback?: boolean): boolean;
  /** Undefined for an argument that is not written as a range. */
  range(index: number): SheetRange | undefined;
  /** Whether it is one, or several values that are calculated from one. */
  hasCells(index: number): boolean;
  /** The beginning of a very large range, which `rows` returns. */
  filledPart(range: CellRange): CellRange;
  cells(range: SheetRange): FormulaValue[][];
  /** The cells of a range, or what a calculation with ranges gives for each of them. */
  rows(index: number): FormulaValue[][];
  /** The cells of a range without subtotals among them. */
  shownRows(index: number): FormulaValue[][];
  /** The values of several arguments, with all cells of each range. Some may be errors. */
  values(from?: number, to?: number): FormulaValue[];
  /** The numbers among them. In a range, texts, TRUE and FALSE don't count. */
  numbers(from?: number, to?: number): number[];
}

export interface FormulaFunction {
  /** The least and the most arguments that it takes. */
  arity: [number, number];
  /** Otherwise it is called for each cell where a calculation is with whole ranges. */
  takesRanges?: boolean;
  run: (args: CallArguments) => FormulaValue | FormulaValue[][];
}

export type FunctionTable = Partial<Record<string, FormulaFunction>>;

type Run = FormulaFunction["run"];

export const define = (least: number, most: number, run: Run): FormulaFunction => ({
  arity: [least, most],
  run,
});

export const defineForRanges = (least: number, most: number, run: Run): FormulaFunction => ({
  arity: [least, most],
  takesRanges: true,
  run,
});
