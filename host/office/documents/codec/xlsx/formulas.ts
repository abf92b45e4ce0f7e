import { maxSheetColumns, maxSheetRows } from "#bridge/shared/office/cell-references.ts";
import { rewriteReferences, shiftReference } from "#bridge/shared/office/formula/references.ts";

/** The formula as it reads when it is copied so many rows down and columns to the right. */
export function shiftSharedFormula(formula: string, rows: number, columns: number): string {
  return rewriteReferences(formula, (reference) => {
    const shifted = shiftReference(reference, rows, columns);
    // Beyond the edge of the sheet a shared reference comes in again at the other side.
    for (const corner of [shifted.from, shifted.to]) {
      if (corner?.row) corner.row.at = wrap(corner.row.at, maxSheetRows);
      if (corner?.col) corner.col.at = wrap(corner.col.at, maxSheetColumns);
    }
    return shifted;
  });
}

const wrap = (line: number, size: number) => (line + size) % size;

const sheetPrefix = /"[^"]*"|'((?:[^']|'')+)'!|(?<![\]\p{L}\p{N}_.#])([\p{L}\p{N}_.]+)!/gu;

/** `newNames` is by the old name in lower case, with null for a deleted sheet. */
export function renameSheetsInFormula(
  formula: string,
  newNames: ReadonlyMap<string, string | null>,
): string {
  return formula.replace(sheetPrefix, (match, inQuotes?: string, plain?: string) => {
    const name = newNames.get((inQuotes?.replaceAll("''", "'") ?? plain ?? "").toLowerCase());
    if (name === undefined) return match;
    return name === null ? "#REF!" : `'${name.replaceAll("'", "''")}'!`;
  });
}

/** A line break in a name is "_x000a_". */
export interface RenamedColumn {
  table: string;
  from: string;
  to: string;
}

const columnText = String.raw`(?:'.|[^'[\]])*`;
const tableReference = new RegExp(
  String.raw`"[^"]*"|(?<![\p{L}\p{N}_.])([\p{L}_\\][\p{L}\p{N}_.\\]*)?(\[(?:${columnText}|(?:\[${columnText}\]|[,:\s])*)\])`,
  "gu",
);
const columnInFormula = (name: string) =>
  name.replaceAll(/_x000a_/gi, "\n").replaceAll(/['[\]#@]/g, "'$&");

/** `own` is the table that holds the formula: it may leave its name out. */
export function renameColumnsInFormula(
  formula: string,
  columns: readonly RenamedColumn[],
  own = "",
): string {
  return formula.replace(tableReference, (whole, table = own, items?: string) => {
    const names = new Map(
      columns
        .filter((column) => column.table.toLowerCase() === table.toLowerCase())
        .map(({ from, to }) => [columnInFormula(from).toLowerCase(), columnInFormula(to)]),
    );
    if (!items || names.size === 0) return whole;
    const renamed = items.replace(
      new RegExp(String.raw`(?<=\[)${columnText}(?=\])`, "g"),
      (name) => names.get(name.toLowerCase()) ?? name,
    );
    return whole.slice(0, whole.length - items.length) + renamed;
  });
}

/** Functions younger than the format. In a file, their names and those with a dot have a prefix. */
const youngFunctions = new Set(
  `CONCAT DAYS FORMULATEXT IFNA IFS ISFORMULA ISOWEEKNUM LET MAXIFS MINIFS NUMBERVALUE RANDARRAY SEQUENCE
  SORTBY SWITCH TEXTAFTER TEXTBEFORE TEXTJOIN TEXTSPLIT UNICHAR UNICODE UNIQUE XLOOKUP XMATCH XOR`.split(
    /\s+/,
  ),
);
const withoutPrefix = new Set(["ERROR.TYPE", "ISO.CEILING", "NETWORKDAYS.INTL", "WORKDAY.INTL"]);
const textOrFunction = /"[^"]*"|'[^']*'|(?<![\w.])([a-z][\w.]*)(?=\()/gi;

export const readFunctionNames = (formula: string): string =>
  formula.replaceAll(/_xl(?:fn|ws)\./g, "");

export const writeFunctionNames = (formula: string): string =>
  formula.replace(textOrFunction, (whole, name?: string) => {
    const known = name?.toUpperCase() ?? "";
    const isYoung = youngFunctions.has(known) || (known.includes(".") && !withoutPrefix.has(known));
    return isYoung ? `_xlfn.${whole}` : whole;
  });
