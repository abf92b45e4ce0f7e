/*
 * Computes a parsed formula by walking down its tree. evaluateFormulaNode hands operators and
 * calls to helpers, which come back to it for their operands. Other cells are reached only through
 * the context, so the caller decides how their values come about. Functions get their arguments
 * unevaluated, as LazyArguments.
 */
import { type CellPosition, type CellRange, firstOfRange } from "./addresses.ts";
import { compareValues, isComparison } from "./compare.ts";
import { type CallArguments, formulaFunctions } from "./functions.ts";
import type { FormulaNode } from "./parser.ts";
import { type FormulaValue, raise, valueToNumber, valueToText } from "./values.ts";

/** A null sheet is the formula's own. */
export interface EvaluationContext {
  getCell(sheet: string | null, position: CellPosition): FormulaValue;
  getRange(sheet: string | null, range: CellRange): FormulaValue[][];
}

type NodeOf<Type> = Extract<FormulaNode, { type: Type }>;

const arithmetic = {
  "+": (a: number, b: number) => a + b,
  "-": (a: number, b: number) => a - b,
  "*": (a: number, b: number) => a * b,
  "/": (a: number, b: number) => (b === 0 ? raise("#DIV/0!") : a / b),
  "^": (a: number, b: number) => a ** b,
};

export function evaluateFormulaNode(node: FormulaNode, context: EvaluationContext): FormulaValue {
  switch (node.type) {
    case "ref":
      return context.getCell(node.sheet, node.ref);
    case "range":
      // Where a single value is needed, one cell stands for the range. Functions that want all of
      // it use rows or flatten.
      return context.getCell(node.sheet, firstOfRange(node.range));
    case "unary":
      return valueToNumber(evaluateFormulaNode(node.arg, context)) * (node.op === "-" ? -1 : 1);
    case "postfix":
      return valueToNumber(evaluateFormulaNode(node.arg, context)) / 100;
    case "binary":
      return evaluateBinaryNode(node, context);
    case "call":
      return evaluateFunctionCall(node, context);
    default:
      return node.value;
  }
}

function evaluateBinaryNode(node: NodeOf<"binary">, context: EvaluationContext): FormulaValue {
  const { op } = node;
  const left = evaluateFormulaNode(node.left, context);
  // Delayed, so that in arithmetic and "&" the left side is converted first; if that fails, the
  // right side is not computed.
  const right = () => evaluateFormulaNode(node.right, context);
  if (op === "&") return valueToText(left) + valueToText(right());
  if (isComparison(op)) return compareValues(op, left, right());
  return arithmetic[op](valueToNumber(left), valueToNumber(right()));
}

function evaluateFunctionCall({ name, args }: NodeOf<"call">, context: EvaluationContext) {
  const call = formulaFunctions[name] ?? raise("#NAME?");
  return call(new LazyArguments(args, context));
}

/**
 * Evaluates an argument when a function asks for it, so a branch that is not taken can't fail.
 * Nothing is stored: asking twice computes twice.
 */
class LazyArguments implements CallArguments {
  readonly #nodes: FormulaNode[];
  readonly #context: EvaluationContext;

  constructor(nodes: FormulaNode[], context: EvaluationContext) {
    this.#nodes = nodes;
    this.#context = context;
  }

  get count() {
    return this.#nodes.length;
  }

  value(index: number, fallback?: FormulaValue) {
    const node = this.#nodes[index];
    // The fallback is for an argument that was not written, not for one whose value is blank.
    return node ? evaluateFormulaNode(node, this.#context) : (fallback ?? raise("#ERROR!"));
  }

  number(index: number, fallback?: number) {
    return valueToNumber(this.value(index, fallback));
  }

  text(index: number, fallback?: string) {
    return valueToText(this.value(index, fallback));
  }

  rows(index: number) {
    const node = this.#nodes[index];
    // Only a range has rows; a reference to a single cell is refused too.
    return node?.type === "range"
      ? this.#context.getRange(node.sheet, node.range)
      : raise("#VALUE!");
  }

  /**
   * Puts ranges and single values into one list, row by row: A1:B2 and 5 give five values. `to` is
   * exclusive.
   */
  flatten(from = 0, to = this.count) {
    const values: FormulaValue[] = [];
    for (let index = from; index < to; index++) {
      if (this.#nodes[index]?.type !== "range") values.push(this.value(index));
      else for (const row of this.rows(index)) for (const value of row) values.push(value);
    }
    return values;
  }
}
