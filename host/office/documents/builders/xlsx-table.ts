// From the several ways to give a table to its header and its typed values.
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { readTypedText } from "#bridge/shared/office/typed-text.ts";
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

export function readTable(spec: LooseRecord): { headers: string[]; rows: unknown[][] } {
  const [first, ...rest] = rowsWithHeader(spec);
  const rows = rest.map(listOf);
  const headers = isFilledList(first)
    ? textsOf(first)
    : (rows[0] ?? []).map((_, index) => `Col ${index + 1}`);
  return { headers, rows };
}

function rowsWithHeader({ csv, records, data, headers, rows }: LooseRecord): unknown[] {
  if (isFilledText(csv)) return splitCsvText(csv);
  if (isFilledList(records)) {
    const keys = Object.keys(recordOf(records[0]));
    return [keys, ...records.map((record) => keys.map((key) => recordOf(record)[key]))];
  }
  return isFilledList(data) ? data : [headers, ...listOf(rows)];
}

/** For CSV that a model wrote: cells are trimmed, and a stray quote spoils only its own line. */
function splitCsvText(text: string): string[][] {
  return text
    .split("\n")
    .filter(isFilledText)
    .map((line) => {
      const cells = [""];
      let isQuoted = false;
      for (const character of line) {
        if (character === '"') isQuoted = !isQuoted;
        else if (character === "," && !isQuoted) cells.push("");
        else cells[cells.length - 1] += character;
      }
      return cells.map((cell) => cell.trim());
    });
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
export function typedColumn(header = "", cells: unknown[]): TypedValue[] {
  const texts = cells.map((cell) => textOf(cell).trim());
  if (texts.some((text) => /^0\d+$/.test(text)))
    return cells.map((cell, row) =>
      /^\d+$/.test(texts[row] ?? "") ? { value: texts[row] ?? "" } : typedValue(cell),
    );
  const isRead =
    (yearHeader.test(header) && texts.every((text) => /^(?:(?:19|20)\d\d)?$/.test(text))) ||
    (codeHeader.test(header.trim()) && texts.every((text) => /^\d*$/.test(text)));
  return cells
    .map(typedValue)
    .map((typed) => (isRead && typed.numFmt ? { ...typed, numFmt: plainFormat } : typed));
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
export function typedValue(raw: unknown): TypedValue {
  if (typeof raw === "number") return typedNumber(raw);
  if (typeof raw === "boolean") return { value: raw };
  const text = textOf(raw).trim();
  // An empty text is no number, so formulas that read the cell would fail.
  if (text === "") return { value: null };
  if (/^=./.test(text)) return { value: null, formula: text.slice(1) };
  const { value, format } = readTypedText(text);
  if (typeof value === "string" || value === null) return { value: textOf(raw) };
  if (typeof value === "number" && !format) return typedNumber(value);
  return { value, numFmt: format?.endsWith("%") ? percentFormat : format };
}
