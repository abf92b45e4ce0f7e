import { z } from "zod";
import {
  hasWorkbookContent,
  type WorkbookInput,
} from "#host/office/documents/builders/xlsx-input.ts";
import { generateOfficeWorkbook } from "#host/office/documents/codec/index.ts";
import { anyRecord, colorFields, optionalText, recordList } from "./fields.ts";
import { defineCreateTool, defineEditTool, type OfficeFormat } from "./write-tools.ts";

const format: OfficeFormat<WorkbookInput> = {
  kind: "xlsx",
  noun: "spreadsheet",
  hasContent: hasWorkbookContent,
  generate: async (input) => {
    // Brings the calculation of formulas.
    const { buildXlsxFromToolInput } = await import("#host/office/documents/builders/xlsx.ts");
    return generateOfficeWorkbook(buildXlsxFromToolInput(input));
  },
};

const rows = z.array(z.array(z.union([z.string(), z.number(), z.boolean(), z.null()]))).optional();

export const createSpreadsheetTool = defineCreateTool(format, {
  summary: "Create an Excel spreadsheet (.xlsx) from a JSON spec.",
  description:
    'Create an Excel spreadsheet (.xlsx). You can use a template (pass "template" and "values") OR create custom sheets from table data (pass "sheets", "csv", "data", or "records"). Formats numbers, currencies, percentages, dates and totals. A text that begins with "=" becomes a formula. The header is in row 1; under a title in row 3, with a subtitle in row 4.',
  input: z.object({
    filename: z.string().describe("Output filename ending in .xlsx"),
    template: optionalText.describe(
      "Template name (optional). If omitted, generates custom-designed workbook from sheets/csv/data.",
    ),
    values: anyRecord
      .optional()
      .describe("Map of placeholder -> replacement text when using a template."),
    ...colorFields,
    title: optionalText.describe("Workbook / sheet title."),
    csv: optionalText.describe("Raw CSV string data to convert into a formatted spreadsheet."),
    sheets: recordList.describe(
      'Array of sheet objects: [{ name: "Sales", headers: [...], rows: [...], totals: true }].',
    ),
    worksheets: recordList,
    data: rows.describe("2D array of rows/cells (first row as headers)."),
    records: recordList.describe("Array of JSON row objects."),
  }),
});

export const editSpreadsheetTool = defineEditTool(format, {
  summary: "Edit an existing Excel spreadsheet (.xlsx).",
  description:
    "Edit an existing Excel spreadsheet (.xlsx): regenerate it from a template with corrected values/colors, or overwrite with custom sheets/csv/data.",
  input: z.object({
    filename: z.string().describe("Existing .xlsx file to edit"),
    template: optionalText.describe("Base template name (optional)."),
    values: anyRecord.optional(),
    ...colorFields,
    title: optionalText,
    csv: optionalText,
    sheets: recordList,
    worksheets: recordList,
    data: rows,
    records: recordList,
  }),
});
