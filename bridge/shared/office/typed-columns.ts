// Reads texts that a model or a file holds: it isn't known how they write numbers and dates.
import { type CountryForms, formsOfLocale, userForms } from "./local-forms.ts";
import { formatKind, isDateOrTime } from "./formula/number-formats.ts";
import { withPlainSigns } from "./typed-number.ts";
import { readTypedText, type TypedText } from "./typed-text.ts";

/** Between them they have each order of a date, and each sign between the digits. */
const otherForms = ["en-GB", "en-US", "de-DE", "es-ES", "fr-FR", "de-CH", "en-IN"].map(
  formsOfLocale,
);
/** For 2026. 12. 31., 2026/12/31, 2026年12月31日 and 2026년 12월 31일. */
const yearFirstForms = ["hu-HU", "ja-JP", "ko-KR"].map(formsOfLocale);

const hasDigit = (text: string) => /\d/.test(text);
/** Everybody reads it in the same way. */
const isIsoDate = (text: string) => /^\d{4}-\d\d-\d\d(?:$|[ T]\d)/.test(text);

function kindOf({ format }: TypedText) {
  if (!isDateOrTime(format)) return "figure";
  return formatKind(format) === "time" ? "time" : "date";
}

/** Undefined unless all are values of one kind. What has no digit, such as "n/a", says nothing. */
function readWhole(texts: Set<string>, forms: CountryForms): Map<string, TypedText> | undefined {
  const kinds = new Set<string>();
  const values = new Map<string, TypedText>();
  for (const text of texts) {
    const isClear = !hasDigit(text) || isIsoDate(text);
    const read = readTypedText(text, forms);
    if (!isClear && (typeof read.value !== "number" || kinds.add(kindOf(read)).size > 1))
      return undefined;
    values.set(text, read);
  }
  return values;
}

/**
 * Most measurements and dates of a long column are clear, and only a few texts are none, as <0.01, 12,5 beside 12.5, and
 * a total below. Codes stay as they are: whole numbers do not count.
 */
function readMost(texts: string[], forms: CountryForms): Map<string, TypedText> | undefined {
  const values = new Map(texts.map((text) => [text, readTypedText(text, forms)]));
  const isValue = (text: string) => typeof values.get(text)?.value === "number";
  const kinds = new Set([...values].flatMap(([text, read]) => (isValue(text) ? kindOf(read) : [])));
  const clear = texts.filter((text) => isValue(text) && /\D/.test(text));
  const others = [...values.keys()].filter((text) => hasDigit(text) && !isValue(text));
  return kinds.size === 1 && clear.length >= 10 * others.length ? values : undefined;
}

/** As in 1.9 and 1.10, which would be less. Nobody counts 1.09 beside 1.9: those are measurements. */
function isNumbering(texts: string[]): boolean {
  const decimals = texts.filter(hasDigit).map((text) => /^\d+(?:\.(\d+))?$/.exec(text)?.[1]);
  if (decimals.some((digits) => /^0\d/.test(digits ?? ""))) return false;
  const lengths = new Set(decimals.map((digits) => digits?.length ?? 0));
  lengths.delete(0);
  return lengths.size > 1 && decimals.some((digits) => digits?.endsWith("0"));
}

/** As Dutch banks write them between commas. One alone may be a pair, such as of two seats. */
export function areQuotedAmounts(texts: string[]): boolean {
  const figures = texts.filter(hasDigit);
  return figures.length > 1 && figures.every((text) => /^[-+]?\d+,\d\d$/.test(text));
}

/**
 * As web shops write them, also between semicolons. No chapter has as many digits as 63500.5. Article numbers
 * and months have, but all the same number of them.
 */
function areAmountsWithPoint(texts: string[]): boolean {
  const figures = texts.filter(hasDigit);
  return (
    figures.some((text) => /^[-+]?[1-9]\d{3,}\.\d/.test(text)) &&
    figures.every((text) => /^[-+]?\d+(?:\.\d+)?$/.test(text)) &&
    new Set(figures.map((text) => text.split(".")[0]?.length)).size > 1
  );
}

const areAmountsWithComma = (texts: string[]) =>
  texts.some((text) => /\d,\d\d?(?!\d)/.test(text)) &&
  readWhole(new Set(texts), formsWith(",")) !== undefined;

