// Names and tables that formulas read, put into the addresses that they stand for.
import type { TableRange, WorkbookNames } from "../workbook-tree.ts";
import { isFormula } from "./cell-values.ts";
import { moveFormula, moveRanges, moveSpan, type SheetMove } from "./moves.ts";
import type { SheetCell, SheetModel, Workbook } from "./sheet.ts";
import { columnLetters, parseCellAddress } from "./addresses.ts";
import { nameSigns, rewriteReferences, sheetPrefix } from "./references.ts";

interface FormulaPlace {
  sheet: string;
  row: number;
}

const column = String.raw`(?:'.|[^'[\]])*`;
const brackets = String.raw`\[(?:${column}|(?:\[${column}\]|[,:\s])*)\]`;
/** In its own rows, a table needs no name, as in SUBTOTAL(109,[Price]). */
const namedOrTable = new RegExp(
  String.raw`"(?:[^"]|"")*"|'(?:[^']|'')*'?!?|(?:([\p{L}_\\][${nameSigns}\\]*)(${brackets})?|(${brackets}))(?![${nameSigns}(!])`,
  "gu",
);
const maxDepth = 8;

/** Returns the formula with addresses only, or undefined when it has none of the names. */
export function withoutNames(
  formula: string,
  names: WorkbookNames,
  place: FormulaPlace,
  depth = 0,
): string | undefined {
  const result = formula.replace(
    namedOrTable,
    (whole, name?: string, items?: string, own?: string) => {
      if (depth > maxDepth) return whole;
      if (own) return tableReference(tableAround(names.tables, place), own, place) ?? whole;
      if (!name) return whole;
      const table = names.tables.find((each) => isSame(each.name, name));
      if (table) return tableReference(table, items ?? "[]", place) ?? whole;
      const defined =
        names.defined.find((each) => isSame(each.name, name) && isSame(each.sheet, place.sheet)) ??
        names.defined.find((each) => isSame(each.name, name) && each.sheet === undefined);
      if (!defined || items || hasRelativeReference(defined.formula)) return whole;
      const meant = withoutNames(defined.formula, names, place, depth + 1) ?? defined.formula;
      return isReference(meant) ? meant : `(${meant})`;
    },
  );
  return result === formula ? undefined : result;
}

/** By table, in small letters, with "" for the table itself. */
type TableColumns = ReadonlyMap<string, ReadonlySet<string>>;

const columnsByTable = (tables: readonly TableRange[]): TableColumns =>
  new Map(
    tables.map(({ name, columns }) => [
      name.toLowerCase(),
      new Set(["", ...columns.map((each) => each.toLowerCase())]),
    ]),
  );

/** The tables and columns that formulas can't name any more. */
export function deletedColumns(
  before: readonly TableRange[],
  after: readonly TableRange[],
): TableColumns {
  const left = columnsByTable(after);
  return new Map(
    [...columnsByTable(before)].flatMap(([table, columns]) => {
      const gone = [...columns].filter((each) => !left.get(table)?.has(each));
      return gone.length > 0 ? [[table, new Set(gone)]] : [];
    }),
  );
}

export const withoutColumns = (formula: string, deleted: TableColumns): string =>
  formula.replace(namedOrTable, (whole: string, name = "", items = "") => {
    const columns = deleted.get(String(name).toLowerCase());
    const read = ["", ...columnsIn(String(items)).map(plainColumn)];
    return read.some((each) => columns?.has(each.toLowerCase())) ? "#REF!" : whole;
  });

/** A cell whose formula uses names can be calculated too. */
export function withPlainFormula(
  cell: SheetCell,
  names: WorkbookNames | undefined,
  place: FormulaPlace,
): SheetCell {
  const formula = names && isFormula(cell) ? withoutNames(cell.text, names, place) : undefined;
  return formula === undefined ? cell : { ...cell, plain: { text: cell.text, formula } };
}

export const namesOf = (workbook: Workbook): WorkbookNames | undefined =>
  workbook.find(({ names }) => names)?.names;

/** A cell with a formula that is new. */
export const withNewFormula = (
  cell: SheetCell,
  workbook: Workbook,
  { loadedName = "" }: SheetModel,
  row: number,
): SheetCell => withPlainFormula(cell, namesOf(workbook), { sheet: loadedName, row });

/** The names, with the cells that they mean after a move in this sheet. */
export function moveNames(names: WorkbookNames, sheet: string, move: SheetMove): WorkbookNames {
  const isMoved = (name: string | null) => name !== null && isSame(name, sheet);
  const defined = names.defined.map((each) => ({
    ...each,
    formula: moveFormula(each.formula, [move], isMoved),
  }));
  const tables = names.tables.flatMap((table) =>
    isMoved(table.sheet) ? moveTable(table, move) : table,
  );
  return { defined, tables };
}

