/*
 * Turns the text of a cell's formula into a tree of nodes by recursive descent and keeps the
 * result for each cell. Each level of the parser asks the next tighter one for its operands, down
 * to the primary, which starts again from the lowest level inside brackets and arguments. All
 * levels share one position that only moves forward, and they decide by looking one token ahead. A
 * syntax error is thrown through all of them and becomes a returned value only at the end, in
 * parseFormula.
 */
import type { CellRange } from "./addresses.ts";
import { functionArity } from "./functions/index.ts";
import { rangeOf, sheetOfPrefix } from "./references.ts";
import { formulaIn, type SheetCell, uneditedOrigin } from "./sheet.ts";
import { type BinaryOperator, type FormulaToken, malformed, tokenizeFormula } from "./tokenize.ts";
import { FormulaError, type FormulaValue, raise, uncalculated } from "./values.ts";

export type FormulaNode =
  | { type: "value"; value: FormulaValue }
  /** An argument that was left out, as in IF(A1,,2). */
  | { type: "missing" }
  | { type: "range"; sheet: string | null; range: CellRange }
  | { type: "unary"; op: "-" | "+"; arg: FormulaNode }
  | { type: "postfix"; op: "%"; arg: FormulaNode }
  | { type: "binary"; op: BinaryOperator; left: FormulaNode; right: FormulaNode }
  | { type: "call"; name: string; args: FormulaNode[] };

/**
 * Shared by every place that is well formed but can't be calculated here, so it must not be
 * changed.
 */
const unknown: FormulaNode = { type: "value", value: uncalculated };
/** A column of a table. */
export const unknownColumn: FormulaNode = { ...unknown };
/**
 * Calls that may result in a reference, so they may stand beside ":" or in a union. Only the name
 * is checked, not what the arguments would give.
 */
const findsCells = new Set(["INDEX", "OFFSET", "INDIRECT", "CHOOSE", "IF", "XLOOKUP"]);
const isReference = (node: FormulaNode): boolean =>
  node.type === "range" || (node.type === "call" && findsCells.has(node.name));

/** One method for each level of precedence, the lowest first. */
class FormulaParser {
  readonly #tokens: FormulaToken[];
  #position = 0;

  constructor(tokens: FormulaToken[]) {
    this.#tokens = tokens;
  }

  /**
   * Tokens that are left after a complete expression, as in "1 2", make the whole formula
   * malformed.
   */
  parse(): FormulaNode {
    const root = this.#parseComparison();
    return this.#peek() ? raise(malformed) : root;
  }

