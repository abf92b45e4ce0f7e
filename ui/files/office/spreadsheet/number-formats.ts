import { formatForUser } from "#bridge/shared/office/formula/cell-values.ts";
import { formatKind } from "#bridge/shared/office/formula/number-formats.ts";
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

/** With the signs of the cells: browsers write other ones for Austrians. */
export function formatUpToTwoDecimals(number: number): string {
  const rounded = Number(number.toFixed(2));
  return formatForUser(Number.isInteger(rounded) ? "#,##0" : "#,##0.##", rounded);
}

/** What the toolbar calls a format, which may be one of the file's own. */
export function numberFormatOf(code: string | undefined): NumberFormat {
  if (code === numberFormatCodes.integer) return "integer";
  return kinds[formatKind(code)] ?? "general";
}
