// From the several ways to give a table to its header and its typed values.
import { columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import type { Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { findCsvDelimiter, parseCsvRows } from "#bridge/shared/csv.ts";
import {
  decimalsOf,
  formatKind,
  withDecimals,
} from "#bridge/shared/office/formula/number-formats.ts";
import {
  type DecimalSign,
  findDecimalSign,
  type LocalForms,
  readTypedText,
  toFileFormula,
} from "#bridge/shared/office/typed-text.ts";
import { isDateFormat } from "../codec/xlsx/dates.ts";
import { integerFormat, percentFormat } from "../model/xlsx-elements.ts";
import {
  isFilledList,
  isFilledText,
  listOf,
  type LooseRecord,
  recordOf,
  textOf,
  textsOf,
} from "./loose-input.ts";

export interface TypedValue {
  value: string | number | boolean | null;
  numFmt?: string;
  /** Without its "=". */
  formula?: string;
}

/** A table as a model or a file gives it. Its texts say how it writes numbers and dates. */
export interface Table {
  headers: string[];
  rows: unknown[][];
  local: LocalForms;
}

export function readTable(spec: LooseRecord): Table {
  const [first, ...rest] = rowsWithHeader(spec);
  const rows = rest.map(listOf);
  const headers = isFilledList(first)
    ? textsOf(first)
    : (rows[0] ?? []).map((_, index) => `Col ${index + 1}`);
  const hasSemicolons = isFilledText(spec.csv) && findCsvDelimiter(spec.csv) === ";";
  const decimalSign = findDecimalSign(rows.flat().filter(isFilledText));
  return { headers, rows, local: localForms(decimalSign ?? (hasSemicolons ? "," : ".")) };
}

/** Where the comma is the decimal sign, a date begins with its day. */
const localForms = (decimalSign: DecimalSign): LocalForms => ({
  decimalSign,
  isDayFirst: decimalSign === ",",
});

function rowsWithHeader({ csv, records, data, headers, rows }: LooseRecord): unknown[] {
  if (isFilledText(csv)) return parseCsvRows(csv).map((row) => row.map((cell) => cell.trim()));
  if (isFilledList(records)) {
    const keys = Object.keys(recordOf(records[0]));
    return [keys, ...records.map((record) => keys.map((key) => recordOf(record)[key]))];
  }
  return isFilledList(data) ? data : [headers, ...listOf(rows)];
}

/** A number with a fraction gets no format, which would hide the fraction. */
export const typedNumber = (value: number): TypedValue =>
  Number.isInteger(value) ? { value, numFmt: integerFormat } : { value };

const yearHeader = /\byear\b|\bjahr\b|\baño\b|\bano\b|\bannée\b|年|연도/iu;
/** Such as "Order ID", "Invoice no.", "Order #" and "Kundennummer". */
const codeHeader =
  /\b(?:id|code|sku|zip|plz|phone|telefon)$|(?:^no|\S[\s-](?:no|nr|number)|nummer)\.?$|#$/iu;
/** Such as "Start", "End time", "From" and "Clock in". */
const clockHeader =
  /\b(?:start|begin|end|finish|arrival|departure|beginn|ende|uhrzeit|inicio|fin)\b|^(?:from|to|von|bis)$|(?:^|\b(?:time|clock|check)[\s-])(?:in|out)$/iu;
const totalLabel =
  /^\s*(?:grand |sub-?)?(?:(?:totals?|sum|summe|suma)\b|gesamt)|^(?:合计|总计|합계|총계)/iu;
/** How figures look that are read, not counted: without a thousands separator. */
const plainFormat = "0";

/** In a column of postcodes or article numbers, those without a leading zero are texts as well. */
export function typedColumn(header = "", cells: unknown[], table: LocalForms): TypedValue[] {
  const texts = cells.map((cell) => textOf(cell).trim());
  const decimalSign = findDecimalSign(cells.filter(isFilledText));
  const typedCell = (cell: unknown) =>
    typedValue(cell, decimalSign ? localForms(decimalSign) : table);
  if (texts.some((text) => /^0\d+$/.test(text)))
    return cells.map((cell, row) =>
      /^\d+$/.test(texts[row] ?? "") ? { value: texts[row] ?? "" } : typedCell(cell),
    );
  const isRead =
    (yearHeader.test(header) && texts.every((text) => /^(?:(?:19|20)\d\d)?$/.test(text))) ||
    (codeHeader.test(header.trim()) && texts.every((text) => /^\d*$/.test(text)));
  const typed = cells.map(typedCell);
  return isRead
    ? typed.map((cell) => (cell.numFmt ? { ...cell, numFmt: plainFormat } : cell))
    : withOneFormat(typed);
}

const isPlainFormat = (code: string | undefined) =>
  code === undefined || code === integerFormat || /^#,##0\.0+$/.test(code);

/** Those of the value, or more if it was written so: 30,00 is an amount. */
function countDecimals({ value, numFmt }: TypedValue): number {
  const digits = typeof value === "number" ? String(Number(value.toPrecision(15))) : "";
  return Math.max(/\.(\d+)$/.exec(digits)?.[1]?.length ?? 0, decimalsOf(numFmt));
}

/** More are measurements, which are shown as they are. */
const mostDecimals = 6;

/** The numbers of a column have the decimals that the longest of them needs, and amounts have two. */
function withOneFormat(cells: TypedValue[]): TypedValue[] {
  const isPlain = ({ value, numFmt }: TypedValue) =>
    typeof value === "number" && isPlainFormat(numFmt);
  const decimals = Math.max(0, ...cells.filter(isPlain).map(countDecimals));
  const numFmt =
    decimals > mostDecimals
      ? undefined
      : withDecimals(integerFormat, decimals && Math.max(decimals, 2));
  return cells.map((cell) => (isPlain(cell) ? { ...cell, numFmt } : cell));
}

/** A further total would count the values once more. */
export const isTotalRow = ([first]: TypedValue[]): boolean =>
  totalLabel.test(String(first?.value ?? ""));

/**
 * Dates, times of day, years and codes have no total. Nor is one true that leaves out a value which
 * has no figure.
 */
export const hasTotal = (header = "", column: TypedValue[]): boolean =>
  column.some(({ value }) => typeof value === "number") &&
  column.every(({ value, numFmt = "", formula }) =>
    typeof value === "number"
      ? numFmt !== plainFormat &&
        !isDateFormat(0, numFmt) &&
        !(formatKind(numFmt) === "time" && (/AM/i.test(numFmt) || clockHeader.test(header)))
      : !(formula && value === null) && !/\p{Nd}|^=/u.test(String(value ?? "")),
  );

/** As a spreadsheet reads what is typed: a text that begins with "=" is a formula. */
function typedValue(raw: unknown, local: LocalForms): TypedValue {
  if (typeof raw === "number") return typedNumber(raw);
  if (typeof raw === "boolean") return { value: raw };
  const text = textOf(raw).trim();
  // An empty text is no number, so formulas that read the cell would fail.
  if (text === "") return { value: null };
  if (/^=./.test(text)) return { value: null, formula: toFileFormula(text).slice(1) };
  const { value, format } = readTypedText(text, local);
  if (typeof value === "string" || value === null) return { value: textOf(raw) };
  if (typeof value === "number" && !format) {
    const [, zeros = ""] = /[.,](0+)$/.exec(text) ?? [];
    return zeros
      ? { value, numFmt: withDecimals(integerFormat, zeros.length) }
      : typedNumber(value);
  }
  return { value, numFmt: format?.endsWith("%") ? percentFormat : format };
}

const amountInText = /[$€£¥]\s?\d|\d\s?[$€£¥]|\d[.,]\d\d(?!\d|\.)/;

/** For a model: which formulas have no result. Empty when all have one. */
export function describeOpenFormulas(worksheets: Worksheet[]): string {
  const open = worksheets.flatMap(({ rows }) =>
    rows.flatMap(({ cells }) =>
      cells.flatMap(({ formula, value }) =>
        typeof formula === "string" && (value ?? null) === null ? `=${formula}` : [],
      ),
    ),
  );
  return open.length > 0
    ? `Not calculated here: ${open.slice(0, 3).join(" and ")}. The names of functions have to be English.`
    : "";
}

/** For a model: which columns of amounts no formula can add up. Empty when there are none. */
export function describeTextAmounts(worksheets: Worksheet[]): string {
  const lines = worksheets.flatMap(({ name, rows }) => {
    const columns = new Map<number, string[]>();
    for (const { cells } of rows)
      for (const [column, { value }] of cells.entries())
        if (typeof value === "string" && value.length < 24 && amountInText.test(value))
          columns.set(column, [...(columns.get(column) ?? []), value]);
    return [...columns]
      .filter(([, texts]) => texts.length > 1 || rows.length < 4)
      .map(
        ([column, texts]) =>
          `- column ${columnLettersFromOne(column + 1)} of "${name}": ${texts.slice(0, 3).join(", ")}`,
      );
  });
  if (lines.length === 0) return "";
  return [
    "These amounts are texts, which no formula adds up. Pass them as numbers:",
    ...lines,
  ].join("\n");
}
