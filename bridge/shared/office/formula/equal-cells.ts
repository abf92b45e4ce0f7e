// In a long list, the formula of each row looks for its own value among all rows. So it is kept where each one is.
import { readTypedText } from "../typed-text.ts";
import { type FormulaValue, toFifteenDigits } from "./values.ts";

type Rows = FormulaValue[][];

/** Some columns: the cells that were read so far, by row and in any order, and where each value is among them. */
interface Columns {
  rows: Rows;
  isKnown: boolean[];
  /** As row and column; undefined until somebody has looked for something a second time. */
  places?: Map<string | number, [number, number][]>;
}

interface Part {
  columns: Columns;
  firstRow: number;
  isKnown: boolean;
}

const columnsOf = new WeakMap<Rows, Columns>();
const partOf = new WeakMap<Rows, Part>();

/** The same for all texts that count as equal in some language, and for a few others. */
function toKey(text: string): string {
  const letters = text.normalize("NFKD").replaceAll(/[\p{M}\p{C}]/gu, "");
  // "ß" is "ss", and in Danish "å" is "aa".
  return letters.toUpperCase().toLowerCase().replaceAll("aa", "a");
}

function learn({ rows, isKnown, places }: Columns, row: number): void {
  isKnown[row] = true;
  const add = (key: string | number, col: number) => {
    const known = places?.get(key);
    if (known) known.push([row, col]);
    else places?.set(key, [[row, col]]);
  };
  for (const [col, value] of rows[row]!.entries()) {
    // A text that reads as a number may count as that.
    const number = typeof value === "string" ? readTypedText(value).value : value;
    if (typeof value === "string") add(toKey(value), col);
    if (typeof number === "number") add(toFifteenDigits(number), col);
  }
}

/** The rows from one to another, of all that were read of these columns. */
export function partFrom(rows: Rows, firstRow: number, lastRow: number): Rows {
  const part = rows.slice(firstRow, lastRow + 1);
  const columns = columnsOf.get(rows) ?? { rows, isKnown: [] };
  columnsOf.set(rows, columns);
  partOf.set(part, { columns, firstRow, isKnown: false });
  return part;
}

/**
 * The places, counted row by row, of all cells that can equal a value, and of a few others. Undefined where each cell has
 * to be compared.
 */
export function placesLike(part: Rows, wanted: FormulaValue | undefined): number[] | undefined {
  const found = partOf.get(part);
  if (!found || (typeof wanted !== "string" && typeof wanted !== "number")) return undefined;
  const { columns, firstRow } = found;
  if (!columns.places) {
    columns.places = new Map();
    return undefined;
  }
  const lastRow = firstRow + part.length - 1;
  for (let row = firstRow; row <= lastRow && !found.isKnown; row++)
    if (!columns.isKnown[row]) learn(columns, row);
  found.isKnown = true;
  const key = typeof wanted === "string" ? toKey(wanted) : toFifteenDigits(wanted);
  const width = part[0]?.length ?? 0;
  return (columns.places.get(key) ?? [])
    .flatMap(([row, col]) =>
      row >= firstRow && row <= lastRow ? (row - firstRow) * width + col : [],
    )
    .toSorted((one, other) => one - other);
}