/** The user's, unless his decimal sign is another one. */
const formsWith = (decimalSign: string): CountryForms =>
  decimalSign === userForms.decimalSign
    ? userForms
    : formsOfLocale(decimalSign === "," ? "de-DE" : "en-GB");

/** A comma is no decimal sign where it stands between the fields, and else mostly is one. */
export function formsOfCsv(delimiter: string | undefined): CountryForms {
  if (delimiter === ",") return formsWith(".");
  return delimiter === ";" && userForms.fieldSign === "," ? formsWith(",") : userForms;
}

const withPoint = /^[-+]?\d+\.\d+$/;
/** As in 34,90, and where people write so, 31.12.2026 and 1.250.000. Not 1,250, and no IP address. */
const withComma = /^[-+]?(?![1-9]\d{0,2},\d{3}$)\d[\d.]*,\d+$|^\d+\.\d+\.\d\d+(?![\d.])/;

function hasMoreCommas(texts: string[]): boolean {
  const count = (form: RegExp) => texts.filter((text) => form.test(text)).length;
  return count(withComma) > count(withPoint);
}

/**
 * With a point before decimals where a column tells so, and none has a comma there. Those who write points themselves
 * mean one by 34.902, also between semicolons, unless a column has more commas.
 */
export function formsOfTable(columns: string[][], expected: CountryForms): CountryForms {
  const hasPoints =
    userForms.decimalSign === "."
      ? !columns.some(hasMoreCommas)
      : columns.some(areAmountsWithPoint) && !columns.some(areAmountsWithComma);
  return hasPoints ? formsWith(".") : expected;
}

/** Those of a text that can only be a number, such as 12.5 and 12,5%. */
export const formsOfNumber = (text: string): CountryForms =>
  typeof readTypedText(text).value === "number"
    ? userForms
    : formsWith(/^[-+]?\d+([.,])\d+(?:\s?%)?$/.exec(text)?.[1] ?? userForms.decimalSign);

/**
 * These tell of no country. 12.875 is less than 13 to some, and thousands to others, and 1.12.10 a version as well
 * as a day. 612 345 678 is a phone number in Spain. An American means no number by 12.345.678.
 */
const isUnclear = (text: string) =>
  /^[-+]?[1-9]\d{0,2}[.,]\d{3}$|^[1-9]?\d\.[1-9]\d?\.[1-9]\d$|^\d{3} \d{3} (?!000)\d{3}$/.test(
    text,
  ) ||
  (userForms.decimalSign === "." && /^\d{1,3}(?:\.\d{3}){2,}$/.test(text));

/**
 * How the texts write numbers and dates: as most of them allow, and in doubt in the usual way. 12.5 alone
 * does not tell of another country: it may be a chapter.
 */
