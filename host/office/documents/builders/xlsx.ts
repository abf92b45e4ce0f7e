import { clamp } from "#bridge/shared/clamp.ts";
import { isRecord } from "#bridge/shared/json.ts";
import {
  decimalsOf,
  formatKind,
  general,
  widestFormat,
  withDecimals,
} from "#bridge/shared/office/formula/number-formats.ts";
import type { CellPosition } from "#bridge/shared/office/formula/addresses.ts";
import { moveFormula } from "#bridge/shared/office/formula/moves.ts";
import { findInputs } from "#bridge/shared/office/formula/references.ts";
import { formatOfSum, resultFormat } from "#bridge/shared/office/formula/result-format.ts";
import { isFormulaText, type Workbook } from "#bridge/shared/office/formula/sheet.ts";
import { withFormulaResults } from "#bridge/shared/office/formula/tree-results.ts";
import { formatInSheet } from "#bridge/shared/office/sheets/typed-cell.ts";
import { readSheets } from "#bridge/shared/office/sheets/workbook.ts";
import { collectOfficeText } from "#bridge/shared/office/text.ts";
import type {
  CellStyle,
  SheetCell,
  SheetRow,
  WorkbookTree,
  Worksheet,
} from "#bridge/shared/office/workbook-tree.ts";
import {
  bodyTextColor,
  type OfficeColorScheme,
  resolveColorScheme,
} from "../model/color-schemes.ts";
import {
  alignWithNumbers,
  emptyRow,
  percentFormat,
  spreadsheetCell,
  spreadsheetColumnWidths,
  spreadsheetRow,
  sumFormula,
} from "../model/xlsx-elements.ts";
import { describeMissing } from "./describe-missing.ts";
import {
  isFilledText,
  listOf,
  longestRow,
  type LooseRecord,
  recordOf,
  textOf,
  widthsOf,
} from "./loose-input.ts";
import { sheetSpecs, type WorkbookInput } from "./xlsx-input.ts";
import {
  countListed,
  findCodes,
  isHeadingOfShares,
  isTotalRow,
  readTable,
  type Table,
  typedNumber,
  type TypedValue,
} from "./xlsx-table.ts";
import { findTotals, isOpenFormula } from "./xlsx-totals.ts";

const decimalFormat = "#,##0.00";

/** A rate of 0.045 is not 0.05, and the inverse of an exchange rate not 0.00. Less is the dust of a sum. */
function formatOfResult(value: number): string {
  const zeros = -1 - Math.floor(Math.log10(Math.abs(value)));
  return withDecimals(decimalFormat, zeros > 0 && zeros < 5 ? zeros + 3 : 2);
}

const wholeFunctions = /^(?:ROUND|ROUNDUP|ROUNDDOWN|INT|TRUNC|CEILING|FLOOR|QUOTIENT)\b/i;

const middle = { vertical: "center" };
const middleRight = { ...middle, horizontal: "right" };

/** The sheets of the input. Their formulas may also read those of a `file` that they are added to. */
export function buildXlsxFromToolInput(
  input: WorkbookInput,
  file: WorkbookTree = { worksheets: [] },
): WorkbookTree {
  const scheme = resolveColorScheme(input);
  const specs = sheetSpecs(input) ?? [{ name: input.title, title: input.title }];
  const given = specs.map(recordOf);
  const fromCsv = given.filter(({ csv }) => isFilledText(csv));
  const csvTables = new Map(fromCsv.map((spec) => [spec, readTable(spec)]));
  const passed = given.filter((spec) => !csvTables.has(spec));
  const codes = findCodes(passed, [...csvTables.values()]);
  const sheets = given.map((spec, index): ReadSheet | Worksheet =>
    isWorksheetTree(spec)
      ? spec
      : readSheet(spec, csvTables.get(spec) ?? readTable(spec, codes), index, scheme),
  );
  // Formulas may read other sheets, so all results come before the formats, and these before the styles.
  const plain = sheets.map((sheet) => ("top" in sheet ? plainSheet(sheet) : sheet));
  const { worksheets } = withFormulaResults({
    names: file.names,
    worksheets: [...file.worksheets, ...plain],
  });
  const calculated = worksheets.slice(file.worksheets.length);
  const filled = sheets.map((sheet, index) =>
    "top" in sheet ? withResults(sheet, calculated[index]) : sheet,
  );
  addFormats(
    filled.filter((sheet) => "top" in sheet),
    file,
  );
  return {
    worksheets: filled.map((sheet, index) =>
      "top" in sheet ? buildStyledSheet(sheet, scheme) : (calculated[index] ?? sheet),
    ),
  };
}

