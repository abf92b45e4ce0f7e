/*
 * Checks that `withoutNames` replaces defined names and table references with plain addresses, as
 * seen from one cell's sheet and row, or gives undefined.
 */
import { expect, test } from "vitest";
import { withoutNames } from "./names.ts";

const names = {
  defined: [
    { name: "Rate", formula: "0.2+Base" },
    { name: "Base", formula: "'Fixed costs'!$B$1" },
    { name: "Base", formula: "Data!$C$1", sheet: "Data" },
    { name: "อัตราที่ใช้", formula: "ห้องพัก!$B$1" },
    { name: "Left", formula: "Data!A1" },
  ],
  tables: [
    {
      name: "Costs",
      sheet: "Data",
      ref: "B3:D8",
      columns: ["Name", "Cost [$]", "Paid"],
      headerRows: 1,
      totalsRows: 1,
    },
  ],
};

// Base exists twice, and the one of sheet Data wins. The brackets keep 0.2 inside the product.
// Costs spans rows 3 to 8, so its entries are rows 4 to 7.
test.each([
  ["=A1*rate", "=A1*(0.2+Data!$C$1)"],
  ["=SUM(Costs[Paid])+SUM(Costs)", "=SUM($D$4:$D$7)+SUM($B$4:$D$7)"],
  ["=Costs[[#This Row],[Cost '[$']]]*2", "=$C5*2"],
  ["=SUM(Costs[[#This Row],[Cost '[$']]:[Paid]])", "=SUM($C5:$D5)"],
  ["=Costs[[#Headers],[Name]]&Costs[[#Totals],[Paid]]", "=$B$3&$D$8"],
  ["=SUBTOTAL(109,[Paid])+[1]Data!B2", "=SUBTOTAL(109,$D$4:$D$7)+[1]Data!B2"],
  ["=A1*อัตราที่ใช้", "=A1*ห้องพัก!$B$1"],
  ['=Left&Costs[Gone]&"Rate"&Rate!A1&RATE(1,2,3)', undefined],
])("%s means %s", (formula, expected) => {
  // Row 4 counts from 0, so "#This Row" becomes row 5.
  expect(withoutNames(formula, names, { sheet: "Data", row: 4 })).toBe(expected);
});
