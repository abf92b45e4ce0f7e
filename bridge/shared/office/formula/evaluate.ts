/*
 * Turns a parsed formula into its value, in two ways. evaluateFormulaNode wants one value, so a
 * range there means one cell, while evaluateMatrix works out whole tables, for array formulas and
 * for functions that take ranges. Both reach the functions through run, which hands them a
 * NodeArguments that evaluates an argument when the function asks for it. Where one value is
 * wanted an error is thrown, while in a table it stays the value of its cell; orRaise and resultOf
 * change one form into the other, but resultOf lets uncalculated through.
 */
import type { CellPosition, CellRange, SheetRange } from "./addresses.ts";
import { compareValues, isComparison } from "./compare.ts";
import type { CallArguments } from "./functions/call.ts";
import { formulaFunctions } from "./functions/index.ts";
import type { FormulaNode } from "./parser.ts";
import { countRead } from "./time-limit.ts";
import {
  FormulaError,
  formulaErrors,
  type FormulaValue,
  isCalculated,
  power,
  raise,
  uncalculated,
  valueToBoolean,
  valueToNumber,
  valueToLocalText,
} from "./values.ts";

type Matrix = FormulaValue[][];

/** What a formula can read. A null sheet is its own. */
export interface EvaluationContext {
  /**
   * The cell of the formula itself, from which cellBeside takes the row or column for a range that
   * stands for one value.
   */
  position: CellPosition;
  getCell(sheet: string | null, position: CellPosition): FormulaValue;
  /** The beginning of a very large range, which holds all that is filled. */
  filledPart(range: CellRange): CellRange;
  /** Returns only that part. */
  getRange(sheet: string | null, range: CellRange): Matrix;
  /** Without subtotals. Throws when some rows are hidden, which don't count either. */
  getShownRange(sheet: string | null, range: CellRange): Matrix;
}

/** A difference that is only noise of binary fractions is 0. */
function sum(a: number, b: number): number {
  const result = a + b;
  // For 0.3-0.1-0.2, a is about 0.2 and the result about -2.8e-17, which is below the limit of
  // 2e-16 and becomes 0. Where a is 0 the limit is 0 too, so a tiny b is kept.
  return Math.abs(result) < Math.abs(a) * 1e-15 ? 0 : result;
}

/**
 * Without this, an overflow such as 1E308*10 would go on as Infinity.
 */
const finite = (number: number) => (Number.isFinite(number) ? number : raise(formulaErrors.number));

/**
 * Division looks at b first, because finite would otherwise report the number error for it. The
 * other overflows are left to finite.
 */
const arithmetic = {
  "+": sum,
  "-": (a: number, b: number) => sum(a, -b),
  "*": (a: number, b: number) => a * b,
  "/": (a: number, b: number) => (b === 0 ? raise(formulaErrors.divisionByZero) : a / b),
  "^": power,
};

/** Throws the error of a formula that fails. */
export function evaluateFormulaNode(node: FormulaNode, context: EvaluationContext): FormulaValue {
  switch (node.type) {
    case "value":
      return node.value instanceof FormulaError ? raise(node.value) : node.value;
    case "missing":
      return null;
    case "range":
      // getCell may return the error of a cell as a value, so it is raised here to end this
      // formula as well.
      return orRaise(context.getCell(node.sheet, cellBeside(node.range, context.position)));
    case "call": {
      const result = callFunction(node, context);
      // A function can give a table even where one value is wanted. Then its first cell counts, or
      // null if it is empty.
      return orRaise(Array.isArray(result) ? (result[0]?.[0] ?? null) : result);
    }
    default: {
      // The operands are evaluated from left to right, so in A1+B1 the error of A1 wins when both
      // cells have one.
      const operands = operandsOf(node).map((operand) => evaluateFormulaNode(operand, context));
      return operate(node, operands);
    }
  }
}

const orRaise = (value: FormulaValue) => (value instanceof FormulaError ? raise(value) : value);

/** A range where one value is wanted means its cell in the formula's own row or column. */
function cellBeside(
  { minRow, maxRow, minCol, maxCol }: CellRange,
  own: CellPosition,
): CellPosition {
  // In C5, A1:A9 means A5 and A1:F1 means C1, while in C12 the first of them is an error. A block
  // such as A1:F9 is an error even for a formula within its rows and columns, and a single cell is
  // found from anywhere.
  const row = minRow === maxRow ? minRow : own.row;
  const col = minCol === maxCol ? minCol : own.col;
  const isBeside = row >= minRow && row <= maxRow && col >= minCol && col <= maxCol;
  return isBeside && (minRow === maxRow || minCol === maxCol)
    ? { row, col }
    : raise(formulaErrors.value);
}

