import { editTextOf } from "#bridge/shared/office/formula/cell-values.ts";
import { formatWithCode, isDateOrTime } from "#bridge/shared/office/formula/number-formats.ts";
import { type CountryForms, userForms } from "#bridge/shared/office/local-forms.ts";
import { readTypedText } from "#bridge/shared/office/typed-text.ts";

/** A number with the decimal sign of somebody else, and without signs between its thousands. */
export const withSign = (number: string, from: CountryForms, to: CountryForms): string =>
  number
    .replaceAll(/(?<=\d)[\s'’](?=\d{3})/g, "")
    .replaceAll(/[.,]/g, (sign) => (sign === from.decimalSign ? to.decimalSign : ""));

/** The number before a unit, as in "1,200 kg"; any other text as it is. */
export const figureOf = (text: string): string =>
  /^[-+]?\d(?:[\d.,\s'’]*\d)?(?=\s?\p{L}+\.?$)/u.exec(text)?.[0] ?? text;

/** A number or date from a file or another program, in the way of the user, also with a unit as in "1,200 kg". */
export function asUserWrites(text: string, forms: CountryForms): string {
  if (forms === userForms) return text;
  const { value, format } = readTypedText(text, forms);
  if (typeof value !== "number") {
    const figure = figureOf(text);
    return figure === text ? text : asUserWrites(figure, forms) + text.slice(figure.length);
  }
  if (!isDateOrTime(format)) return withSign(text, forms, userForms);
  if (!format?.includes("y") || !text.includes(":")) return editTextOf(value, format);
  // Also midnight: whoever reads the file next expects a time in each row.
  const clock = /:\d\d:/.test(text) ? "hh:mm:ss" : "hh:mm";
  const day = editTextOf(Math.floor(value), format.replace(/ h:mm$/, ""));
  return `${day} ${formatWithCode(clock, value)}`;
}
