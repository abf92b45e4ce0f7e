import { findCsvDelimiter, findCsvLineEnd, parseCsvRows } from "#bridge/shared/csv.ts";
import {
  constantOf,
  editTextOf,
  isFormula,
  readTypedCell,
} from "#bridge/shared/office/formula/cell-values.ts";
import {
  decimalsOf,
  formatWithCode,
  isDateOrTime,
} from "#bridge/shared/office/formula/number-formats.ts";
import type { ValueGrid } from "#bridge/shared/office/formula/recalculate.ts";
import {
  blankCell,
  gridSizeFor,
  isFormulaText,
  type SheetCell,
  type SheetModel,
  uneditedOrigin,
} from "#bridge/shared/office/formula/sheet.ts";
import {
  type FormulaValue,
  isCalculated,
  valueToText,
} from "#bridge/shared/office/formula/values.ts";
import { type CountryForms, userForms } from "#bridge/shared/office/local-forms.ts";
import {
  areQuotedAmounts,
  findForms,
  formsOfCsv,
  formsOfTable,
  minusReader,
} from "#bridge/shared/office/typed-columns.ts";
import { withPlainSigns } from "#bridge/shared/office/typed-number.ts";
import { readTypedText } from "#bridge/shared/office/typed-text.ts";
import { asUserWrites, withSign } from "../foreign-values.ts";

/** How a file is written, so that saving changes only what was edited. */
export interface CsvDialect {
  delimiter: string;
  forms: CountryForms;
  /** Of its first date, for columns without any. */
  dateFormat?: string;
  lineEnd: string;
  /** Whether it is behind the last line, too. */
  endsWithLineEnd: boolean;
  /** What stands in quotes without need. */
  quoted: ReadonlySet<FieldKind>;
  /** Whether the lines have different numbers of fields, as below a heading of the bank. */
  isRagged: boolean;
}

type FieldKind = "empty" | "code" | "number" | "text";

function kindOf(field: string): FieldKind {
  if (field === "") return "empty";
  if (/^0\d+$/.test(field)) return "code";
  return /\d/.test(field) && !/\p{L}/u.test(field) ? "number" : "text";
}

/** Throws before anything is made of each column in each row: a small file can have billions of these. */
function parseLines(text: string, options: Parameters<typeof parseCsvRows>[1]) {
  const lines = parseCsvRows(text, options);
  const longest = lines.reduce((most, fields) => Math.max(most, fields.length), 0);
  return { lines, size: gridSizeFor({ rows: lines.length, cols: longest }) };
}

/** A file that does not show its ways yet gets those of the user. */
export function csvDialect(filePath: string, text: string): CsvDialect {
  const delimiter = /\.tsv$/i.test(filePath)
    ? "\t"
    : (findCsvDelimiter(text) ?? userForms.fieldSign);
  const counts = { empty: 0, code: 0, number: 0, text: 0 };
  const { lines: rows } = parseLines(text, {
    delimiter,
    onField(field, hadQuotes) {
      if (!field.includes(delimiter)) counts[kindOf(field)] += hadQuotes ? 1 : -1;
    },
  });
  const kinds = Object.keys(counts) as FieldKind[];
  // A database, which writes texts without quotes, has some only around one without letters.
  if (counts.text < 0) counts.empty = 0;
  const columns = (rows[0] ?? []).map((_, column) => rows.map((row) => row[column] ?? ""));
  const hasOwnAmounts = userForms.decimalSign === "," && columns.some(areQuotedAmounts);
  const usual = hasOwnAmounts ? userForms : formsOfTable(columns, formsOfCsv(delimiter));
  const forms = findForms(rows.flat(), usual);
  return {
    delimiter,
    forms,
    dateFormat: findDateFormat(rows.flat(), forms),
    lineEnd: findCsvLineEnd(text) ?? "\n",
    endsWithLineEnd: text === "" || /[\r\n]$/.test(text),
    quoted: new Set(kinds.filter((kind) => counts[kind] > 0)),
    isRagged: new Set(rows.map((row) => row.length)).size > 1,
  };
}

