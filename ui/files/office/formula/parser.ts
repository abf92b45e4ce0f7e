/*
 * Turns the formula of a cell into a tree of FormulaNode by recursive descent. Each level of
 * precedence asks the next tighter one for its operands, down to parsePrimary, where brackets and
 * arguments lead back up to parseComparison. The levels share one position in the tokens, which
 * only moves forward, so nothing is read twice. A formula that doesn't fit raises an error instead
 * of giving a partial tree.
 */
import { type CellPosition, type CellRange, parseCellAddress, rangeBetween } from "./addresses.ts";
import type { SheetCell } from "./sheet.ts";
import { type BinaryOperator, type FormulaToken, tokenizeFormula } from "./tokenize.ts";
import { type FormulaValue, raise } from "./values.ts";

export type FormulaNode =
  | { type: "num" | "str" | "bool"; value: FormulaValue }
  | { type: "ref"; sheet: string | null; ref: CellPosition }
  | { type: "range"; sheet: string | null; range: CellRange }
  | { type: "unary"; op: "-" | "+"; arg: FormulaNode }
  | { type: "postfix"; op: "%"; arg: FormulaNode }
  | { type: "binary"; op: BinaryOperator; left: FormulaNode; right: FormulaNode }
  | { type: "call"; name: string; args: FormulaNode[] };

const position = (address: string) => parseCellAddress(address) ?? raise("#REF!");

/** One method for each level of precedence, the lowest first. */
class FormulaParser {
  readonly #tokens: FormulaToken[];
  #position = 0;

  constructor(tokens: FormulaToken[]) {
    this.#tokens = tokens;
  }

  peek(): FormulaToken | undefined {
    return this.#tokens[this.#position];
  }

  next(): FormulaToken {
    return this.#tokens[this.#position++] ?? raise("#ERROR!");
  }

  parse(): FormulaNode {
    const root = this.parseComparison();
    // A token left over, as in 1 2, means that the text holds more than one expression.
    return this.peek() ? raise("#ERROR!") : root;
  }

  parseComparison(): FormulaNode {
    return this.#joinLeft(["=", "<>", "<", ">", "<=", ">="], () => this.parseConcat());
  }

  parseConcat(): FormulaNode {
    return this.#joinLeft(["&"], () => this.parseAdditive());
  }

  parseAdditive(): FormulaNode {
    return this.#joinLeft(["+", "-"], () => this.parseMultiplicative());
  }

  parseMultiplicative(): FormulaNode {
    return this.#joinLeft(["*", "/"], () => this.parseUnary());
  }

  /** Binds looser than a power, as in mathematics: -2^2 is -4. */
  parseUnary(): FormulaNode {
    const op = this.#takeOperator(["-", "+"]);
    return op ? { type: "unary", op, arg: this.parseUnary() } : this.parsePower();
  }

  parsePower(): FormulaNode {
    const left = this.parsePostfix();
    const op = this.#takeOperator(["^"]);
    // The right side starts again at the unary level, which allows 2^-1 and groups to the right:
    // 2^3^2 is 2^9 = 512.
    return op ? { type: "binary", op, left, right: this.parseUnary() } : left;
  }

  parsePostfix(): FormulaNode {
    let node = this.parsePrimary();
    // The sign can repeat: 50%% is 50 / 100 / 100 = 0.005.
    while (this.#takeOperator(["%"])) node = { type: "postfix", op: "%", arg: node };
    return node;
  }

  parsePrimary(): FormulaNode {
    const token = this.next();
    switch (token.kind) {
      case "num":
      case "str":
      case "bool":
        return { type: token.kind, value: token.value };
      case "ref":
        return { type: "ref", sheet: token.sheet, ref: position(token.ref) };
      case "range": {
        const range = rangeBetween(position(token.from), position(token.to));
        return { type: "range", sheet: token.sheet, range };
      }
      case "lparen":
        return this.#closed(this.parseComparison());
      case "func":
        return { type: "call", name: token.name, args: this.#parseArguments() };
      // An unknown word ends here, and so does a comma, an operator or a ")" where an operand
      // should stand, as in SUM(1,,2).
      default:
        return raise("#NAME?");
    }
  }

  #parseArguments(): FormulaNode[] {
    this.#take("lparen");
    // Checked before the first argument, since parsePrimary would take the ")" for an operand and
    // raise #NAME?.
    if (this.#take("rparen")) return [];
    const args = [this.parseComparison()];
    while (this.#take("comma")) args.push(this.parseComparison());
    return this.#closed(args);
  }

  #joinLeft(operators: BinaryOperator[], parseOperand: () => FormulaNode): FormulaNode {
    let left = parseOperand();
    // Each round makes the tree so far the left operand, so 10-2-3 is (10-2)-3 = 5.
    for (let op; (op = this.#takeOperator(operators));)
      left = { type: "binary", op, left, right: parseOperand() };
    return left;
  }

  #takeOperator<const Operator extends string>(operators: Operator[]): Operator | undefined {
    const token = this.peek();
    const op = token?.kind === "op" ? operators.find((one) => one === token.value) : undefined;
    if (op) this.next();
    return op;
  }

  #take(kind: FormulaToken["kind"]): boolean {
    const isThere = this.peek()?.kind === kind;
    if (isThere) this.next();
    return isThere;
  }

  /**
   * The content is parsed before this body runs, as its argument, so the position already stands
   * where the ")" must be.
   */
  #closed<Content>(content: Content): Content {
    return this.#take("rparen") ? content : raise("#ERROR!");
  }
}

/** Cells are immutable, so only an edited one is parsed again. */
const parsedFormulas = new WeakMap<SheetCell, FormulaNode>();

/** Throws when the cell's formula is not well-formed. */
export function parseFormula(cell: SheetCell): FormulaNode {
  let node = parsedFormulas.get(cell);
  if (!node) {
    // A formula that throws is not stored, so it is parsed again, and throws again, on the next
    // call.
    node = new FormulaParser(tokenizeFormula(cell.text.slice(1))).parse();
    parsedFormulas.set(cell, node);
  }
  return node;
}
