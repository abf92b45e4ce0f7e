/*
 * Turns table specs into .xlsx files, adds sheets to existing ones and applies single changes to
 * cells, rows and columns. All new sheets go through build, which loads CSV files, brings letters
 * into one form, builds the tree, fills in values and collects remarks for the model. Created
 * files use the plain format; edits use a variant that first compares the sheets before and after,
 * so that a rewrite can't silently drop one. Added sheets are put into the file before the other
 * changes are made.
 */
import { z } from "zod";
import { isRecord } from "#bridge/shared/json.ts";
import { inFormOf, lettersWithForms, withCommas } from "#bridge/shared/letter-forms.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import { valueRecord } from "#bridge/shared/office/formula/tree-results.ts";
import type { WorkbookTree, Worksheet } from "#bridge/shared/office/workbook-tree.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import {
  hasWorkbookContent,
  sheetSpecs,
  type WorkbookInput,
} from "#host/office/documents/builders/xlsx-input.ts";
import { generateOfficeWorkbook } from "#host/office/documents/codec/index.ts";
import type { WorkbookChange } from "#host/office/documents/edits/workbook.ts";
import { parseOfficeFile } from "#host/office/documents/parsing/parse-office-file.ts";
import { fillContent } from "#host/office/documents/templates/placeholders.ts";
import { ToolFailure } from "../../tool-set/tool.ts";
import { anyRecord, colorFields, optionalText, recordList } from "./fields.ts";
import { nameOfEdited, readOldFile, readTableText } from "./office-files.ts";
import {
  defineCreateTool,
  defineEditTool,
  type OfficeFormat,
  type WithValues,
} from "./write-tools.ts";

type Input = WorkbookInput & WithValues;

const format: OfficeFormat<Input, WorkbookChange> = {
  kind: "xlsx",
  noun: "spreadsheet",
  hasContent: hasWorkbookContent,
  // Sheets with formulas are parsed back from the finished bytes, so that describeNewSheets sees
  // them as a reader of the file would. Without any formula, that second pass is spared.
  generate: async (input, folder) => {
    const { tree, remark } = await build(input, folder);
    const bytes = await generateOfficeWorkbook(tree);
    const hasFormula = tree.worksheets.some(({ rows }) =>
      rows.some(({ cells }) => cells.some(({ formula }) => formula)),
    );
    if (!hasFormula) return { bytes, remark };
    const { describeNewSheets } = await import("#host/office/documents/edits/workbook.ts");
    const names = tree.worksheets.map(({ name }) => name);
    const uncounted = describeNewSheets(await parseOfficeFile("xlsx", bytes), names);
    return { bytes, remark: [remark, ...uncounted].filter(Boolean).join("\n") };
  },
  change: async (bytes, given, isSealed, folder) => {
    const { changeWorkbook, describeNewSheets } =
      await import("#host/office/documents/edits/workbook.ts");
    // Splits the changes in two. Of { "new_sheet": {...} } and { "cell": "C4", "value": 1500 },
    // the first lands in sheets and the second in changes below; an entry without new_sheet adds
    // nothing here.
    const sheets = given.flatMap(({ new_sheet: sheet }) => sheet ?? []);
    const added =
      sheets.length > 0 ? await addSheets(bytes, sheets, folder) : { bytes, remark: "", names: [] };
    // Parsed from the bytes that already hold the new sheets, so the other changes meet a workbook
    // in which these exist.
    const file = await parseOfficeFile("xlsx", added.bytes);
    const changes = given.filter(({ new_sheet: sheet }) => !sheet);
    // With nothing but new sheets, there is no change to apply: no old content was replaced, and
    // no row has moved.
    const { tree, replaced, movesPlaces } =
      sheets.length > 0 && changes.length === 0
        ? { tree: file, replaced: [], movesPlaces: false }
        : changeWorkbook(file, changes, added.names);
    // Remarks on new sheets stand before the replaced content, because the shared code shows only
    // the first 20 entries. The sheets are described from the final tree, after all changes.
    return {
      bytes: await generateOfficeWorkbook({ ...tree, isSealed }),
      replaced: [added.remark, ...describeNewSheets(tree, added.names), ...replaced].filter(
        Boolean,
      ),
      movesPlaces,
    };
  },
  // Every change counts as using a place, so after an edit the model is held to know the text, or
  // nothing new if rows have moved, but never just the change.
  usesPlace: () => true,
};

/**
 * Appends the described sheets to the file and returns new bytes, the remark of the build, and the
 * names of the new sheets.
 */
async function addSheets(bytes: Uint8Array, sheets: unknown[], folder: string) {
  const file = await parseOfficeFile("xlsx", bytes);
  // The file goes along, so that the new texts take the letter forms it already uses.
  const { tree, remark } = await build({ sheets }, folder, file);
  // Names are compared without regard to case, as Excel does: a new "sales" is refused beside an
  // old "Sales". The message shows the spelling in the file.
  const taken = file.worksheets.find(({ name }) => hasSheet(tree, name));
  if (taken) throw new Error(`There already is a sheet ${JSON.stringify(taken.name)}.`);
  // Old sheets keep their order and stay untouched; only the new ones go through withDates. There,
  // a cell needs both a number and a style object, since a date is a number that only its format
  // marks as one.
  const worksheets = [...file.worksheets, ...tree.worksheets.map(withDates)];
  const names = tree.worksheets.map(({ name }) => name);
  return { bytes: await generateOfficeWorkbook({ ...file, worksheets }), remark, names };
}

