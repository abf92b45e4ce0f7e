export type FormulaValue = number | string | boolean;

export type FormulaErrorValue =
  | "#ERROR!"
  | "#NAME?"
  | "#DIV/0!"
  | "#VALUE!"
  | "#N/A"
  | "#REF!"
  | "#NUM!"
  | "#CIRCULAR!";

/** Ends the evaluation of one cell. From that cell on, the error travels as a text. */
export class FormulaError extends Error {}

export function raise(value: FormulaErrorValue): never {
  throw new FormulaError(value);
}

export const isErrorText = (value: FormulaValue): value is `#${string}` =>
  typeof value === "string" && /^#[A-Z\d/!?]+$/.test(value);

/** Ignores ",", "$", "%" and blanks: "50%" is 50. */
export function parseLooseNumber(text: string): number | undefined {
  const direct = Number(text);
  // Most texts need no cleaning. `Number` reads a blank text as 0, so 0 takes the long way.
  if (direct) return direct;
  const cleaned = text.replace(/[,$%\s]/g, "");
  const number = cleaned === "" ? Number.NaN : Number(cleaned);
  return Number.isNaN(number) ? undefined : number;
}

/** The number of a numeric value. Booleans and blank texts are not numeric. */
export function numericValue(value: FormulaValue): number | undefined {
  if (typeof value === "string") return parseLooseNumber(value);
  return typeof value === "number" ? value : undefined;
}

export function valueToText(value: FormulaValue): string {
  if (typeof value === "string") return value;
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  return Number.isFinite(value) ? String(value) : "#NUM!";
}

export const valueToLowerText = (value: FormulaValue): string => valueToText(value).toLowerCase();

export function valueToNumber(value: FormulaValue): number {
  if (typeof value !== "string") return Number(value);
  return parseLooseNumber(value) ?? (value.trim() === "" ? 0 : raise("#VALUE!"));
}

export function valueToBoolean(value: FormulaValue): boolean {
  if (typeof value === "string") return value.trim().toUpperCase() === "TRUE";
  return typeof value === "number" ? value !== 0 : value;
}
