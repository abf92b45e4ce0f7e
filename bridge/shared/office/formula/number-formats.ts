import { format, getFormatInfo, isValidFormat } from "numfmt";
import { formulaErrors, raise } from "./values.ts";

/** Formats as the function TEXT does, with a code such as "#,##0.00". */
export const formatWithCode = (code: string, value: number | string): string =>
  isValidFormat(code) ? format(code, value) : raise(formulaErrors.value);

type FormatKind = ReturnType<typeof getFormatInfo>["type"];
const kinds = new Map<string, FormatKind>();

/** The library takes only dollars for a currency. */
function readKind(code: string): FormatKind {
  if (!isValidFormat(code)) return "general";
  const { type } = getFormatInfo(code);
  const isAmount = (type === "grouped" || type === "number") && /[€£¥]|\[\$[^\]-]/.test(code);
  return isAmount ? "currency" : type;
}

/** Such as "currency" or "date". */
export function formatKind(code = ""): FormatKind {
  let kind = kinds.get(code);
  if (!kind) kinds.set(code, (kind = readKind(code)));
  return kind;
}
