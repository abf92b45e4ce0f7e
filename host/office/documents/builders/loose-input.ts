// The builders take what a model wrote, where any field may be missing or of another type.
import { findCsvDelimiter } from "#bridge/shared/csv.ts";
import { valueToLocalText } from "#bridge/shared/office/formula/values.ts";
import { isRecord } from "#bridge/shared/json.ts";
import "../user-country.ts";

export type LooseRecord = Partial<Record<string, unknown>>;

export const recordOf = (value: unknown): LooseRecord => (isRecord(value) ? value : {});

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const isFilledList = (value: unknown): value is unknown[] => listOf(value).length > 0;

export const isFilledText = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "";

/** Empty for an absent value, JSON for a list or a record. In many countries, 8.125 would be thousands. */
export function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  if (typeof value === "number") return valueToLocalText(value);
  return value === undefined || value === null ? "" : JSON.stringify(value);
}

export const textsOf = (value: unknown): string[] => listOf(value).map(textOf);

/** The texts of an item that has several, such as a title and a detail, are one line. */
export const itemText = (item: unknown): string =>
  isRecord(item) ? Object.values(item).map(textOf).filter(Boolean).join(": ") : textOf(item);

/** Models also pass a cell as a record of its value and its look. */
export function cellOf(cell: unknown): unknown {
  const { formula, ...fields } = recordOf(cell);
  if (isFilledText(formula)) return `=${formula.replace(/^=/, "")}`;
  const name = ["value", "text"].find((each) => each in fields);
  return name ? fields[name] : cell;
}

/** Those of a table's row, which may also be a record of its columns. */
export const cellTexts = (row: unknown): string[] =>
  textsOf(isRecord(row) ? Object.values(row) : listOf(row).map(cellOf));

/** Undefined unless the value is a list of so many positive numbers. */
export function widthsOf(value: unknown, count: number): number[] | undefined {
  const widths = listOf(value).map(Number);
  return widths.length === count && widths.every((width) => width > 0) ? widths : undefined;
}

/** Whether the value has `children` of which one has one of the fields, as the nodes of a tree do. */
export function hasChildWith(value: unknown, ...fields: string[]): boolean {
  return listOf(recordOf(value).children).some((each) =>
    fields.some((field) => recordOf(each)[field]),
  );
}

export const longestRow = (rows: unknown[][]): number =>
  rows.reduce((most, row) => Math.max(most, row.length), 1);

/**
 * Finds a line such as `Rosa,1,850.50`, where an amount without quotes is spread over two cells. Between other
 * signs than commas, more cells than the header has are notes or a footer.
 */
export function describeSplitLine(
  csv: string,
  [header, ...lines]: unknown[][],
): string | undefined {
  if (findCsvDelimiter(csv) !== ",") return undefined;
  const split = lines.find((line) => line.slice(header?.length).some(isFilledText));
  return (
    split &&
    `This line of the CSV has more cells than the header: ${split.join(",")}. Write amounts without a thousands separator, put texts with a comma in quotes, and give each column a heading: in a copy, if the file is the user's.`
  );
}