/** A workbook that was begun on an old Mac counts days from 1904, which its codec does for dates. */
const withDates = (sheet: Worksheet): Worksheet => ({
  ...sheet,
  rows: sheet.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) =>
      typeof cell.value === "number" && typeof cell.style === "object"
        ? { ...cell, ...valueRecord(cell.value, cell.style.numFmt ?? undefined) }
        : cell,
    ),
  })),
});

const hasSheet = ({ worksheets }: WorkbookTree, name: string) =>
  worksheets.some((sheet) => sheet.name.toLowerCase() === name.toLowerCase());

/** A model that wants to add a sheet may pass only that one, and all others would be gone. */
const editFormat: OfficeFormat<Input & { filename: string }, WorkbookChange> = {
  ...format,
  // Comes into play when an edit passes new content; single changes and templates take other
  // paths. The new file exists only in memory here, so throwing leaves the old one as it was.
  generate: async (input, folder) => {
    const made = await format.generate(input, folder);
    const path = nameOfEdited(input.filename, "xlsx");
    // The comparison is made only if sheets or worksheets were passed. A missing or empty old file
    // has nothing to lose.
    const old = (input.sheets ?? input.worksheets) && (await readOldFile(folder, path));
    if (!old?.length) return made;
    const [before, after] = await Promise.all(
      [old, made.bytes].map((bytes) => parseOfficeFile("xlsx", bytes)),
    );
    // If the file has "Sales" and "Costs" and the new content only "sales", then lost is
    // ["Costs"]. A renamed sheet counts as lost too, since only names are compared.
    const lost = before!.worksheets
      .map(({ name }) => name)
      .filter((name) => !hasSheet(after!, name));
    if (lost.length === 0) return made;
    throw new ToolFailure(
      `Nothing was written: "sheets" replaces all, and ${lost.map((name) => JSON.stringify(name)).join(", ")} would be gone. Add a sheet with "new_sheet" in "changes". To write the file anew without these, take create_spreadsheet.`,
    );
  },
};

/** The sheets that a model describes, for a new workbook or to be added to a file. */
async function build(given: Input, folder: string, file?: WorkbookTree) {
  // CSV files are loaded first, so that their texts count when the letter forms are chosen.
  const input = inOneForm(await withCsvFiles(given, folder), file);
  // Brings the calculation of formulas.
  const { buildXlsxFromToolInput, describeUnshownCells } =
    await import("#host/office/documents/builders/xlsx.ts");
  const { describeFormulaTexts, describeOpenFormulas, describeTextAmounts, describeUnclearDates } =
    await import("#host/office/documents/builders/xlsx-table.ts");
  const built = buildXlsxFromToolInput(input, file);
  const tree = fillContent(built, input.values);
  // The first remark compares the input with the tree before filling, as both still hold the
  // placeholders. The next three look at the filled tree, where a value may have brought in an
  // amount or a formula.
  const remarks = [
    describeUnshownCells(input, built),
    describeTextAmounts(tree.worksheets),
    describeOpenFormulas(tree.worksheets),
    describeFormulaTexts(tree.worksheets),
    describeUnclearDates(sheetSpecs(input) ?? []),
  ];
  return { tree, remark: remarks.filter(Boolean).join("\n") };
}

/** Thousands of rows need not pass through the model: it names their file in place of the text. */
async function withCsvFiles(input: WorkbookInput & WithValues, folder: string) {
  // Replaces a path in csv by the text of that file, in a copy of the spec. Only a single line
  // with a matching ending counts as a path: "attachments:bank.csv" is read, while "a,b\n1,2" is
  // data and stays. isCsvFile tells the builder that the lines come from a file.
  async function readCsv<Spec>(spec: Spec): Promise<Spec> {
    const csv = isRecord(spec) && typeof spec.csv === "string" ? spec.csv.trim() : "";
    if (!/^[^\n]+\.(?:csv|tsv|txt)$/i.test(csv)) return spec;
    const text = await readTableText(folder, csv);
    if (text === null) throw new ToolFailure(`${csv} is no text file.`);
    return { ...spec, csv: text, isCsvFile: true };
  }
  // A spec may stand at the top or in either list, so all three are looked through. A list that
  // was not passed stays undefined, which later checks for content depend on.
  return {
    ...(await readCsv(input)),
    sheets: input.sheets && (await Promise.all(input.sheets.map(readCsv))),
    worksheets: input.worksheets && (await Promise.all(input.worksheets.map(readCsv))),
  };
}

/**
 * Else a formula of the model that names "Brașov" would not count the "Braşov" of a bank's CSV, or of the file.
 * Turkish names among them are right with a cedilla.
 */
