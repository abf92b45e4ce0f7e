// Which formulas today's spreadsheet programs calculate with whole ranges, though none is marked so.
import { formulaFunctions } from "./functions/index.ts";
import { type FormulaNode, unknownColumn } from "./parser.ts";

const returnTables = new Set(
  `FILTER SORT SORTBY UNIQUE SEQUENCE RANDARRAY TRANSPOSE TAKE DROP EXPAND HSTACK VSTACK TOCOL TOROW
  WRAPROWS WRAPCOLS CHOOSECOLS CHOOSEROWS TEXTSPLIT MAP SCAN BYROW BYCOL MAKEARRAY`.split(/\s+/),
);

/** Whether an argument stands for one value, in a function that else takes ranges. */
function isSingle(name: string, index: number): boolean {
  if (/^(?:MATCH|[VH]LOOKUP)$/.test(name)) return index !== 1;
  if (/^(?:XLOOKUP|RANK(?:\.EQ)?)$/.test(name)) return index === 0;
  if (/^(?:(?:COUNT|SUM|AVERAGE)IF|LARGE|SMALL)$/.test(name)) return index === 1;
  if (name === "INDEX") return index > 0;
  if (name === "COUNTIFS") return index % 2 === 1;
  return name.endsWith("IFS") && index > 0 && index % 2 === 0;
}

export function partsOf(node: FormulaNode): FormulaNode[] {
  if (node.type === "call") return node.args;
  if (node.type === "binary") return [node.left, node.right];
  return "arg" in node ? [node.arg] : [];
}

const takesRanges = (name: string) =>
  formulaFunctions[name]?.takesRanges ?? !formulaFunctions[name];

/** INDEX(A1:C9,0,2) is a range, too: that column. */
const isLine = (node: FormulaNode): boolean =>
  node.type === "call" &&
  node.name === "INDEX" &&
  node.args.slice(1, 3).some((arg) => arg.type === "missing" || ("value" in arg && !arg.value));

/** Whether it has a value for each cell of a range, as A1:A9*2 and ROW(A1:A9) do. */
function givesSeveral(node: FormulaNode): boolean {
  if (node === unknownColumn || isLine(node)) return true;
  if (node.type === "range")
    return node.range.minRow < node.range.maxRow || node.range.minCol < node.range.maxCol;
  if (node.type === "call" && /^(?:ROW|COLUMN)$/.test(node.name))
    return node.args.some(givesSeveral);
  const isPicked = (_: FormulaNode, index: number) =>
    node.type !== "call" || !takesRanges(node.name) || isSingle(node.name, index);
  return partsOf(node).filter(isPicked).some(givesSeveral);
}

const known = new WeakMap<FormulaNode, boolean>();

/**
 * As SUM(A1:A9*B1:B9) and FILTER(A1:A9,B1:B9>5). In a file they need a mark, or only the cells beside the
 * formula count. One such as A1:A9*2 does without: there, those are mostly meant.
 */
export function isArrayFormula(node: FormulaNode): boolean {
  let isArray = known.get(node);
  if (isArray === undefined) known.set(node, (isArray = findArray(node)));
  return isArray;
}

function findArray(node: FormulaNode): boolean {
  if (partsOf(node).some(findArray)) return true;
  if (node.type !== "call" || node.name === "SUMPRODUCT") return false;
  const { name, args } = node;
  const isCombined = (arg: FormulaNode, index: number) =>
    arg.type !== "range" &&
    arg !== unknownColumn &&
    !isLine(arg) &&
    !isSingle(name, index) &&
    givesSeveral(arg);
  return returnTables.has(name) || (takesRanges(name) && args.some(isCombined));
}
