// From the several ways to give a table to its header and its typed values.
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "#bridge/shared/json.ts";
import { columnLettersFromOne } from "#bridge/shared/office/cell-references.ts";
import type { Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { findCsvDelimiter, parseCsvRows } from "#bridge/shared/csv.ts";
import {
  decimalsOf,
  general,
  showingRates,
  withDecimals,
} from "#bridge/shared/office/formula/number-formats.ts";
import { cellAddress } from "#bridge/shared/office/formula/addresses.ts";
import { isTotalAt } from "#bridge/shared/office/formula/moves.ts";
import { isFormulaText } from "#bridge/shared/office/formula/sheet.ts";
import { currenciesIn } from "#bridge/shared/office/currency-names.ts";
import { type CountryForms, userForms, withLocalDates } from "#bridge/shared/office/local-forms.ts";
import { beginsWithTotal } from "#bridge/shared/office/total-label.ts";
import { readTypedText } from "#bridge/shared/office/typed-text.ts";
import {
  formsOfCsv,
  readTypedColumns,
  refuseEnglishFigure,
} from "#bridge/shared/office/typed-columns.ts";
import { functionArity } from "#bridge/shared/office/formula/functions/index.ts";
import { tokenizeFormula } from "#bridge/shared/office/formula/tokenize.ts";
import { toFileFormula } from "#bridge/shared/office/formula/typed-formula.ts";
import { isDateFormat } from "../codec/xlsx/dates.ts";
import { integerFormat, percentFormat } from "../model/xlsx-elements.ts";
import "../user-country.ts";
import {
  cellOf,
  describeSplitLine,
  isFilledList,
  isFilledText,
  listOf,
  longestRow,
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

export interface Table {
  /** What a bank writes above the header. */
  above: TypedValue[][];
  /** Empty for a CSV file without any. */
  headers: string[];
  /** The headers as cells: formulas compare years and multiply rates, which fails with texts. */
  headerValues: (string | number)[];
  /** As they were given. */
  rows: unknown[][];
  values: TypedValue[][];
}

const isNumber = (cell: unknown): cell is number => typeof cell === "number";

/** What the other sheets of a workbook tell of a text such as "5208". */
export interface CodesElsewhere {
  /** Who passes numbers as such means a text by it. */
  passesNumbers: boolean;
  /** A CSV file has but texts, so there it is a number, and formulas look for that. */
  numbersInCsv: ReadonlySet<string>;
}

const nothingElsewhere: CodesElsewhere = { passesNumbers: false, numbersInCsv: new Set() };

export function findCodes(specs: LooseRecord[], tables: Table[]): CodesElsewhere {
  const numbers = tables.flatMap(({ values }) =>
    values.flatMap((cells) =>
      cells.flatMap(({ value, numFmt }) => (numFmt === plainFormat ? String(value) : [])),
    ),
  );
  const passesNumbers = specs.some((spec) =>
    rowsWithHeader(spec).some((row) => listOf(row).some(isNumber)),
  );
  return { passesNumbers, numbersInCsv: new Set(numbers) };
}

export function readTable(spec: LooseRecord, elsewhere = nothingElsewhere): Table {
  const given = rowsWithHeader(spec);
  const forms = isFilledText(spec.csv) ? formsOfCsv(findCsvDelimiter(spec.csv)) : undefined;
  const start = forms ? findHeader(given, forms) : 0;
  const list = given.slice(start);
  const lacksHeader = forms !== undefined && beginsWithValues(list, forms);
  const [first, ...rest] = lacksHeader ? [spec.headers, ...list] : list;
  const rows = rest.map(listOf);
  const headers =
    lacksHeader || isFilledList(first)
      ? textsOf(first)
      : (rows[0] ?? []).map((_, index) => `Col ${index + 1}`);
  const headerValues = headers.map((text, at) => {
    const cell = listOf(first)[at];
    return isNumber(cell) ? cell : text;
  });
  // The parts of 350,000,000 can make its line the longest, so that it seems to be the header.
  const startsWithAmount =
    isFilledText(listOf(given[start - 1])[1]) &&
    /(?:^|,)\d{1,3},\d{2,3},\d{3}\b/.test(textsOf(given[start]).join());
  const lines = startsWithAmount ? given.slice(start - 1).map(listOf) : [headers, ...rows];
  const split =
    forms && (startsWithAmount || !lacksHeader) && describeSplitLine(textOf(spec.csv), lines);
  if (split) throw new Error(split);
  const columns = Array.from({ length: longestRow([headers, ...rows]) }, (_, at) =>
    rows.map((row) => row[at]),
  );
  const totals = textsOf(spec.totals);
  const figures = new Set(
    headers.flatMap((header, at) => (totals.some(isSameHeading(header)) ? at : [])),
  );
  const isAmount = (header: string, at: number) =>
    figures.has(at) || currenciesIn(header).length > 0;
  const amounts = new Set(headers.flatMap((header, at) => (isAmount(header, at) ? at : [])));
  const typed = typedColumns(columns, forms, figures, elsewhere, amounts);
  const values = rows.map((_, row) => typed.flatMap((column) => column[row] ?? []));
  const above = given
    .slice(0, start)
    .map((row) => textsOf(row).map((text) => readAbove(text, forms)));
  return { above, headers, headerValues, rows, values };
}

export const isSameHeading = (a: string) => (b: string) =>
  a.trim().toLowerCase() === b.trim().toLowerCase();

/** As "% of sales", but not "VAT 20%", under which amounts stand. */
export const isHeadingOfShares = (header = ""): boolean => /(?<!\d\s?)%/.test(header);

/** Models pass the rows under any of these names, as lists or as records. */
function rowsWithHeader({ csv, isCsvFile, records, data, headers, rows }: LooseRecord): unknown[] {
  if (isFilledText(csv)) return readCsv(csv, isCsvFile === true);
  const list = [records, data, rows].find(isFilledList) ?? [];
  const given = list.map((row) => [recordOf(row).cells].find(isFilledList) ?? row);
  if (given.every(isRecord)) {
    const keys = [...new Set(given.flatMap(Object.keys))];
    refuseMovedColumns(keys);
    const cells = given.map((row) => keys.map((key) => cellOf(row[key])));
    return [keys.length > 0 ? keys : headers, ...cells];
  }
  const table = given.map((row) => (isRecord(row) ? Object.values(row) : [row].flat().map(cellOf)));
  const startsWithHeader =
    list === data && (!isFilledList(headers) || isDeepStrictEqual(headers, given[0]));
  return startsWithHeader ? table : [listOf(headers).map(cellOf), ...table];
}

/** JSON puts the keys that are numbers, such as years, before all others, where formulas would read the wrong ones. */
function refuseMovedColumns(keys: string[]): void {
  const years = keys.filter((key) => /^\d+$/.test(key));
  if (years.length > 0 && years.length < keys.length)
    throw new Error(
      `Records do not keep the place of columns such as ${JSON.stringify(years[0])}: pass "headers" and "rows" as lists.`,
    );
}

function readCsv(csv: string, keepBlankLines: boolean): string[][] {
  const rows = parseCsvRows(csv, { keepBlankLines }).map((row) => row.map((cell) => cell.trim()));
  return rows.slice(0, rows.findLastIndex((row) => row.some(Boolean)) + 1);
}

/**
 * The first row that has most of the columns. Above it, a bank may write as many of the account's numbers, or
 * a short list: then the header is the first row that is as long as those of the long list. A timetable's
 * header is shorter as well, but leaves the corner empty.
 */
function findHeader(rows: unknown[], forms: CountryForms): number {
  const texts = rows.map((row) => listOf(row).filter(isFilledText));
  const widths = texts.map(({ length }) => length);
  const sorted = widths.filter(Boolean).toSorted((a, b) => a - b);
  const first = widths.findIndex((width) => width > (sorted.at(-1) ?? 0) / 2);
  const long = widths.findIndex((width) => width >= (sorted[Math.floor(sorted.length / 2)] ?? 0));
  const isAbove =
    isFilledText(listOf(rows[first])[0]) &&
    (texts[first]?.some((text) => /\d/.test(text)) || widths.slice(first, long).includes(0));
  const isTitle = (text: string) => typeof readTypedText(text, forms).value !== "number";
  return Math.max(0, long > first && isAbove && texts[long]?.every(isTitle) ? long : first);
}

/**
 * Many banks and tills write no header. Dates over dates and amounts over amounts are none, though the days of a
 * timetable are.
 */
function beginsWithValues([first, second = first]: unknown[], forms: CountryForms): boolean {
  const isDate = (text: string) => isDateFormat(0, readTypedText(text, forms).format ?? general);
  const isAmount = (text: string) => typeof readAbove(text, forms).value === "number";
  const below = textsOf(second);
  return textsOf(first).some((text, column) =>
    [isDate, isAmount].some((isKind) => isKind(text) && isKind(below[column] ?? "")),
  );
}

/** Above a list, only what has cents is known to be an amount, such as the opening balance. */
function readAbove(text: string, forms = userForms): TypedValue {
  const { value } = readTypedText(text, forms);
  const isAmount = typeof value === "number" && text.at(-3) === forms.decimalSign;
  return isAmount ? { value, numFmt: withDecimals(integerFormat, 2) } : { value: text };
}

/** A number with a fraction gets no format, which would hide the fraction. */
export const typedNumber = (value: number): TypedValue =>
  Number.isInteger(value) ? { value, numFmt: integerFormat } : { value };

/** How figures look that are read, not counted: without a thousands separator. */
const plainFormat = "0";

/**
 * Whether a formula reads only cells of its workbook, and sends them nowhere. Anybody may have written a CSV,
 * with WEBSERVICE("https://..."&A2) in it. Spreadsheet programs have many such ways, so only functions pass
 * that are calculated here.
 */
function staysInWorkbook(formula: string): boolean {
  try {
    return tokenizeFormula(formula).every((token) =>
      token.kind === "func"
        ? functionArity(token.name) !== undefined
        : token.kind !== "ref" || !/[[\]/\\|:#.]/.test(token.reference.prefix),
    );
  } catch {
    return false;
  }
}

/**
 * Numbers are numbers, and a text that begins with "=" is a formula, as a spreadsheet reads it. What the
 * other texts mean, their column decides.
 */
export function typedColumns(
  columns: unknown[][],
  forms?: CountryForms,
  figures?: ReadonlySet<number>,
  { passesNumbers, numbersInCsv } = nothingElsewhere,
  amounts?: ReadonlySet<number>,
): TypedValue[][] {
  const hasNumber = (cells: unknown[]) => cells.some(isNumber);
  const mayHoldCodes = passesNumbers || columns.some(hasNumber);
  const texts = columns.map((cells) =>
    cells.map((cell) => {
      const text = typeof cell === "number" || typeof cell === "boolean" ? "" : textOf(cell).trim();
      return isFormulaText(text) ? "" : text;
    }),
  );
  const read = readTypedColumns(texts, forms, figures);
  return columns.map((cells, column) => {
    const isCode =
      mayHoldCodes &&
      !hasNumber(cells) &&
      texts[column]?.every((text) => /^\d*$/.test(text) && !numbersInCsv.has(text));
    return withOneFormat(
      cells.map((cell, row): TypedValue => {
        if (typeof cell === "number" || typeof cell === "boolean") return { value: cell };
        const text = textOf(cell).trim();
        if (isFormulaText(text)) {
          const formula = toFileFormula(text).slice(1);
          return forms && !staysInWorkbook(formula) ? { value: text } : { value: null, formula };
        }
        const { value = null, format: typed } = read[column]?.[row] ?? {};
        const format = forms ? typed : withLocalDates(typed);
        if (typeof value === "string" || (isCode && value !== null)) return { value: textOf(cell) };
        if (!forms) refuseEnglishFigure(text, { value });
        return { value, numFmt: format ?? zerosOf(text) };
      }),
      amounts?.has(column),
    );
  });
}

/** 30,00 is an amount, and shown as one. */
function zerosOf(text: string): string | undefined {
  const [, zeros = ""] = /\d[.,](\d*0)$/.exec(text) ?? [];
  return zeros ? withDecimals(integerFormat, zeros.length) : undefined;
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

const isShare = ({ numFmt }: TypedValue) => numFmt?.endsWith("%") === true;

/**
 * The numbers of a column have the decimals that the longest of them needs, and amounts have two. Whole
 * ones of equal length may be years, postcodes or the numbers of orders.
 */
function withOneFormat(cells: TypedValue[], areAmounts = false): TypedValue[] {
  const isPlain = ({ value, numFmt }: TypedValue) =>
    typeof value === "number" && isPlainFormat(numFmt);
  const plain = cells.filter(isPlain);
  const decimals = Math.max(0, ...new Set(plain.map(countDecimals)));
  const lengths = new Set(plain.map(({ value }) => String(value).length));
  const mayBeCodes =
    !areAmounts &&
    decimals === 0 &&
    lengths.size === 1 &&
    plain.every(({ numFmt }) => numFmt === undefined);
  const numFmt = mayBeCodes
    ? plainFormat
    : decimals > mostDecimals
      ? undefined
      : withDecimals(integerFormat, decimals && Math.max(decimals, 2));
  const rates = cells.filter(isShare).map(({ value }) => Number(value));
  const rateFormat = showingRates(percentFormat, rates);
  return cells.map((cell) => {
    if (isShare(cell)) return { ...cell, numFmt: rateFormat };
    return isPlain(cell) ? { ...cell, numFmt } : cell;
  });
}

/** A further total would count the values once more. Rows count from 0. */
export const isTotalRow = (cells: TypedValue[], row: number): boolean =>
  beginsWithTotal(String(cells.find(({ value }) => (value ?? "") !== "")?.value)) ||
  cells.some(({ formula = "" }) => isTotalAt(formula, "row", row));

/** How many rows of a bank's file add up: some write the closing balance below, after a blank line. */
export function countListed(rows: TypedValue[][]): number {
  const isDate = (cell: TypedValue | undefined) =>
    typeof cell?.value === "number" && isDateFormat(0, cell.numFmt ?? general);
  const dates = rows[0]?.findIndex(isDate) ?? -1;
  const end = rows.findLastIndex((cells) => isDate(cells[dates])) + 1;
  const isBlank = rows[end]?.every(({ value, formula }) => !formula && (value ?? "") === "");
  return end > 0 && isBlank ? end : rows.length;
}

const amountInText = /[$€£¥￥]\s?\d|\d\s?[$€£¥円]|\d,\d{3}(?!\d)|(?:\d[.,]\d|\d{3}[.,])\d(?!\d|\.)/;

/** For a model: which formulas have no result. Empty when all have one. */
export function describeOpenFormulas(worksheets: Worksheet[]): string {
  const open = worksheets.flatMap(({ rows }) =>
    rows.flatMap(({ cells }, row) =>
      cells.flatMap(({ formula, value, error = "not calculated here" }, col) =>
        typeof formula === "string" && (value ?? null) === null
          ? `${cellAddress({ row, col })}: =${formula} (${error})`
          : [],
      ),
    ),
  );
  if (open.length === 0) return "";
  return `Without a result: ${open.slice(0, 3).join(" and ")}. Rows count from the first one of the sheet, also above the header. The names of functions have to be English.`;
}

/** For a model: which formulas of a CSV are texts. Empty when there are none. */
export function describeFormulaTexts(worksheets: Worksheet[]): string {
  const texts = worksheets.flatMap(({ rows }) =>
    rows.flatMap(({ cells }, row) =>
      cells.flatMap(({ value }, col) =>
        typeof value === "string" && isFormulaText(value) ? cellAddress({ row, col }) : [],
      ),
    ),
  );
  if (texts.length === 0) return "";
  return `Kept as texts, since a CSV may hold formulas that send data elsewhere: ${texts.slice(0, 5).join(", ")}${texts.length > 5 ? " ..." : ""}. If the user wants one of them to work, write it with the "changes" of edit_spreadsheet.`;
}

/**
 * For a model: a list from abroad looks the same with the day and with the month first while no day is beyond the
 * twelfth, as in a plan with a payment on the first of each month. Empty when all is clear.
 */
export function describeUnclearDates(specs: unknown[]): string {
  const foreign = specs
    .map((spec) => textOf(recordOf(spec).csv))
    .filter((csv) => userForms.fieldSign !== "," && findCsvDelimiter(csv) === ",");
  const unclear = foreign.flatMap((csv) => {
    const dates = [...csv.matchAll(/(?<![\d/])(\d\d?)\/(\d\d?)\/(?:\d\d){1,2}(?![\d/])/g)];
    const isClear = dates.some((parts) => parts.slice(1).some((part) => Number(part) > 12));
    return isClear ? [] : (dates.find(([, day, month]) => day !== month)?.[0] ?? []);
  });
  if (unclear.length === 0) return "";
  return `Read with the day first: ${unclear.join(", ")}. If the list is American, that is wrong: then pass its rows, with dates as "2026-03-31".`;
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
    'No formula adds up these texts. If they are amounts, pass them as numbers, or name the columns of a CSV file in "totals":',
    ...lines,
  ].join("\n");
}