  #peek(): FormulaToken | undefined {
    return this.#tokens[this.#position];
  }

  #next(): FormulaToken {
    return this.#tokens[this.#position++] ?? raise(malformed);
  }

  #parseComparison(): FormulaNode {
    return this.#joinLeft(["=", "<>", "<", ">", "<=", ">="], () => this.#parseConcat());
  }

  #parseConcat(): FormulaNode {
    return this.#joinLeft(["&"], () => this.#parseAdditive());
  }

  #parseAdditive(): FormulaNode {
    return this.#joinLeft(["+", "-"], () => this.#parseMultiplicative());
  }

  #parseMultiplicative(): FormulaNode {
    return this.#joinLeft(["*", "/"], () => this.#parsePower());
  }

  /**
   * Joins from the left, so 2^3^2 is (2^3)^2 = 64. As its operands are unary, 2^-1 needs no
   * brackets.
   */
  #parsePower(): FormulaNode {
    return this.#joinLeft(["^"], () => this.#parseUnary());
  }

  /** Binds tighter than a power, unlike in mathematics: -2^2 is 4. */
  #parseUnary(): FormulaNode {
    const op = this.#takeOperator(["-", "+"]);
    return op ? { type: "unary", op, arg: this.#parseUnary() } : this.#parsePostfix();
  }

  /**
   * Runs inside the unary level, so -50% is -(50%), and repeated signs nest.
   */
  #parsePostfix(): FormulaNode {
    let node = this.#parseRange();
    while (this.#takeOperator(["%"])) node = { type: "postfix", op: "%", arg: node };
    return node;
  }

  /** A range such as A1:INDEX(A:A,3), which only other programs calculate. */
  #parseRange(): FormulaNode {
    const start = this.#parsePrimary();
    if (!this.#takeOperator([":"])) return start;
    return [start, this.#parsePrimary()].every(isReference) ? unknown : raise(malformed);
  }

  #parsePrimary(): FormulaNode {
    const token = this.#next();
    switch (token.kind) {
      case "num":
      case "str":
      case "bool":
      case "error":
        return { type: "value", value: token.value };
      case "ref": {
        const { reference } = token;
        return { type: "range", sheet: sheetOfPrefix(reference.prefix), range: rangeOf(reference) };
      }
      case "lparen":
        return this.#closed(this.#parseUnion());
      case "func":
        return { type: "call", name: token.name, args: this.#parseArguments(token.name) };
      case "name":
        return /^[^[]+\[(?!@|\[#This Row)/i.test(token.name) ? unknownColumn : unknown;
      default:
        return raise(malformed);
    }
  }

  /** What stands in brackets, which can be several ranges. */
  #parseUnion(): FormulaNode {
    const parts = [this.#parseComparison()];
    while (this.#take("comma")) parts.push(this.#parseComparison());
    if (parts.length === 1 && parts[0]) return parts[0];
    return parts.every(isReference) ? unknown : raise(malformed);
  }

  #parseArguments(name: string): FormulaNode[] {
    this.#take("lparen");
    const args: FormulaNode[] = [];
    // "()" has no arguments at all. Otherwise each comma adds one, so "(1,)" has two, the last of
    // them missing.
    if (!this.#take("rparen")) {
      do args.push(this.#parseArgument());
      while (this.#take("comma"));
      this.#closed(args);
    }
    // A function without a known arity takes any number of arguments. Those left out between
    // commas count too.
    const [least, most] = functionArity(name) ?? [0, Infinity];
    return args.length >= least && args.length <= most ? args : raise(malformed);
  }

  #parseArgument(): FormulaNode {
    // Only looks: the comma or bracket must stay for the loop in #parseArguments.
    const kind = this.#peek()?.kind;
    return kind === "comma" || kind === "rparen" ? { type: "missing" } : this.#parseComparison();
  }

  /**
   * Each round makes the tree so far the left side of the next operator: 10-4-3 becomes (10-4)-3 =
   * 3, not 10-(4-3) = 9.
   */
  #joinLeft(operators: BinaryOperator[], parseOperand: () => FormulaNode): FormulaNode {
    let left = parseOperand();
    for (let op; (op = this.#takeOperator(operators));)
      left = { type: "binary", op, left, right: parseOperand() };
    return left;
  }

  /**
   * Moves on only when the operator is one of those wanted; otherwise the token stays for a looser
   * level.
   */
  #takeOperator<const Operator extends string>(operators: Operator[]): Operator | undefined {
    const token = this.#peek();
    const op = token?.kind === "op" ? operators.find((one) => one === token.value) : undefined;
    if (op) this.#next();
    return op;
  }

  #take(kind: FormulaToken["kind"]): boolean {
    const isThere = this.#peek()?.kind === kind;
    if (isThere) this.#next();
    return isThere;
  }

  /**
   * The content is parsed before this call, as its argument, so the next token must be the closing
   * bracket.
   */
  #closed<Content>(content: Content): Content {
    return this.#take("rparen") ? content : raise(malformed);
  }
}

/** Cells are immutable, so only an edited one is parsed again. */
const parsedFormulas = new WeakMap<SheetCell, FormulaNode | FormulaError>();

/** Returns `malformed`, or `uncalculated` for what only other programs can read. */
export function parseFormula(cell: SheetCell): FormulaNode | FormulaError {
  let parsed = parsedFormulas.get(cell);
  if (!parsed) {
    const record = uneditedOrigin(cell)?.record;
    try {
      // An array formula that fills several cells is not parsed at all. For others, the first
      // character is dropped before the tokens are read.
      parsed = record?.arrayRange?.includes(":")
        ? uncalculated
        : new FormulaParser(tokenizeFormula(formulaIn(cell).slice(1))).parse();
    } catch {
      // A file holds formulas that its program took. Endless brackets overflow the stack.
      parsed = record?.formula ? uncalculated : malformed;
    }
    // Failures are kept as well, so a broken formula is not parsed again at each calculation.
    parsedFormulas.set(cell, parsed);
  }
  return parsed;
}