/** None when its header was deleted. A column that was inserted into it has no name yet. */
function moveTable(table: TableRange, move: SheetMove): TableRange[] {
  // What is inserted below its totals is no part of a table.
  const isBelow = move.axis === "row" && table.totalsRows > 0;
  const ref = moveRanges(table.ref, [isBelow ? { ...move, joins: undefined } : move]);
  const [from] = table.ref.split(":").map(parseCellAddress);
  const [start, end = start] = ref.split(":").map(parseCellAddress);
  if (!from || !start || !end) return [];
  if (table.headerRows > 0 && !moveSpan([from.row, from.row], "row", [move])) return [];
  const columns = Array.from({ length: end.col - start.col + 1 }, () => "");
  for (const [index, name] of table.columns.entries()) {
    const at = from.col + index;
    const place = moveSpan([at, at], "col", [move]);
    if (place) columns[place[0] - start.col] = name;
  }
  return [{ ...table, ref, columns }];
}

/** The first column in a formula that its table does not have, such as one that stands beside it. */
export function findUnknownColumn(formula: string, tables: readonly TableRange[]) {
  for (const [, name = "", items = ""] of formula.matchAll(namedOrTable)) {
    const table = tables.find((each) => isSame(each.name, name));
    const unknown = columnsIn(items).find(
      (part) =>
        !part.startsWith("#") &&
        table &&
        !table.columns.some((one) => isSame(one, plainColumn(part))),
    );
    if (table && unknown) return { table, column: plainColumn(unknown) };
  }
  return undefined;
}

const isSame = (a: string | undefined, b: string) => a?.toLowerCase() === b.toLowerCase();

const wholeReference = new RegExp(
  String.raw`^(?:'[^']+'!|[${nameSigns}]+!)?\$?[\w$]+(?::[\w$]+)?$`,
  "u",
);
const isReference = (formula: string) => wholeReference.test(formula);

/** A name with a relative reference means another cell wherever it is used. */
function hasRelativeReference(formula: string): boolean {
  let isRelative = false;
  rewriteReferences(formula, (reference) => {
    for (const corner of [reference.from, reference.to ?? {}])
      if ([corner.row, corner.col].some((line) => line && !line.mark)) isRelative = true;
    return reference;
  });
  return isRelative;
}

/** The columns and areas such as "#Data" in the brackets after the name of a table. */
function columnsIn(items: string): string[] {
  const inner = items.slice(1, -1);
  return inner.includes("[")
    ? [...inner.matchAll(new RegExp(String.raw`\[(${column})\]`, "g"))].map(([, part = ""]) => part)
    : [inner].filter(Boolean);
}

const plainColumn = (text: string) => text.replaceAll(/'(.)/g, "$1");

/** Undefined where two stand side by side: the formula may be in either. */
function tableAround(tables: readonly TableRange[], { sheet, row }: FormulaPlace) {
  const around = tables.filter((table) => {
    const [from, to] = table.ref.split(":").map(parseCellAddress);
    return isSame(table.sheet, sheet) && from && to && from.row <= row && row <= to.row;
  });
  return around.length === 1 ? around[0] : undefined;
}

/** `items` is such as "[Price]" or "[[#This Row],[Price]:[Tax]]". */
function tableReference(
  table: TableRange | undefined,
  items: string,
  place: FormulaPlace,
): string | undefined {
  const [from, to] = table?.ref.split(":").map(parseCellAddress) ?? [];
  if (!table || !from || !to) return undefined;
  const parts = columnsIn(items);
  const areas = parts.filter((part) => part.startsWith("#")).map((part) => part.toLowerCase());
  const columns = parts
    .filter((part) => !part.startsWith("#"))
    .map((part) => table.columns.findIndex((name) => isSame(name, plainColumn(part))));
  if (columns.includes(-1) || areas.length > 1) return undefined;
  const rows = rowsOf(table, areas[0] ?? "#data", from.row, to.row, place);
  if (!rows) return undefined;
  const wanted = columns.length > 0 ? columns : [0, to.col - from.col];
  const [first, last] = [Math.min(...wanted), Math.max(...wanted)].map((at) =>
    columnLetters(from.col + at),
  );
  const isOwn = isSame(table.sheet, place.sheet);
  const sheet = isOwn ? "" : sheetPrefix(table.sheet);
  const [start, end] = [`$${first}${rows[0]}`, `$${last}${rows[1]}`];
  // A table of one row may get others.
  return sheet + (start === end && areas.length > 0 ? start : `${start}:${end}`);
}

/** From 1, with "$" unless they are the formula's own. */
function rowsOf(
  { headerRows, totalsRows }: TableRange,
  area: string,
  from: number,
  to: number,
  place: FormulaPlace,
): [string, string] | undefined {
  const rows = (first: number, last: number): [string, string] | undefined =>
    first <= last ? [`$${first + 1}`, `$${last + 1}`] : undefined;
  switch (area) {
    case "#this row":
      return [`${place.row + 1}`, `${place.row + 1}`];
    case "#all":
      return rows(from, to);
    case "#data":
      return rows(from + headerRows, to - totalsRows);
    case "#headers":
      return rows(from, from + headerRows - 1);
    case "#totals":
      return rows(to - totalsRows + 1, to);
    default:
      return undefined;
  }
}