type Operation = Extract<FormulaNode, { type: "unary" | "postfix" | "binary" }>;

const operandsOf = (node: Operation) =>
  node.type === "binary" ? [node.left, node.right] : [node.arg];

function operate(
  { type, op }: Operation,
  [left = null, right = null]: FormulaValue[],
): FormulaValue {
  // Any sign but the minus leaves the operand as it is, so a text stays a text.
  if (type === "unary") return op === "-" ? -valueToNumber(left) : left;
  if (type === "postfix") return valueToNumber(left) / 100;
  if (op === "&") return valueToLocalText(left) + valueToLocalText(right);
  if (isComparison(op)) return compareValues(op, left, right);
  return finite(arithmetic[op](valueToNumber(left), valueToNumber(right)));
}

type Call = Extract<FormulaNode, { type: "call" }>;

function callFunction({ name, args }: Call, context: EvaluationContext): FormulaValue | Matrix {
  const result = run(name, new NodeArguments(args, context));
  // A long text counts towards the limit as soon as it is made, not only when another function
  // reads it.
  if (typeof result === "string") countRead(result.length);
  return result;
}

function run(name: string, args: NodeArguments): FormulaValue | Matrix {
  // An unknown name raises uncalculated and not an ordinary error, so that resultOf can't turn it
  // into a value that the rest of the formula goes on with.
  const result = (formulaFunctions[name] ?? raise(uncalculated)).run(args);
  return typeof result === "number" ? finite(result) : result;
}

/** Where an argument that stands for one value has several, the function runs for each of them. */
function callForEach({ name, args: nodes }: Call, context: EvaluationContext): Matrix {
  // This has to be a new object, though it equals onlyPlace: NodeArguments compares the two by
  // identity to know whether it works with arrays.
  const args = new NodeArguments(nodes, context, { row: 0, col: 0, height: 1, width: 1 });
  const first = resultOf(() => run(name, args) as FormulaValue);
  let results: Matrix = Array.isArray(first) ? first : [[first]];
  // The first run shows the size, as reading an argument enlarges the place. If it read A1:A3, the
  // height is now 3 and the function runs for three rows. Should one of those runs read a wider
  // argument that the first had skipped, the area grows again and all are repeated, until it stays
  // the same.
  for (let size = 1; args.place.height * args.place.width > size;) {
    const { height, width } = args.place;
    size = height * width;
    results = tableOf(height, width, (row, col) => {
      // The same object is changed, so that args sees the new place and keeps the tables it has
      // already calculated.
      Object.assign(args.place, { row, col });
      const result = run(name, args);
      return Array.isArray(result) ? (result[0]?.[0] ?? null) : result;
    });
  }
  return results;
}

/** For functions that calculate with whole ranges, as in SUMPRODUCT((A1:A9="x")*B1:B9). */
function evaluateMatrix(node: FormulaNode, context: EvaluationContext): Matrix {
  if (node.type === "range") return context.getRange(node.sheet, node.range);
  if (node.type === "missing") return [[null]];
  if (node.type === "value") return [[isCalculated(node.value) ? node.value : raise(uncalculated)]];
  if (node.type !== "call")
    return combine(
      operandsOf(node).map((operand) => evaluateMatrix(operand, context)),
      (values) => operate(node, values.map(orRaise)),
    );
  if (formulaFunctions[node.name]?.takesRanges) return callForEach(node, context);
  const [first, ...others] = node.args;
  const matrices = first ? [evaluateMatrix(first, context)] : [];
  // Else SUM(IF(A1="flat",100,B1:B9*2)) would count 100 nine times.
  if (choosesBranch(node) && !isSeveral(matrices[0]!))
    return evaluateMatrix(branchFor(node, matrices[0]![0]?.[0] ?? null), context);
  return combine([...matrices, ...others.map((arg) => evaluateMatrix(arg, context))], (values) => {
    // Each value becomes a node again, so the function can run as for single arguments. An error
    // among them is raised only when the function reads it.
    const args = values.map((value): FormulaNode => ({ type: "value", value }));
    return callFunction({ ...node, args }, context) as FormulaValue;
  });
}

const choosesBranch = (node: FormulaNode): node is Call =>
  node.type === "call" && /^(?:IF|CHOOSE)$/.test(node.name);

