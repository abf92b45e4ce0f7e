import { areOthers, currenciesOf } from "../currency-names.ts";
import { userForms } from "../local-forms.ts";
import { readTypedText } from "../typed-text.ts";

/** Ends the evaluation of a formula, and is then the value of its cell. There is one of each kind. */
export class FormulaError extends Error {}

/** Null is an empty cell. Dates are numbers: the days since the end of 1899. */
export type FormulaValue = number | string | boolean | null | FormulaError;

export const formulaErrors = {
  null: new FormulaError("#NULL!"),
  divisionByZero: new FormulaError("#DIV/0!"),
  value: new FormulaError("#VALUE!"),
  reference: new FormulaError("#REF!"),
  name: new FormulaError("#NAME?"),
  number: new FormulaError("#NUM!"),
  notAvailable: new FormulaError("#N/A"),
};

/**
 * The value of a formula that another program has to calculate. No function catches it, so all that
 * depends on it is uncalculated too.
 */
export const uncalculated = new FormulaError("Not calculated");
/** The value of each formula in a loop. */
export const circular = new FormulaError("#CIRCULAR!");

export const isCalculated = (value: FormulaValue): boolean =>
  value !== uncalculated && value !== circular;

/** The error with this text, such as "#N/A". */
export const errorNamed = (text: string): FormulaError | undefined =>
  Object.values(formulaErrors).find(({ message }) => message === text);

export function raise(error: FormulaError): never {
  throw error;
}

/** Binary fractions carry noise beyond the 15 digits that spreadsheets show and compare. */
export const toFifteenDigits = (number: number): number =>
  Number.isInteger(number) ? number : Number(number.toPrecision(15));

export function valueToText(value: FormulaValue): string {
  if (value === null) return "";
  if (typeof value === "string") return value;
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  return typeof value === "number" ? numberToText(value) : value.message;
}

/** As the user writes it: so a formula puts a number into a text, and reads it there again. */
export const valueToLocalText = (value: FormulaValue): string =>
  typeof value === "number"
    ? numberToText(value).replace(".", userForms.decimalSign)
    : valueToText(value);

function numberToText(number: number): string {
  const text = String(toFifteenDigits(number) + 0);
  if (!text.includes("e")) return text;
  const [, digits = "", exponent = ""] = /^(.+)e([+-]\d+)$/.exec(text) ?? [];
  // Up to 20 decimals are written out.
  if (Number(exponent) < 0 && digits.replace(/\D/g, "").length - Number(exponent) <= 20)
    return number.toFixed(20).replace(/0+$/, "");
  return `${digits}E${exponent}`;
}

export function power(base: number, exponent: number): number {
  if (base === 0 && exponent < 0) raise(formulaErrors.divisionByZero);
  return base === 0 && exponent === 0 ? raise(formulaErrors.number) : base ** exponent;
}

/**
 * Texts count as what they would be in a cell: "7%" is 0.07, "2026-03-01" a date; and "0041" is 41. With money of
 * another country, no program calculates.
 */
export function readOperand(text: string) {
  const { value, format } = readTypedText(text.replace(/^0+(?=[1-9]\d*$|0$)/, ""));
  return areOthers(currenciesOf(format), [userForms.currencyCode]) ? text : value;
}

export function valueToNumber(value: FormulaValue): number {
  if (typeof value === "number") return value;
  if (value === null || typeof value === "boolean") return Number(value);
  if (typeof value !== "string") return raise(value);
  const read = readOperand(value);
  return typeof read === "number" ? read : raise(formulaErrors.value);
}

export function valueToBoolean(value: FormulaValue): boolean {
  if (typeof value === "boolean") return value;
  if (typeof value === "number" || value === null) return Boolean(value);
  if (typeof value !== "string") return raise(value);
  const text = value.toUpperCase();
  return text === "TRUE" || (text === "FALSE" ? false : raise(formulaErrors.value));
}
