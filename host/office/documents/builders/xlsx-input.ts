// What the agent's spreadsheet tools take, apart from the builder, which brings the calculation.
import { isRecord } from "#bridge/shared/json.ts";
import type { ColorChoice } from "../model/color-schemes.ts";
import { isFilledList, isFilledText } from "./loose-input.ts";

export interface WorkbookInput extends ColorChoice {
  title?: string;
  sheets?: unknown[];
  worksheets?: unknown[];
  csv?: string;
  /** The model has seen the file, and its formulas name rows by the lines there. */
  isCsvFile?: boolean;
  records?: unknown[];
  /** Rows, the first being the header. */
  data?: unknown[];
}

export const hasWorkbookContent = (input: WorkbookInput): boolean =>
  sheetSpecs(input) !== undefined;

export function sheetSpecs(input: WorkbookInput) {
  const { title, sheets, worksheets, csv, isCsvFile, records, data } = input;
  const given = [sheets, worksheets].find(isFilledList);
  // A title above several sheets belongs to none of them.
  if (title && given?.length === 1 && isRecord(given[0]) && !given[0].title)
    return [{ ...given[0], title }];
  if (given) return given;
  if (isFilledText(csv)) return [{ name: title || "Data", title, csv, isCsvFile }];
  return [records, data].some(isFilledList)
    ? [{ name: title || "Sheet1", title, records, data }]
    : undefined;
}