/** For the model: which of its texts the workbook has no place for. Empty when it shows all. */
export function describeUnshownCells(
  { title, sheets, worksheets, records, data }: WorkbookInput,
  tree: WorkbookTree,
): string {
  const shown = tree.worksheets
    .flatMap(({ name, rows }) => [name, ...collectOfficeText(rows)])
    .join("");
  const missing = describeMissing([sheets, worksheets, records, data], shown, {
    name: "It",
    isOther: (key, value) => key === "csv" || isWorksheetTree(value),
    // Formulas, amounts and dates are stored in another way.
    linesOf: (text) => (/^=|\p{Nd}/u.test(text) ? [] : [text]),
  });
  if (!title || shown.includes(title)) return missing;
  // Formulas that count the rows of a title would read two rows too far down.
  const note = `No sheet shows the title ${JSON.stringify(title)}: each of several takes its own. Without one, its header is in row 1, and formulas have to count from there.`;
  return [note, missing].filter(Boolean).join("\n");
}

function isWorksheetTree(spec: unknown): spec is Worksheet {
  const { cells } = recordOf(listOf(recordOf(spec).rows)[0]);
  return Array.isArray(cells) && cells.every(isRecord);
}

interface ReadSheet extends Omit<Table, "above"> {
  spec: LooseRecord;
  name: string;
  /** The title and what follows it, above the header. */
  top: SheetRow[];
  /** How many of the rows add up. */
  listed: number;
}

function readSheet(
  spec: LooseRecord,
  { above, ...table }: Table,
  position: number,
  scheme: OfficeColorScheme,
): ReadSheet {
  const name = textOf(spec.name) || `Sheet${position + 1}`;
  const title = titleRows(spec, scheme);
  const top = [...title, ...above.map(plainRow)];
  const listed = spec.isCsvFile ? countListed(table.values) : table.values.length;
  const sheet = { ...table, spec, name, top, listed };
  return { ...sheet, values: withTitleCounted(sheet, title.length) };
}

/**
 * Models forget that their formulas have to count the rows of the title: a total would add up the header, and
 * leave out the last values. Most formulas read their own row, or what ends above it.
 */
function withTitleCounted(sheet: ReadSheet, title: number): TypedValue[][] {
  if (title === 0) return sheet.values;
  const first = firstRowOf(sheet) - 1;
  const ranges = sheet.values.flatMap((cells, index) =>
    cells.flatMap(({ formula = "" }) =>
      findInputs(formula).references.flatMap(({ sheet: other, range }) =>
        other === null ? { ...range, own: first + index } : [],
      ),
    ),
  );
  const fits = (uncounted: number) =>
    ranges.some(({ own, maxRow }) => [0, 1].includes(own - uncounted - maxRow));
  if (fits(0) || !fits(title) || !ranges.some(({ minRow }) => minRow < first)) return sheet.values;
  const moves = [{ axis: "row", at: 0, count: title } as const];
  return sheet.values.map((cells) =>
    cells.map((cell) =>
      cell.formula
        ? { ...cell, formula: moveFormula(cell.formula, moves, (other) => other === null) }
        : cell,
    ),
  );
}

const plainRow = (cells: TypedValue[]) =>
  spreadsheetRow(
    ...cells.map(({ value, numFmt }) => spreadsheetCell(value, numFmt ? { numFmt } : undefined)),
  );

/** None where a table has no header. */
const headerRow = ({ headerValues }: ReadSheet, style?: CellStyle): SheetRow[] =>
  headerValues.length > 0
    ? [{ cells: headerValues.map((value) => spreadsheetCell(value, style)) }]
    : [];

