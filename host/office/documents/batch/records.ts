import { parseCsvRows } from "#bridge/shared/csv.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isRecord } from "#bridge/shared/json.ts";
import { describeSplitLine, recordOf } from "../builders/loose-input.ts";
import {
  nameOfPlaceholder,
  type PlaceholderValues,
  toPlaceholderValues,
} from "../templates/placeholders.ts";

export interface OfficeBatchRecord {
  /** The name wished for this record's file. */
  filename?: string;
  values: PlaceholderValues;
}

const fieldNamed = (fields: string[], name: string): string =>
  fields.find((field) => nameOfPlaceholder(field) === nameOfPlaceholder(name)) ?? name;

/** A record is `{ filename, values }`, or holds its values itself. */
export function toBatchRecord(element: unknown, filenameField?: string): OfficeBatchRecord {
  const { filename, ...fields } = recordOf(element);
  const source = isRecord(fields.values) ? fields.values : fields;
  const inField = filenameField && source[fieldNamed(Object.keys(source), filenameField)];
  const name = [filename, typeof inField === "number" ? String(inField) : inField].find(
    (each) => typeof each === "string",
  );
  return { filename: name, values: toPlaceholderValues(source) };
}

/** JavaScript would round such a number, and a letter would name another account. */
const keepLongNumber = (_key: string, value: unknown, context?: { source?: string }) =>
  /^-?\d{16,}$/.test(context?.source ?? "") ? context?.source : value;

/** Returns a text for the model when the file is no JSON array. */
export function parseOfficeBatchRecords(
  text: string,
  filenameField?: string,
): OfficeBatchRecord[] | string {
  let elements: unknown;
  try {
    elements = JSON.parse(text.replace(/^\uFEFF/, ""), keepLongNumber);
  } catch (error) {
    return `Invalid JSON: ${errorMessage(error)}`;
  }
  if (!Array.isArray(elements)) return "Data file must be a JSON array of records.";
  return elements.map((element) => toBatchRecord(element, filenameField));
}

/** The first row names the values. Returns a text for the model when there is none, or another row has more. */
export function parseOfficeBatchCsv(
  text: string,
  filenameField?: string,
): OfficeBatchRecord[] | string {
  const [headers, ...rows] = parseCsvRows(text);
  if (!headers) return "CSV data file is empty.";
  const split = describeSplitLine(text, [headers, ...rows]);
  if (split) return split;
  // Spreadsheet programs write rows of empty cells below the last one.
  const filled = rows.filter((row) => row.some((cell) => cell.trim() !== ""));
  // An order may hold two names, of who pays and of who gets the goods: only the user knows which is meant.
  const columnsOf = Map.groupBy(headers.keys(), (column) => nameOfPlaceholder(headers[column]!));
  const names = headers.map((header, column) => {
    const [first = column, ...others] = columnsOf.get(nameOfPlaceholder(header)) ?? [];
    const differ = others.some((other) => filled.some((row) => row[other] !== row[first]));
    return differ ? `${header} (column ${column + 1})` : header;
  });
  const nameField = filenameField && fieldNamed(names, filenameField);
  return filled.map((row) => {
    const values = new Map(names.map((name, column) => [name, row[column] ?? ""]));
    return { filename: nameField && values.get(nameField), values };
  });
}