/** As the first of these dates is written: who writes 1.250,50 may write 31/12/2026, 31.12.2026 or 31-DIC-2026. */
function findDateFormat(fields: string[], forms: CountryForms): string | undefined {
  for (const field of fields) {
    const { format } = readTypedText(field, forms);
    if (!format?.includes("y")) continue;
    const code = dateFormatLike(format, forms);
    const [, sign, name, end] =
      /^\d+([-./])(?:\d+|(\p{L}+\.?))\1\d+(\.?)(?:[ T]|$)/u.exec(field) ?? [];
    if (!sign) return code;
    if (name) return ["dd", "mmm", "yyyy"].join(sign);
    const numbers = fields.map((each) => /^\d+([-./])\d+\1\d+/.exec(each)?.[0]).join(" ");
    const width = /\b0\d\b/.test(numbers) ? 2 : /\b\d\b/.test(numbers) ? 1 : undefined;
    // Two digits of a year would put who was born in 1928 into 2028.
    const parts = (code.match(/d+|m+|yyyy/g) ?? []).map((part) =>
      part === "yyyy" || !width ? part : part.charAt(0).repeat(width),
    );
    return (/^\[.*\]/.exec(code)?.[0] ?? "") + parts.join(sign) + end;
  }
  return undefined;
}

function dateFormatLike(format: string, { dateFormat, buddhistFormat }: CountryForms): string {
  if (format.startsWith("y")) return "yyyy-mm-dd";
  return buddhistFormat && format.startsWith(buddhistFormat) ? buddhistFormat : dateFormat;
}

/** The file has them, though they hold nothing. To a database, one in quotes is a text, and the other no value. */
const emptyField: SheetCell = { text: "", loaded: { text: "" } };
const quotedEmptyField: SheetCell = { text: "", loaded: { text: "" } };
const isEmptyField = (cell: SheetCell) => cell === emptyField || cell === quotedEmptyField;

/** A value is shown as the user writes it, whatever the file does. */
function toCell(
  text: string | undefined,
  forms: CountryForms,
  withMinus: ReturnType<typeof minusReader>,
): SheetCell {
  if (text === undefined) return blankCell;
  if (text === "") return emptyField;
  if (isFormulaText(text)) return { text, loaded: { text } };
  const plain = withMinus(text);
  if (plain !== text) {
    const record = { value: readTypedText(plain, forms).value };
    if (typeof record.value === "number") return { text, loaded: { text, record, written: text } };
  }
  if (forms === userForms && !text.startsWith("'")) return { text, loaded: { text } };
  const { value } = readTypedText(text, forms);
  if (typeof value !== "number")
    return { text, loaded: { text, record: { value }, written: text } };
  const shown = asUserWrites(text, forms);
  return { text: shown, loaded: { text: shown, record: { value }, written: text } };
}

/** A number with the decimal sign of the file is one when the file is read again, so each total counts it. */
export function readTypedAmount(typed: string, { forms }: CsvDialect): Pick<SheetCell, "text"> {
  const isOfFile =
    typeof readTypedText(typed).value === "string" &&
    typeof readTypedText(typed, forms).value === "number";
  return { text: isOfFile ? asUserWrites(typed, forms) : typed };
}

/** The lines of files, by the rows that they became. An edited row is another one. */
const linesAsRead = new WeakMap<readonly SheetCell[], { line: string; length: number }>();

export function readCsvSheet(text: string, { delimiter, forms }: CsvDialect): SheetModel {
  const written: string[] = [];
  const quotedEmpty = new Set<string>();
  let fieldCount = 0;
  const { lines, size } = parseLines(text, {
    delimiter,
    keepBlankLines: true,
    onField(field, hadQuotes) {
      if (field === "" && hadQuotes) quotedEmpty.add(`${written.length} ${fieldCount}`);
      fieldCount++;
    },
    onRow(line) {
      written.push(line);
      fieldCount = 0;
    },
  });
  const { rows, cols } = size;
  const withMinus = minusReader(lines.flat());
  const grid = Array.from({ length: rows }, (_row, row) =>
    Array.from({ length: cols }, (_cell, col) =>
      quotedEmpty.has(`${row} ${col}`)
        ? quotedEmptyField
        : toCell(lines[row]?.[col], forms, withMinus),
    ),
  );
  for (const [row, { length }] of lines.entries())
    linesAsRead.set(grid[row] ?? [], { line: written[row] ?? "", length });
  return { id: "csv", name: "Sheet1", grid };
}

