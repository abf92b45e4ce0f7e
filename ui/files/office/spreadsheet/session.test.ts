import { expect, test } from "vitest";
import { uncalculated } from "#bridge/shared/office/formula/values.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { readSheets } from "../xlsx/workbook.ts";
import { insertRow } from "./commands.ts";
import { SpreadsheetSession } from "./session.ts";

test("a formula with a table's own row, typed into an inserted row, takes no value of another row", () => {
  const formula = "Costs[[#This Row],[Price]]*2";
  const cells = [
    { reference: "A2", value: 5 },
    { reference: "B2", formula, value: 10 },
  ];
  const table = { name: "Costs", sheet: "Data", ref: "A1:B2", headerRows: 1, totalsRows: 0 };
  const tree: WorkbookTree = {
    worksheets: [{ name: "Data", rows: [{ rowNumber: 2, cells }] }],
    names: { defined: [], tables: [{ ...table, columns: ["Price", "Twice"] }] },
  };
  const session = new SpreadsheetSession({
    initialSheets: readSheets(tree),
    allowFormatting: true,
    allowMultipleSheets: true,
    onSave: async () => undefined,
  });
  insertRow(session, 2, 1);
  session.setText({ row: 2, col: 0 }, "100");
  session.setText({ row: 2, col: 1 }, `=${formula}`);
  expect(session.values[2]?.[1]).toBe(uncalculated);
});