const firstRowOf = ({ top, headers }: ReadSheet) => top.length + (headers.length > 0 ? 2 : 1);
const hasTotals = (sheet: ReadSheet) =>
  Boolean(sheet.spec.totals) &&
  sheet.values.length > 0 &&
  !sheet.values.some((cells, index) => isTotalRow(cells, firstRowOf(sheet) - 1 + index));

/** With the addresses that the formulas expect. A share of the total reads the row of totals. */
function plainSheet(sheet: ReadSheet): Worksheet {
  const { name, top, values } = sheet;
  const rows = values.map((cells) => ({
    cells: cells.map(({ value, formula }) => ({ value, formula })),
  }));
  const sums = (values[0] ?? []).map((_, column) => ({
    formula: column === 0 ? undefined : columnSum(sheet, column),
  }));
  return {
    name,
    rows: [...top, ...headerRow(sheet), ...rows, ...(hasTotals(sheet) ? [{ cells: sums }] : [])],
  };
}

const columnSum = (sheet: ReadSheet, column: number) =>
  sumFormula(column + 1, firstRowOf(sheet), firstRowOf(sheet) + sheet.listed - 1);

function withResults(sheet: ReadSheet, calculated: Worksheet | undefined): ReadSheet {
  const firstRow = firstRowOf(sheet);
  const values = sheet.values.map((cells, row) =>
    cells.map((cell, column) =>
      cell.formula ? { ...calculated?.rows[firstRow - 1 + row]?.cells[column] } : cell,
    ),
  ) as TypedValue[][];
  return { ...sheet, values };
}

/** Chinese, Japanese and Korean letters are twice as wide as the digits by which a column is measured. */
const widthOfText = (text: string) =>
  text.replaceAll(
    /[\u1100-\u115F\u2E80-\uA4CF\uAC00-\uD7A3\uF900-\uFAFF\uFF01-\uFF60\uFFE0-\uFFE6]/g,
    "00",
  ).length;

function buildStyledSheet(sheet: ReadSheet, scheme: OfficeColorScheme): Worksheet {
  const { spec, name, top, headers, rows } = sheet;
  const values = withFormatsOfColumns(withEqualDecimals(sheet.values));
  const fittedWidth = (column: number) => {
    const longest = [headers, ...rows].reduce(
      (most, row) =>
        Math.max(most, isFormulaText(textOf(row[column])) ? 0 : widthOfText(textOf(row[column]))),
      12,
    );
    return clamp(longest + 5, 14, 45);
  };

  const headerStyle: CellStyle = {
    font: { bold: true, color: scheme.primaryText, size: 10.5 },
    fill: { type: "solid", color: scheme.primary },
    alignment: middle,
  };
  const header = headerRow(sheet, headerStyle);
  const dataRows = values.map((row, index) => ({
    cells: row.map((value) => dataCell(value, index % 2 === 1, scheme)),
  }));
  const listed = values.slice(0, sheet.listed);
  const totals = hasTotals(sheet) ? [totalsRow(sheet, listed, scheme)] : [];
  const columns = Array.from({ length: longestRow([headers, ...rows]) }, (_, column) => column);
  return {
    name,
    cols: spreadsheetColumnWidths(
      widthsOf(spec.colWidths, columns.length) ?? columns.map(fittedWidth),
    ),
    rows: [...top, ...alignWithNumbers([...header, ...dataRows, ...totals])],
  };
}

/** How many formulas are followed that each read the next one, as balances do. */
const mostFollowed = 100;

/**
 * A formula gets the format of what it reads, which may be another one's, also further below or in another sheet.
 * A total is like the values above it, with the decimals of each.
 */