function inOneForm(given: Input, file: WorkbookTree | undefined): Input {
  // Written as one string, so that a single test covers all texts, those from CSV files included.
  const all = JSON.stringify(given);
  // One ţ or ă marks the whole input as Romanian, unless a Turkish letter is found. "Braşov" alone
  // decides nothing, but beside "Galaţi" it is converted too. The Turkish test lists both cases
  // itself, as it has no i flag.
  const isRomanian = /[ţă]/i.test(all) && !/[ıİğĞ]/.test(all);
  const input = isRomanian ? mapTexts(given, withCommas) : given;
  if (!file) return input;
  // Comes after the Romanian step, so the forms in the file have the last word. Sheet names are
  // collected too, because formulas can refer to them.
  const texts = file.worksheets.flatMap(({ name, rows }) => [name, ...collectOfficeText(rows)]);
  const letters = lettersWithForms(texts.join(""));
  return mapTexts(input, (text) => inFormOf(letters, text));
}

/**
 * What a cell may hold in JSON. Dates and rates come as strings, and null stands for a cell
 * without a value of its own.
 */
const value = z.union([z.string(), z.number(), z.boolean(), z.null()]);
const rows = z.array(z.array(value)).optional();

/**
 * Uses the plain format, so there is no comparison with an older file of that name. When a
 * template is filled, the shared code also passes each string in values to refuseEnglishFigure
 * before generating.
 */
export const createSpreadsheetTool = defineCreateTool(format, {
  summary: "Create an Excel spreadsheet (.xlsx) from a JSON spec.",
  description:
    'Create an Excel spreadsheet (.xlsx). You can use a template (pass "template" and "values") OR create custom sheets from table data (pass "sheets", "csv", "data", or "records"). Pass amounts and years as numbers, rates as "20%", dates as "2026-03-31", and codes, such as postcodes and customer numbers, as texts; formats follow. A text that begins with "=" becomes a formula; there, write conditions as ">"&20.5 and find months by YEAR and MONTH, since ">20.5" and TEXT(A2,"yyyy-mm") mean something else in some countries. The header is in row 1; under a title in row 3, with a subtitle in row 4.',
  input: z.object({
    filename: z.string().describe("Output filename ending in .xlsx"),
    template: optionalText.describe(
      "Template name (optional), or the path of the user's own file to fill. If omitted, generates custom-designed workbook from sheets/csv/data.",
    ),
    values: anyRecord
      .optional()
      .describe("Map of placeholder -> replacement text when using a template."),
    ...colorFields,
    title: optionalText.describe(
      'Title above a single sheet. Each of several takes its own "title", in "sheets".',
    ),
    csv: optionalText.describe(
      'CSV data, or the path of a CSV file, also "attachments:<name>": take that for a long table. The lines of a file keep their numbers, also blank ones.',
    ),
    sheets: recordList.describe(
      'Array of sheet objects: [{ name: "Sales", headers: [...], rows: [...], totals: ["Amount"] }], or with "csv" in place of headers and rows. "totals" names the columns to add up.',
    ),
    worksheets: recordList,
    data: rows.describe("2D array of rows/cells (first row as headers)."),
    records: recordList.describe("Array of JSON row objects."),
  }),
});

/**
 * Takes editFormat, whose generate guards against lost sheets; its change is that of the plain
 * format. new_sheet may stand among other changes in one call.
 */
export const editSpreadsheetTool = defineEditTool(editFormat, {
  summary: "Edit an existing Excel spreadsheet (.xlsx).",
  description:
    'Edit an existing Excel spreadsheet (.xlsx). "changes" changes single cells, rows and columns and leaves everything else as it is: take it for whatever the user has not asked to write anew. A file that a tool has written can also be regenerated from a template with corrected values/colors, or overwritten with custom sheets/csv/data.',
  input: z.object({
    filename: z.string().describe("Existing .xlsx file to edit"),
    changes: z
      .array(
        z.object({
          new_sheet: anyRecord.optional(),
          sheet: optionalText,
          cell: optionalText,
          value: value.optional(),
          after_row: z.number().optional(),
          cells: z.array(value).optional(),
          delete_row: z.number().optional(),
          new_column: optionalText,
          delete_column: optionalText,
        }),
      )
      .optional()
      .describe(
        'On the first sheet unless "sheet" names another. Rows count as in the file that you have read, also in formulas, whatever else changes; only a new row has the number after the one above it. { "cell": "C4", "value": 1500 } takes numbers as numbers, dates as "2026-03-31", amounts in another currency than before as "9.50 €", and formulas as "=B4*2"; the cell else keeps its format, and "" empties it. { "after_row": 7, "cells": ["Rent", 12, 1450.5] } adds a row below row 7, where null goes on with the formula above. { "delete_row": 9 }. { "new_column": "F" } puts an empty column before F, such as a month before the total, and { "delete_column": "F" } takes one away: pass all of these without other changes, read the file again, and fill them. Formulas, charts and totals follow. { "new_sheet": {...} } adds a sheet, as create_spreadsheet takes one.',
      ),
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