export function findForms(texts: Iterable<string>, usual = userForms): CountryForms {
  const clear = [...new Set(texts)].filter(
    (text) => hasDigit(text) && !/^\d+$/.test(text) && !isUnclear(text),
  );
  // Also the Swiss, who part lists by semicolons, get many files with a comma before the decimals.
  const usualSigns = new Set([usual.decimalSign, userForms.listSign === ";" ? "," : "."]);
  const isValue = (text: string, forms: CountryForms) => {
    // Who writes 1 250,50 can read 1.250,50, but the other figures of that table have such points as well.
    const [, thousands = ""] = /\d([.,'])\d{3}(?!\d)/.exec(text) ?? [];
    if (!(forms.groupSigns + forms.decimalSign).includes(thousands)) return false;
    const { value, format } = readTypedText(text, forms);
    return typeof value === "number" && (format !== undefined || usualSigns.has(forms.decimalSign));
  };
  // 2024.1.1 may be a version.
  const hasYearFirst = clear.some((text) => /^\d{4}(?:[/年년]|\. |\.\d\d\.\d\d)/.test(text));
  // Dates alone say nothing of the decimals.
  const hasOtherSign = ({ decimalSign }: CountryForms) => decimalSign !== usual.decimalSign;
  const others = otherForms.toSorted((a, b) => Number(hasOtherSign(a)) - Number(hasOtherSign(b)));
  const candidates = [usual, userForms, ...others, ...(hasYearFirst ? yearFirstForms : [])];
  const votes = candidates.map((forms) => clear.filter((text) => isValue(text, forms)).length);
  return candidates[votes.indexOf(Math.max(...votes))] ?? usual;
}

/**
 * Accountants in Japan write ▲ or △ for a minus. Where both stand among the texts, or ▼, they may tell whether a price
 * has risen. Returns what puts the usual sign in their place.
 */
export function minusReader(texts: string[]): (text: string) => string {
  const keep = (text: string) => text;
  if (!userForms.locale.startsWith("ja")) return keep;
  const marks = new Set(texts.map((text) => /^[▲△▼▽]/.exec(text)?.[0]).filter(Boolean));
  return marks.size === 1 ? (text) => text.replace(/^[▲△]\s*(?=[\d¥￥\\０-９])/, "-") : keep;
}

/**
 * The values of a table's columns. One stays texts unless it is clearly of one kind, or one of the
 * `figures`, which are known to be numbers.
 */
export function readTypedColumns(
  written: string[][],
  expected = userForms,
  figures: ReadonlySet<number> = new Set(),
): TypedText[][] {
  // What a comma means, each way of reading tells by itself.
  const { decimalSign, groupSign } = expected;
  const columns = written.map((texts) =>
    texts.map(minusReader(texts)).map((text) => withPlainSigns(text, { decimalSign, groupSign })),
  );
  const usual = formsOfTable(columns, expected);
  const table = findForms(columns.flat(), usual);
  return columns.map((texts, column) => {
    const isOther = (text: string) => typeof readTypedText(text, usual).value !== "number";
    let own: CountryForms | undefined;
    const findOwn = () => (own ??= findForms(texts, usual));
    const candidates = [() => table, () => usual, findOwn];
    if (figures.has(column))
      // By 1.450, who writes 1 450 means no 1.45 either.
      candidates.push(
        () => formsOfLocale("de-DE"),
        () => formsOfNumber(texts.find((text) => hasDigit(text) && isOther(text)) ?? ""),
      );
    else if (isNumbering(texts)) candidates.length = 0;
    else if (areQuotedAmounts(texts)) candidates.push(() => formsWith(","));
    const readings = candidates.map(
      (findCandidate) => () => readWhole(new Set(texts), findCandidate()),
    );
    if (candidates.length > 0) readings.push(() => readMost(texts, findOwn()));
    for (const readColumn of readings) {
      const values = readColumn();
      if (values)
        return texts.map((text, row) => {
          const read = values.get(text) ?? { value: null };
          return typeof read.value === "string" ? { value: written[column]?.[row] ?? null } : read;
        });
    }
    return (written[column] ?? []).map((text) => ({ value: text || null }));
  });
}

/**
 * By "€1,200" a model that writes English means 1200, and a German 1.2. Nobody would notice before a total is wrong, so
 * the model has to say it. So it does by "1.215", which it may have read as that. But no decimals that it reads end in a
 * zero: "1.250 €" is 1250, and must not be read as 1.25, as in France. `value` is what the text was read as.
 */
export function refuseUnclearNumber(text: string, value: unknown): void {
  const [, before = "", whole, sign, digits, behind = ""] =
    /^(\D*)([1-9]\d{0,2})([.,])(\d{3})(\D*)$/.exec(text) ?? [];
  const { decimalSign } = userForms;
  if (!whole || !digits || typeof value !== "number" || decimalSign === ".") return;
  if (sign === "." && digits.endsWith("0") && Math.abs(value) >= 1000) return;
  // As all is written around it: "1200.00" would be a text there.
  const [large, small] = [`${whole}${digits},00`, `${whole},${digits}0`].map((number) =>
    JSON.stringify(before + number.replace(",", decimalSign) + behind),
  );
  throw new Error(
    `${JSON.stringify(text)} can be read in two ways. Write ${large} or ${small}. Do so with all others like it.`,
  );
}

/** In a new file, points between thousands are the user's own, and what a comma parts may be an English figure. */
export function refuseEnglishFigure(text: string, { value } = readTypedText(text)): void {
  if (text.includes(",") && Math.abs(Number(value)) < 1000) refuseUnclearNumber(text, value);
}
