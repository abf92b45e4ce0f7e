import { formatForUser } from "#bridge/shared/office/formula/cell-values.ts";
import { decimalsOf, formatKind } from "#bridge/shared/office/formula/number-formats.ts";
import { localDateFormat, userForms } from "#bridge/shared/office/local-forms.ts";

export type NumberFormat = "general" | "number" | "integer" | "currency" | "percent" | "date";

export const numberFormatCodes: Record<NumberFormat, string | undefined> = {
  general: undefined,
  number: "#,##0.00",
  integer: "#,##0",
  currency: userForms.currencyFormat,
  percent: "0.00%",
  date: localDateFormat,
};

const kinds: Partial<Record<string, NumberFormat>> = {
  currency: "currency",
  percent: "percent",
  date: "date",
  datetime: "date",
  time: "date",
  number: "number",
  grouped: "number",
};

/** Dinars have three. */
const mostDecimals = Math.max(2, decimalsOf(userForms.currencyFormat));

/** With the signs of the cells: browsers write other ones for Austrians. */
export function formatFigure(number: number): string {
  const rounded = Number(number.toFixed(mostDecimals));
  const decimals = Number.isInteger(rounded) ? "" : `.${"#".repeat(mostDecimals)}`;
  return formatForUser(`#,##0${decimals}`, rounded);
}

/** What the toolbar calls a format, which may be one of the file's own. */
export function numberFormatOf(code: string | undefined): NumberFormat {
  if (code === numberFormatCodes.integer) return "integer";
  return kinds[formatKind(code)] ?? "general";
}
