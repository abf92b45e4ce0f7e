// Which columns of a table add up to something.
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { isDateFormat } from "../codec/xlsx/dates.ts";
import { isFilledList, textsOf } from "./loose-input.ts";
import { isHeadingOfShares, isSameHeading, type TypedValue } from "./xlsx-table.ts";

interface Column {
  header: string;
  cells: TypedValue[];
  numbers: number[];
  kind: "date" | "time" | "percent" | "currency" | "other";
}

/** `totals` is a list of headings, or asks for all columns that surely add up. Returns their places. */
export function findTotals(headers: string[], rows: TypedValue[][], totals: unknown): Set<number> {
  const columns = (rows[0] ?? []).map((_, at) =>
    readColumn(
      headers[at] ?? "",
      rows.flatMap((row) => row[at] ?? []),
    ),
  );
  // What was asked for also adds up the results that only the next program has, and what is still to be filled in.
  const isNamed = ({ header, cells }: Column) =>
    textsOf(totals).some(isSameHeading(header)) &&
    (cells.some((cell) => typeof cell.value === "number" || isOpenFormula(cell)) ||
      cells.every(({ value }) => value === null || value === "")) &&
    !cells.some(isLooseText);
  const surelyAdds = (column: Column) =>
    column.numbers.length > 0 &&
    !column.cells.some((cell) => isLooseText(cell) || isOpenFormula(cell)) &&
    isAmount(column, columns) &&
    !isRate(column, columns);
  const adds = isFilledList(totals) ? isNamed : surelyAdds;
  return new Set(columns.flatMap((column, at) => (at > 0 && adds(column) ? at : [])));
}

function readColumn(header: string, cells: TypedValue[]): Column {
  const numeric = cells.filter(({ value }) => typeof value === "number");
  const format = numeric[0]?.numFmt ?? "";
  const kind = formatKind(format);
  return {
    header,
    cells,
    numbers: numeric.map(({ value }) => Number(value)),
    kind: isDateFormat(0, format) ? "date" : isKnown(kind) ? kind : "other",
  };
}

const isKnown = (kind: string) => kind === "time" || kind === "percent" || kind === "currency";

/** One that has no result here. */
export const isOpenFormula = ({ value, formula }: TypedValue) =>
  formula !== undefined && value === null;

/** No total is true that leaves out a value. */
const isLooseText = ({ value, formula }: TypedValue) =>
  typeof value !== "number" && !formula && /\p{Nd}|^=/u.test(String(value));

/** Dates, years, consecutive numbers and times of day are none. */
function isAmount({ kind, numbers, cells }: Column, columns: Column[]): boolean {
  if (kind === "date") return false;
  if (kind === "time")
    return (
      columns.filter((column) => column.kind === "time").length === 1 ||
      cells.some(({ formula, numFmt }) => formula !== undefined || numFmt?.includes("["))
    );
  const isYears = numbers.every((number) => /^(?:19|20)\d\d$/.test(String(number)));
  const isCount = numbers.every(
    (number, row) => number > 99 && (row === 0 || number === (numbers[row - 1] ?? 0) + 1),
  );
  return !isYears && (!isCount || numbers.length === 1);
}

const isNear = (a: number, b: number) => Math.abs(a - b) < 0.01;

/** Prices of one piece, and rates: they are multiplied, not added. Shares add up to a whole. */
function isRate(column: Column, columns: Column[]): boolean {
  const sum = column.numbers.reduce((total, number) => total + number, 0);
  if (column.kind === "percent") return !isNear(sum, 1);
  if (isHeadingOfShares(column.header)) return !isNear(sum, 1) && !isNear(sum, 100);
  const at = columns.indexOf(column);
  return columns.some((other, otherAt) => {
    const isPrice =
      other.kind === column.kind ? otherAt < at : column.kind === "currency" && otherAt !== at;
    return isPrice && columns.slice(Math.max(at, otherAt) + 1).some(isProductOf(column, other));
  });
}

const isProductOf = (a: Column, b: Column) => (product: Column) =>
  product.numbers.length > 0 &&
  [a, b].every(({ numbers }) => numbers.length === product.numbers.length) &&
  product.numbers.every((number, row) =>
    isNear(number, (a.numbers[row] ?? 0) * (b.numbers[row] ?? 0)),
  );
