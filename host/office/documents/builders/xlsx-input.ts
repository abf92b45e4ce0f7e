// What the agent's spreadsheet tools take, apart from the builder, which brings the calculation.
import type { ColorChoice } from "../model/color-schemes.ts";
import { isFilledList, isFilledText } from "./loose-input.ts";

export interface WorkbookInput extends ColorChoice {
  title?: string;
  sheets?: unknown[];
  worksheets?: unknown[];
  csv?: string;
  records?: unknown[];
  /** Rows, the first being the header. */
  data?: unknown[];
}

export const hasWorkbookContent = (input: WorkbookInput): boolean =>
  sheetSpecs(input) !== undefined;

export function sheetSpecs({ title, sheets, worksheets, csv, records, data }: WorkbookInput) {
  const given = [sheets, worksheets].find(isFilledList);
  if (given) return given;
  if (isFilledText(csv)) return [{ name: title || "Data", title, csv }];
  return [records, data].some(isFilledList)
    ? [{ name: title || "Sheet1", title, records, data }]
    : undefined;
}
