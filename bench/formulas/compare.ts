/*
 * Calculates the same workbook twice, with withFormulaResults and with LibreOffice, and compares
 * the results as texts, row by row. A formula is tied to its results by position alone: index 0 is
 * row 1 of the first sheet, in both lists. Differences that reasonFor can explain are only
 * counted, the others are printed too. The figures for typed texts come last, from a comparison of
 * their own.
 */
import { storedValue } from "#bridge/shared/office/formula/cell-values.ts";
import { withFormulaResults } from "#bridge/shared/office/formula/tree-results.ts";
import { valueToText } from "#bridge/shared/office/formula/values.ts";
import type { SheetCell, WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { generateOfficeWorkbook } from "#host/office/documents/codec/index.ts";
import type { Figure } from "../measure.ts";
import { data, formulas, lookupTable } from "./cases.ts";
import { compareTypedTexts } from "./compare-typed.ts";
import { reasonFor } from "./known-differences.ts";
import { openInLibreOffice } from "./libre-office.ts";

/**
 * Clear of the data in A to E and the lookup table in H and I. Some formulas in cases.ts read this
 * column by its letter, so it cannot move alone.
 */
const firstFormulaColumn = "K";

/** Calculates some hundred formulas here and with LibreOffice, which must be installed. */
export async function compareFormulas(): Promise<Figure[]> {
  // Each side gets a tree built afresh, so nothing that one calculation writes into its cells can
  // reach the other.
  const ours = resultsIn(withFormulaResults(workbook()));
  const theirs = resultsIn(
    await openInLibreOffice("in.xlsx", await generateOfficeWorkbook(workbook())),
  );
  // A result missing on one side counts as "", so a shorter list shows up as differences instead
  // of being passed over.
  const different = formulas
    .map((formula, index) => ({ formula, ours: ours[index] ?? "", theirs: theirs[index] ?? "" }))
    .filter((each) => each.ours !== each.theirs);
  const unexplained = different.filter((each) => !reasonFor(each));
  for (const { formula, ours: found, theirs: wanted } of unexplained)
    console.log(`=${formula} is ${found} here, and ${wanted} in LibreOffice`);
  return [
    { what: "formulas compared with LibreOffice", ours: formulas.length, unit: "" },
    {
      what: "that differ for a known reason",
      ours: different.length - unexplained.length,
      unit: "",
    },
    { what: "that differ without one", ours: unexplained.length, unit: "", aim: 1 },
    ...(await compareTypedTexts()),
  ];
}

/**
 * Gives every formula a row of its own. The first ten rows also hold the data, the first four the
 * lookup table; below them only the formula column is filled.
 */
function workbook(): WorkbookTree {
  const rows = formulas.map((formula, index) => {
    const cells = (data[index] ?? []).map((value, column): SheetCell => {
      const reference = `${"ABCDE"[column]}${index + 1}`;
      // A date is an object as well, so only the key tells a formula from it. The check for a
      // value comes first because typeof null is "object" too, and "in" would throw on null.
      return value && typeof value === "object" && "formula" in value
        ? { reference, ...value }
        : { reference, value };
    });
    const looked = (lookupTable[index] ?? []).map((value, column) => ({
      reference: `${"HI"[column]}${index + 1}`,
      value,
    }));
    return {
      cells: [...cells, ...looked, { reference: firstFormulaColumn + (index + 1), formula }],
    };
  });
  // The sheet that formulas such as SUM('Other sheet'!A1:A3) name. There is none called Other, so
  // Other!A1 tests a missing sheet.
  const other = [1, 2, 3].map((value) => ({ cells: [{ value }] }));
  return {
    worksheets: [
      { name: "Data", rows },
      { name: "Other sheet", rows: other },
    ],
  };
}

function resultsIn({ worksheets }: WorkbookTree): string[] {
  return (worksheets[0]?.rows ?? []).map(({ cells }) => {
    const result = cells.find(({ reference }) => reference?.startsWith(firstFormulaColumn));
    const value = storedValue(result ?? {});
    // Quotation marks keep a text apart from a number that looks the same: the text 12 becomes
    // "12" with its marks, the number 12 stays bare.
    return typeof value === "string" ? JSON.stringify(value) : valueToText(value);
  });
}