/** The argument that IF or CHOOSE gives for one condition. */
function branchFor({ name, args }: Call, condition: FormulaValue): FormulaNode {
  // The index counts in args, where 0 is the condition: TRUE gives 2 - 1 = 1, FALSE gives 2 - 0 =
  // 2, and CHOOSE cuts 2.9 down to 2.
  const index = resultOf(() =>
    name === "IF" ? 2 - Number(valueToBoolean(condition)) : Math.trunc(valueToNumber(condition)),
  );
  const otherwise = name === "IF" ? false : formulaErrors.value;
  const value = index instanceof FormulaError ? index : otherwise;
  // IF without a third argument gives FALSE, CHOOSE beyond its choices a value error, and a failed
  // condition its own error.
  return (Number(index) > 0 && args[Number(index)]) || { type: "value", value };
}

const isSeveral = (matrix: Matrix) => matrix.length > 1 || (matrix[0]?.length ?? 0) > 1;

/** For an array formula. Other programs put a table of results into the cells around. */
export function evaluateArrayFormula(node: FormulaNode, context: EvaluationContext): FormulaValue {
  const values = evaluateMatrix(node, context);
  return isSeveral(values) ? raise(uncalculated) : orRaise(values[0]?.[0] ?? null);
}

/** Calls `calculate` for each position. A single row, column or value is repeated. */
function combine(matrices: Matrix[], calculate: (values: FormulaValue[]) => FormulaValue): Matrix {
  // Three rows by one column and one row by four columns give three by four. The least is one by
  // one, so a call without arguments still runs once.
  const height = Math.max(1, ...matrices.map((matrix) => matrix.length));
  const width = Math.max(1, ...matrices.map((matrix) => matrix[0]?.length ?? 0));
  return tableOf(height, width, (row, col) =>
    calculate(matrices.map((matrix) => valueAt(matrix, row, col))),
  );
}

function valueAt(matrix: Matrix, row: number, col: number): FormulaValue {
  const cells = matrix.length === 1 ? matrix[0] : matrix[row];
  const value = cells?.length === 1 ? cells[0] : cells?.[col];
  // Between tables of three rows and two, the third row of the shorter one is not available. An
  // empty cell is null and is kept.
  return value === undefined ? formulaErrors.notAvailable : value;
}

const tableOf = (
  height: number,
  width: number,
  calculate: (row: number, col: number) => FormulaValue,
): Matrix =>
  Array.from({ length: height }, (_row, row) =>
    Array.from({ length: width }, (_col, col) => resultOf(() => calculate(row, col))),
  );

/** The error of a failure becomes its value, unless other programs have to calculate it. */
function resultOf(calculate: () => FormulaValue): FormulaValue {
  try {
    return calculate();
  } catch (error) {
    // Errors that are no FormulaError go on as well, so that they don't end up as the value of a
    // cell.
    if (error instanceof FormulaError && isCalculated(error)) return error;
    throw error;
  }
}

/** Which of several values counts, and of how many. */
interface PlaceInArray extends CellPosition {
  height: number;
  width: number;
}

/**
 * All calls without a place share this object, so it must not be changed. value() enlarges a place
 * only after #arrayOf gave a table, which it doesn't for this one.
 */
const onlyPlace: PlaceInArray = { row: 0, col: 0, height: 1, width: 1 };

class NodeArguments implements CallArguments {
  readonly #nodes: FormulaNode[];
  readonly #context: EvaluationContext;
  /** A function that runs for each of many values reads its ranges once. */
  readonly #matrices: Matrix[] = [];
  /**
   * Apart from #matrices, since rows() first follows IF or CHOOSE to the chosen argument and also
   * works without a place.
   */
  readonly #rows: Matrix[] = [];
  readonly place: PlaceInArray;

  /** Without a place, a range that stands for one value means the cell beside the formula. */
  constructor(nodes: FormulaNode[], context: EvaluationContext, place = onlyPlace) {
    this.#nodes = nodes;
    this.#context = context;
    this.place = place;
  }

  /** What is calculated from ranges, where all of it counts. */
  #arrayOf(index: number): Matrix | undefined {
    const node = this.#nodes[index];
    if (this.place === onlyPlace || !node || node.type === "value" || node.type === "missing")
      return undefined;
    // The table doesn't depend on the place, so one calculation serves the runs for all positions.
    return (this.#matrices[index] ??= evaluateMatrix(node, this.#context));
  }

  get count() {
    return this.#nodes.length;
  }

  get position() {
    return this.#context.position;
  }