/** A formula that is not calculated here is kept for the next program. */
function resultText(
  { text: formula, style }: SheetCell,
  value: FormulaValue,
  dialect: CsvDialect,
  findColumnFormat: () => string | undefined,
): string {
  const format = style?.numberFormat;
  if (!isCalculated(value)) return formula;
  if (typeof value !== "number") return valueToText(value);
  if (isDateOrTime(format))
    return writeConstant({ text: editTextOf(value, format) }, dialect, findColumnFormat);
  const text = valueToText(value);
  const rounded = value.toFixed(decimalsOf(format));
  return (Number(rounded) === Number(text) ? rounded : text).replace(
    ".",
    dialect.forms.decimalSign,
  );
}

/** What was typed, with the signs of the file in a number or date. */
function writeConstant(
  cell: SheetCell,
  { forms }: CsvDialect,
  findColumnFormat: () => string | undefined,
): string {
  const value = constantOf(cell);
  if (typeof value !== "number") return typeof value === "string" ? value : cell.text;
  // No other program reads １，２８０ as a number. Old encodings have only the wide signs of currencies.
  const text = cell.text.replaceAll(/[^￥￦]+/g, (part) => withPlainSigns(part, userForms));
  const { format = "" } = readTypedCell(text);
  if (format.includes("y")) {
    // By 2/1/2027, an American in a German file without dates means no day in January.
    const isClear = readTypedText(text, forms).value === value;
    const dateFormat = findColumnFormat() ?? (isClear ? undefined : "yyyy-mm-dd");
    const time = /:\d\d:/.test(text) ? " hh:mm:ss" : text.includes(":") ? " hh:mm" : "";
    return !dateFormat || dateFormatLike(format, userForms) === dateFormat
      ? text
      : formatWithCode(
          dateFormat + time,
          value,
          // Below 05-ENE-27, a month in English would be a text to the next program.
          dateFormat.includes("mmm") && forms === userForms ? forms : undefined,
        );
  }
  // Such as 12 500 in a file with 1.250,50.
  const isOther = !isDateOrTime(format) && readTypedText(text, forms).value !== value;
  return isOther ? withSign(text, userForms, forms) : text;
}

/** A formula typed in the editor is written as its value; one that the file held stays as it was. */
export function writeCsvSheet(sheet: SheetModel, values: ValueGrid, dialect: CsvDialect): string {
  const { delimiter, lineEnd, endsWithLineEnd, quoted, isRagged } = dialect;
  const asRead = (cell: SheetCell) => {
    const origin = uneditedOrigin(cell);
    return origin && (origin.written ?? cell.text);
  };
  const readColumn = (col: number) =>
    sheet.grid.map((cells) => asRead(cells[col] ?? blankCell) ?? "");
  // Of the last date there: the period above a bank's list is often written in another way.
  const formats: (string | undefined)[] = [];
  const formatOf = (col: number) =>
    (formats[col] ??=
      findDateFormat(readColumn(col).toReversed(), dialect.forms) ?? dialect.dateFormat);
  const lines = sheet.grid.map((cells, row) =>
    cells.map((cell, col) => {
      const read = asRead(cell);
      if (read !== undefined) return read;
      return isFormula(cell)
        ? resultText(cell, values[row]?.[col] ?? null, dialect, () => formatOf(col))
        : writeConstant(cell, dialect, () => formatOf(col));
    }),
  );
  const hasText = (field: string) => field.trim() !== "";
  const lengths = sheet.grid.map(
    (cells, row) =>
      cells.findLastIndex((cell, col) => isEmptyField(cell) || hasText(lines[row]?.[col] ?? "")) +
      1,
  );
  const cols = lengths.reduce((most, length) => Math.max(most, length), 1);
  const rows = Math.max(lengths.findLastIndex((length) => length > 0) + 1, 1);
  const written = lines.slice(0, rows).map((fields, row) => {
    const read = linesAsRead.get(sheet.grid[row] ?? []);
    if (read && (isRagged || read.length === cols)) return read.line;
    if (cols > 1 && lengths[row] === 1 && fields[0] === "") return "";
    const kept = fields.slice(0, isRagged ? lengths[row] : cols);
    const inQuotes = (field: string, col: number) => {
      const cell = sheet.grid[row]?.[col] ?? blankCell;
      if (field.includes(delimiter) || /["\r\n]/.test(field)) return true;
      return isEmptyField(cell) ? cell === quotedEmptyField : quoted.has(kindOf(field));
    };
    return kept
      .map((field, col) => (inQuotes(field, col) ? `"${field.replaceAll('"', '""')}"` : field))
      .join(delimiter);
  });
  return written.join(lineEnd) + (endsWithLineEnd ? lineEnd : "");
}