function addFormats(sheets: ReadSheet[], file: WorkbookTree): void {
  let fileSheets: Workbook | undefined;
  const seen = new Set<TypedValue>();
  let followed = 0;
  const formatOf = (sheet: ReadSheet, cells: TypedValue[] | undefined, col: number) => {
    if (cells) addFormat(sheet, cells, col);
    return formatIn(cells?.[col]);
  };
  const ofTotals = new Map<string, string | undefined>();
  const formatAt = (sheet: ReadSheet, { row, col }: CellPosition) => {
    const index = row + 1 - firstRowOf(sheet);
    if (index < sheet.values.length) return formatOf(sheet, sheet.values[index], col);
    const key = `${sheet.name} ${col}`;
    if (!ofTotals.has(key)) {
      const formats = sheet.values.flatMap((cells) => formatOf(sheet, cells, col) ?? []);
      ofTotals.set(key, widestFormat(formats));
    }
    return ofTotals.get(key);
  };
  const addFormat = (sheet: ReadSheet, cells: TypedValue[], column: number) => {
    const cell = cells[column];
    if (!cell?.formula || typeof cell.value !== "number") return;
    if (seen.has(cell) || followed > mostFollowed) return;
    seen.add(cell);
    followed++;
    const header = sheet.headers[column] ?? "";
    const label = cells.slice(0, column).findLast(({ value }) => typeof value === "string");
    const formatOfRead = (name: string | null, position: CellPosition) => {
      if (name === null) return formatAt(sheet, position);
      const other = sheets.find((each) => isSameName(each, name));
      if (other) return formatAt(other, position);
      return formatInSheet((fileSheets ??= readSheets(file)), name, position);
    };
    let readsCents = false;
    const format = resultFormat(
      `=${cell.formula}`,
      (name, position) => {
        const read = formatOfRead(name, position);
        readsCents ||= formatKind(read) === "grouped" && decimalsOf(read) > 0;
        return read;
      },
      [textOf(label?.value), header],
    );
    followed--;
    // Under "% of sales", 0.27 would be read as less than one percent.
    const isShare = isHeadingOfShares(header) && !cell.formula.includes("100");
    // 250 chairs at 7.50 cost a whole amount, and 251 do not.
    const mayHaveCents = readsCents && !wholeFunctions.test(cell.formula);
    const wholeFormat = mayHaveCents ? undefined : typedNumber(cell.value).numFmt;
    // Nothing else tells whether the total of an empty column will have cents.
    const plainFormat =
      cell.value === 0 && !mayHaveCents
        ? formatOf(sheet, cells, findTwin(cells, column))
        : (wholeFormat ?? formatOfResult(cell.value));
    cell.numFmt = format ?? (isShare ? percentFormat : plainFormat);
  };
  for (const sheet of sheets)
    for (const cells of sheet.values)
      for (const column of cells.keys()) addFormat(sheet, cells, column);
}

/** The place of the same formula for another column. */
function findTwin(cells: TypedValue[], column: number): number {
  const shapeOf = ({ formula }: TypedValue) =>
    formula?.replaceAll(/(?<![A-Z])[A-Z]{1,3}(?=\$?\d)/g, "");
  const shape = shapeOf(cells[column]!);
  return cells.findIndex((cell, at) => at !== column && shapeOf(cell) === shape);
}

const isSameName = (sheet: ReadSheet, name: string) =>
  sheet.name.toLowerCase() === name.toLowerCase();

const formatIn = (cell: TypedValue | undefined) =>
  cell?.numFmt ??
  (typeof cell?.value === "number" && !Number.isInteger(cell.value) ? general : undefined);

/**
 * The results of a column show as many decimals as the longest of its values, but amounts neither those of a rate
 * nor those of a margin below them, which has another formula.
 */
function withEqualDecimals(rows: TypedValue[][]): TypedValue[][] {
  const widest = new Map<string, number>();
  const keyOf = (column: number, formula = "") => `${column} ${formula.replaceAll(/\d+/g, "")}`;
  for (const cells of rows)
    for (const [column, { formula, numFmt }] of cells.entries()) {
      const key = keyOf(column, formula);
      widest.set(key, Math.max(widest.get(key) ?? 0, decimalsOf(numFmt)));
    }
  const decimalsLike = (column: number, formula?: string) =>
    Math.max(Math.min(2, widest.get(keyOf(column)) ?? 0), widest.get(keyOf(column, formula)) ?? 0);
  return rows.map((cells) =>
    cells.map((cell, column) =>
      cell.formula && cell.numFmt
        ? { ...cell, numFmt: withDecimals(cell.numFmt, decimalsLike(column, cell.formula)) }
        : cell,
    ),
  );
}