  has(index: number) {
    // False both for an argument left blank between commas and for one beyond the last.
    return (this.#nodes[index]?.type ?? "missing") !== "missing";
  }

  value(index: number, fallback: FormulaValue = null) {
    const node = this.#nodes[index];
    const values = this.#arrayOf(index);
    // The fallback is for an argument beyond the last one. One that is left blank gives null
    // instead.
    if (!values) return node ? evaluateFormulaNode(node, this.#context) : fallback;
    // The size grows before the value is read: an error in the first cell ends that run, and
    // callForEach would then not learn of the other rows.
    this.place.height = Math.max(this.place.height, values.length);
    this.place.width = Math.max(this.place.width, values[0]?.length ?? 1);
    return orRaise(valueAt(values, this.place.row, this.place.col));
  }

  result(index: number) {
    return resultOf(() => this.value(index));
  }

  number(index: number, fallback?: number) {
    return valueToNumber(this.value(index, fallback));
  }

  text(index: number, fallback?: string) {
    const text = valueToLocalText(this.value(index, fallback));
    countRead(text.length);
    return text;
  }

  boolean(index: number, fallback?: boolean) {
    return valueToBoolean(this.value(index, fallback));
  }

  range(index: number): SheetRange | undefined {
    const node = this.#chosenNode(this.#nodes[index]);
    return node?.type === "range" ? node : undefined;
  }

  /** IF and CHOOSE can give a whole range, as in SUM(IF(A1>0,B1:B9,C1:C9)). */
  #chosenNode(
    node: FormulaNode | undefined,
    isArray = this.place !== onlyPlace,
  ): FormulaNode | undefined {
    if (!node || !choosesBranch(node) || !node.args.some(({ type }) => type === "range"))
      return node;
    const [first] = node.args;
    if (!first) return node;
    const choices = isArray ? evaluateMatrix(first, this.#context) : [];
    // With several conditions, each position chooses for itself, so no single argument can stand
    // for the whole.
    if (isSeveral(choices)) return node;
    const condition = choices[0]?.[0] ?? evaluateFormulaNode(first, this.#context);
    // The chosen argument may be another IF or CHOOSE.
    return this.#chosenNode(branchFor(node, condition), isArray);
  }

  /** The cells of a range, also when a function such as INDEX found it. */
  #cellsOf(index: number): Matrix | undefined {
    const range = this.range(index);
    if (range) return this.cells(range);
    const values = this.#arrayOf(index);
    // A single calculated value is not treated as a cell, so that numbers() converts it instead of
    // skipping a text.
    if (values) return isSeveral(values) ? values : undefined;
    const node = this.#nodes[index];
    if (node?.type !== "call" || node.name !== "INDEX") return undefined;
    const found = callFunction(node, this.#context);
    return Array.isArray(found) ? found : undefined;
  }

  hasCells(index: number) {
    return this.range(index) !== undefined || isSeveral(this.#arrayOf(index) ?? []);
  }

  filledPart(range: CellRange) {
    return this.#context.filledPart(range);
  }

  cells({ sheet, range }: SheetRange) {
    return this.#context.getRange(sheet, range);
  }

  shownRows(index: number) {
    const { sheet, range } = this.range(index) ?? raise(formulaErrors.value);
    return this.#context.getShownRange(sheet, range);
  }

  rows(index: number) {
    const node = this.#chosenNode(this.#nodes[index], true);
    const rows = (this.#rows[index] ??= node ? evaluateMatrix(node, this.#context) : []);
    // Counted at each call, also when the rows are already kept, since the function goes through
    // them again.
    countRead(rows.length * (rows[0]?.length ?? 0));
    return rows;
  }

  values(from = 0, to = this.count) {
    const values: FormulaValue[] = [];
    for (let index = from; index < to; index++) {
      // An error stays among the values here, while numbers() raises it.
      const rows = this.#cellsOf(index) ?? [[this.result(index)]];
      for (const row of rows) for (const value of row) values.push(value);
    }
    return values;
  }

  numbers(from = 0, to = this.count) {
    const numbers: number[] = [];
    for (let index = from; index < to; index++) {
      const rows = this.#cellsOf(index);
      // A single argument is converted to a number, or fails. In cells, texts, TRUE, FALSE and
      // empty ones are passed over.
      if (!rows) numbers.push(this.number(index));
      else
        for (const row of rows)
          for (const value of row)
            if (typeof value === "number") numbers.push(value);
            else if (value instanceof FormulaError) raise(value);
    }
    return numbers;
  }
}
