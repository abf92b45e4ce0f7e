import { localDateFormat, userForms } from "../local-forms.ts";
import { type CellPosition, type CellRange, positionsIn } from "./addresses.ts";
import { centsOf, hasCoins } from "../currencies.ts";
import { currenciesIn, isForeignUnder } from "../currency-names.ts";
import {
  decimalsOf,
  formatKind,
  general,
  textFormat,
  widestFormat,
  withDecimals,
} from "./number-formats.ts";
import { type FormulaNode, parseFormula } from "./parser.ts";
import { FormulaError } from "./values.ts";

/**
 * The number format of a cell that a formula reads; "General" for a number that has none, and decimals.
 */
type FormatAt = (sheet: string | null, position: CellPosition) => string | undefined;

const dateFunctions = new Set("TODAY DATE EDATE EOMONTH WORKDAY DATEVALUE".split(" "));
/** The result of these functions looks like the first of these arguments with a format, as in =MAX(0,B2-100). */
const shownArguments = new Map(
  (
    [
      ["SUM AVERAGE MIN MAX MEDIAN IFERROR IFNA", 0, Infinity],
      ["LARGE SMALL ROUND ROUNDUP ROUNDDOWN ABS INDEX SUMIFS AVERAGEIFS MINIFS MAXIFS", 0, 1],
      ["IF", 1, Infinity],
      ["SUMIF AVERAGEIF XLOOKUP", 2, 3],
    ] as const
  ).flatMap(([names, from, to]) => names.split(" ").map((name) => [name, [from, to]] as const)),
);

const isMean = /^(?:AVERAGE|MEDIAN)/;
const maxRowsToCompare = 5_000;

/** Hours add up to more than a day, where a clock would begin again at 0. */
export function formatOfSum(format: string | undefined): string | undefined {
  if (formatKind(format) !== "time") return format;
  return /s/i.test(format ?? "") ? "[h]:mm:ss" : "[h]:mm";
}

/**
 * The format for a formula that is typed into a cell without one: dates stay dates, and so on. The labels are
 * those of its row and its column.
 */
export function resultFormat(
  text: string,
  formatAt: FormatAt,
  labels: readonly string[],
): string | undefined {
  const root = parseFormula({ text });
  const format = root instanceof FormulaError ? undefined : formatOf(root, formatAt);
  return format === undefined || format === general ? undefined : formatUnder(labels, format);
}

/**
 * Under "Price, €" stands no price in dollars, though it was calculated from one. It has cents, also where the
 * other currency has none.
 */
export function formatUnder(labels: readonly string[], format: string): string {
  const named = labels.map(currenciesIn).find(({ length }) => length > 0) ?? [];
  if (!isForeignUnder(named, format)) return format;
  const cents = named.filter(hasCoins).map(centsOf);
  return withDecimals("#,##0", Math.max(decimalsOf(format), ...cents));
}

function formatOf(node: FormulaNode | undefined, formatAt: FormatAt): string | undefined {
  switch (node?.type) {
    case "range":
      return formatOfRange(node.range, (position) => formatAt(node.sheet, position));
    case "value":
      return typeof node.value === "number" && !Number.isInteger(node.value) ? general : undefined;
    case "unary":
      return formatOf(node.arg, formatAt);
    case "binary":
      return formatOfOperation(
        node.op,
        formatOf(node.left, formatAt),
        formatOf(node.right, formatAt),
      );
    case "call": {
      if (dateFunctions.has(node.name)) return localDateFormat;
      if (node.name === "NOW") return `${localDateFormat} h:mm`;
      if (node.name === "PMT") return userForms.currencyFormat;
      if (node.name === "MOD") {
        // The hours of a shift beyond midnight. What is left of a date or an amount is a plain number.
        const divided = formatOf(node.args[0], formatAt);
        return formatKind(divided) === "time" ? divided : undefined;
      }
      const format =
        node.args
          .slice(...(shownArguments.get(node.name) ?? [0, 0]))
          .map((arg) => formatOf(arg, formatAt))
          .find((code) => code !== undefined) ??
        (node.name === "ROUND" ? formatOfRounded(node.args, formatAt) : undefined);
      // The mean of whole numbers is mostly none, and many a mean has no end.
      if (format && isMean.test(node.name))
        return withDecimals(format.replace(/(\.0+)#+$/, "$1"), 2);
      return node.name.startsWith("SUM") ? formatOfSum(format) : format;
    }
    default:
      return undefined;
  }
}

/** A tax that is rounded to cents is an amount, as the one that it is a part of. Nothing is hidden by that. */
function formatOfRounded([part, digits]: FormulaNode[], formatAt: FormatAt): string | undefined {
  const amountIn = (node: FormulaNode | undefined): string | undefined => {
    if (node?.type !== "binary" || !["*", "/"].includes(node.op)) return formatOf(node, formatAt);
    const formats = [node.left, node.right].map(amountIn);
    const isAmount = formats.map((code) => formatKind(code) === "grouped");
    // How many times an amount another is, is none.
    return node.op === "/" && isAmount[1] ? undefined : formats[isAmount.indexOf(true)];
  };
  const format = amountIn(part);
  const decimals = digits?.type === "value" ? Number(digits.value) : 0;
  return format && withDecimals(format, decimals);
}

/** A total of amounts has the decimals of each of them, and not only of the first. */
function formatOfRange(range: CellRange, formatAt: (position: CellPosition) => string | undefined) {
  const formats = new Set<string>();
  const maxRow = Math.min(range.maxRow, range.minRow + maxRowsToCompare);
  for (const position of positionsIn({ ...range, maxRow })) {
    const format = formatAt(position);
    if (format && format !== textFormat) formats.add(format);
  }
  return widestFormat([...formats]);
}

function formatOfOperation(op: string, left?: string, right?: string): string | undefined {
  const kinds = [left, right].map(formatKind);
  const isDate = (kind: string | undefined) => kind === "date" || kind === "datetime";
  // The days between two dates, and how many times an amount another is, are plain numbers.
  if (op === "-" && kinds.every(isDate)) return undefined;
  // From 8:30 AM to 5:30 PM it is nine hours, and not 9:00 AM.
  const areClocks = [left, right].every((code) => /am\/pm/i.test(code ?? ""));
  if ((op === "+" || (op === "-" && areClocks)) && kinds.every((kind) => kind === "time"))
    return formatOfSum(left);
  if (op === "+" || op === "-")
    return widestFormat([left, right].filter((code) => code !== undefined));
  if (op !== "*" && (op !== "/" || kinds[0] === kinds[1])) return undefined;
  return kinds[0] === "currency" ? left : kinds[1] === "currency" && op === "*" ? right : undefined;
}