const isOpen = ({ value, formula }: TypedValue) => value === null && !formula;

/**
 * An amount that the user enters later looks like the others of its column. In a form, where a name or a number of
 * guests stands above, it may be something else.
 */
function withFormatsOfColumns(rows: TypedValue[][]): TypedValue[][] {
  const formats = (rows[0] ?? []).map((_, column) => {
    const filled = rows.flatMap((cells) => cells[column] ?? []).filter((cell) => !isOpen(cell));
    return new Set(filled.map(({ numFmt }) => numFmt));
  });
  return rows.map((cells) =>
    cells.map((cell, column) => {
      const [numFmt, ...others] = formats[column] ?? [];
      return isOpen(cell) && numFmt && others.length === 0 ? { ...cell, numFmt } : cell;
    }),
  );
}

function titleRows({ title, subtitle }: LooseRecord, scheme: OfficeColorScheme): SheetRow[] {
  if (!title) return [];
  const line = (text: unknown, font: CellStyle["font"]) =>
    spreadsheetRow(spreadsheetCell(textOf(text), { font }));
  return [
    line(title, { bold: true, color: scheme.primary, size: 15 }),
    ...(subtitle ? [line(subtitle, { color: scheme.muted, italic: true, size: 10 })] : []),
    emptyRow,
  ];
}

function dataCell(
  { numFmt, ...content }: TypedValue,
  isStriped: boolean,
  scheme: OfficeColorScheme,
): SheetCell {
  const style: CellStyle = {
    font: { size: 10, color: bodyTextColor },
    border: { bottom: { style: "thin", color: scheme.border } },
    alignment: typeof content.value === "number" ? middleRight : middle,
    ...(numFmt && { numFmt }),
    ...(isStriped && { fill: { type: "solid", color: scheme.surface } }),
  };
  return { ...content, style };
}

function totalsRow(sheet: ReadSheet, rows: TypedValue[][], scheme: OfficeColorScheme): SheetRow {
  const style: CellStyle = {
    font: { bold: true, color: scheme.primary, size: 10.5 },
    fill: { type: "solid", color: scheme.surface },
    border: {
      top: { style: "thin", color: scheme.border },
      bottom: { style: "double", color: scheme.border },
    },
    alignment: middle,
  };
  const summed = findTotals(sheet.headers, rows, sheet.spec.totals);
  const cells = (rows[0] ?? []).map((_, column): SheetCell => {
    const values = rows.flatMap((row) => row[column] ?? []);
    const numbers = values.filter(({ value }) => typeof value === "number");
    if (!summed.has(column)) return spreadsheetCell(column === 0 ? "Total" : "", style);
    // Stored for previews, which do not calculate. Rounding removes the noise of binary fractions.
    const sum = Number(
      numbers.reduce((total, { value }) => total + Number(value), 0).toPrecision(15),
    );
    // A sum of amounts is an amount, and one of percentages a percentage.
    const formats = new Set(numbers.map((number) => formatOfSum(number.numFmt)));
    const formula = columnSum(sheet, column);
    if (values.some(isOpenFormula))
      return { value: null, formula, style: { ...style, numFmt: decimalFormat } };
    const codes = [...formats].filter((code) => code !== undefined);
    const kinds = new Set([...formats].map(formatKind));
    const areAmounts = kinds.size === 1 && (kinds.has("grouped") || kinds.has("currency"));
    const like = areAmounts ? widestFormat(codes) : typedNumber(sum).numFmt;
    // What is still to be filled in may have decimals.
    const ownFormat = formats.size === 1 ? codes[0] : like;
    const numFmt = numbers.length === 0 ? decimalFormat : ownFormat;
    return { value: sum, formula, style: { ...style, numFmt, alignment: middleRight } };
  });
  return { cells };
}
