import { maxSheetColumns, maxSheetRows } from "#bridge/shared/office/cell-references.ts";
import {
  nameSigns,
  plainSheets,
  rewriteReferences,
  shiftReference,
} from "#bridge/shared/office/formula/references.ts";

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

const sheetPrefix = new RegExp(
  String.raw`"[^"]*"|'((?:[^']|'')+)'!|(?<![\]${nameSigns}#$!])(${plainSheets})!`,
  "giu",
);

/** `newNames` is by the old name in lower case, with null for a deleted sheet. */
export function renameSheetsInFormula(
  formula: string,
  newNames: ReadonlyMap<string, string | null>,
): string {
  return formula.replace(sheetPrefix, (match, inQuotes?: string, plain?: string) => {
    const text = inQuotes?.replaceAll("''", "'") ?? plain ?? "";
    // A colon stands between the first and the last of several sheets, unless somebody wanted it in a name.
    const names = newNames.has(text.toLowerCase()) ? [text] : text.split(":");
    const renamed = names.map((name) => newNames.get(name.toLowerCase()));
    if (renamed.every((name) => name === undefined)) return match;
    if (renamed.includes(null)) return "#REF!";
    const written = names.map((name, index) => renamed[index] ?? name).join(":");
    return `'${written.replaceAll("'", "''")}'!`;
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
  String.raw`"[^"]*"|(?<![${nameSigns}])([\p{L}_\\][${nameSigns}\\]*)?(\[(?:${columnText}|(?:\[${columnText}\]|[,:\s])*)\])`,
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
  `ACOT ACOTH AGGREGATE ARABIC ARRAYTOTEXT BASE BITAND BITLSHIFT BITOR BITRSHIFT BITXOR BYCOL BYROW CHOOSECOLS
  CHOOSEROWS COMBINA CONCAT COT COTH CSC CSCH DAYS DECIMAL DROP ENCODEURL EXPAND FILTER FILTERXML FORMULATEXT
  GAMMA GAUSS HSTACK IFNA IFS IMCOSH IMCOT IMCSC IMCSCH IMSEC IMSECH IMSINH IMTAN ISFORMULA ISOMITTED
  ISOWEEKNUM LAMBDA LET MAKEARRAY MAP MAXIFS MINIFS MUNIT NUMBERVALUE PDURATION PERMUTATIONA PHI RANDARRAY
  REDUCE RRI SCAN SEC SECH SEQUENCE SHEET SHEETS SORT SORTBY SWITCH TAKE TEXTAFTER TEXTBEFORE TEXTJOIN
  TEXTSPLIT TOCOL TOROW UNICHAR UNICODE UNIQUE VALUETOTEXT VSTACK WEBSERVICE WRAPCOLS WRAPROWS XLOOKUP XMATCH
  XOR`.split(/\s+/),
);
const withSecondPrefix = new Set(["FILTER", "SORT"]);
const withoutPrefix = new Set(["ERROR.TYPE", "ISO.CEILING", "NETWORKDAYS.INTL", "WORKDAY.INTL"]);
const textOrName = /"[^"]*"|'[^']*'|\[[^[\]]*\]|(?<![\w.!$])([a-z_][\w.]*)(?![\w.!])(\()?/gi;

export const readFunctionNames = (formula: string): string =>
  formula.replaceAll(/_xl(?:fn|ws|pm)\./g, "");

export function writeFunctionNames(formula: string): string {
  const parameters = parametersIn(formula);
  return formula.replace(textOrName, (whole, name?: string, isCall?: string) => {
    const known = name?.toUpperCase() ?? "";
    if (!isCall) return parameters.has(known) ? `_xlpm.${whole}` : whole;
    const isYoung = youngFunctions.has(known) || (known.includes(".") && !withoutPrefix.has(known));
    if (!isYoung) return whole;
    return `_xlfn.${withSecondPrefix.has(known) ? "_xlws." : ""}${whole}`;
  });
}

/** The names that LET and LAMBDA declare, as in LET(x,A1*2,x+1). */
function parametersIn(formula: string): Set<string> {
  const names = new Set<string>();
  if (!/\b(?:LET|LAMBDA)\(/i.test(formula)) return names;
  const open: { call: string; count: number; from: number }[] = [];
  for (const { 0: sign, index } of formula.matchAll(/"[^"]*"|'[^']*'|[\w.]*\(|[){},]/g)) {
    const last = open.at(-1);
    if (/[({]$/.test(sign))
      open.push({ call: sign.toUpperCase(), count: 0, from: index + sign.length });
    else if (/[)}]/.test(sign)) open.pop();
    else if (sign === "," && last) {
      const isName = last.call === "LAMBDA(" || (last.call === "LET(" && last.count % 2 === 0);
      if (isName) names.add(formula.slice(last.from, index).trim().toUpperCase());
      last.count++;
      last.from = index + 1;
    }
  }
  return names;
}
