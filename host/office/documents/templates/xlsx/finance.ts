/*
 * Builds the finance and budget workbooks, most of which repeat one calculation over several
 * columns. Such a formula is written once for column B and acrossColumns derives the others, each
 * paired with its result on the sample values. Addresses are fixed, so the order and number of
 * rows, section headings and empty rows included, must agree with them. With the title in rows 1
 * to 3 and the header in row 4, the lines start at row 5, except in the pricing sheet.
 */
import type { SheetRow } from "#bridge/shared/office/workbook-tree.ts";
import { templatePalette } from "../../model/color-schemes.ts";
import {
  currencyFormat,
  emptyRow,
  labelCellStyle,
  percentFormat,
  sectionCellStyle,
  spreadsheetCell,
  spreadsheetHeaderRow,
  spreadsheetLabelValueRow,
  spreadsheetRow,
  spreadsheetTitleRows,
} from "../../model/xlsx-elements.ts";
import {
  amounts,
  dataRows,
  formula,
  noteRow,
  sheetTemplate,
  styledCell,
  totalRow,
} from "./building-blocks.ts";

/** The formula of column B, repeated in the columns after it. */
function acrossColumns(inColumnB: string, results: number[]) {
  // Each capital B is replaced, so "B5-B6" gives "C5-C6" at index 1. The formula may therefore
  // hold no other B, such as in a function name, and there can be at most three results, as charAt
  // gives "" after D.
  return results.map((result, index) =>
    formula(inColumnB.replaceAll("B", "BCD".charAt(index)), result),
  );
}

/**
 * A single cell, but it takes up a row and so counts in the addresses of the formulas.
 */
const sectionRow = (label: string) => spreadsheetRow(spreadsheetCell(label, sectionCellStyle));

/**
 * The colour replaces only that of the label font, whose other properties are kept. The numbers
 * get the currency format but not the style of a total row.
 */
function subtotalRow(label: string, color: string, inColumnB: string, results: number[]): SheetRow {
  return spreadsheetRow(
    spreadsheetCell(label, { font: { ...labelCellStyle.font, color } }),
    ...acrossColumns(inColumnB, results).map((entry) => styledCell(entry, {}, currencyFormat)),
  );
}

/**
 * Gross profit lands in row 7 and is used again in row 9, so "B7-B8" builds on a calculated cell:
 * 500,000 - 250,000 = 250,000, less 200,000 is 50,000.
 */
export const financialForecast = sheetTemplate(
  {
    title: "Financial Forecast (P&L)",
    category: "Finance",
    description: "Three-year revenue/cost forecast with gross margin and bottom line.",
  },
  "Forecast",
  [32, 16, 16, 16],
  [
    spreadsheetTitleRows("Financial Forecast", "[Company Name] — [Year 1] to [Year 3]"),
    spreadsheetHeaderRow(["Line Item", "Year 1", "Year 2", "Year 3"]),
    dataRows(
      amounts,
      ["Revenue", 500_000, 750_000, 1_000_000],
      ["Cost of Goods Sold", 250_000, 350_000, 450_000],
    ),
    totalRow(amounts, ["Gross Profit", ...acrossColumns("B5-B6", [250_000, 400_000, 550_000])]),
    dataRows(amounts, ["Operating Expenses", 200_000, 250_000, 300_000]),
    totalRow(amounts, ["Net Income", ...acrossColumns("B7-B8", [50_000, 150_000, 250_000])]),
    emptyRow,
    noteRow("[Assumptions: pricing, volume, and cost drivers for each line.]"),
  ],
);

/**
 * Section headings take rows 5, 9 and 11, which leaves the net operating flow in row 8,
 * expenditures in 10 and funding in 12. Expenditures are entered as positive amounts and
 * subtracted, while funding is added and may be negative when repaid. Month 1: 30,000 - 20,000 +
 * 50,000 = 60,000.
 */
export const cashFlowStatement = sheetTemplate(
  {
    title: "Cash Flow Statement",
    category: "Finance",
    description: "Operating, investing, and financing cash flows by month.",
  },
  "Cash Flow",
  [32, 18, 18, 18],
  [
    spreadsheetTitleRows("Cash Flow Statement", "[Company Name] — [Period]"),
    spreadsheetHeaderRow(["Cash Flow", "Month 1", "Month 2", "Month 3"]),
    sectionRow("Operating"),
    dataRows(
      amounts,
      ["Cash received", 120_000, 130_000, 140_000],
      ["Cash paid out", 90_000, 95_000, 100_000],
    ),
    subtotalRow("Net operating", templatePalette.primary, "B6-B7", [30_000, 35_000, 40_000]),
    sectionRow("Investing"),
    dataRows(amounts, ["Capital expenditures", 20_000, 5000, 10_000]),
    sectionRow("Financing"),
    dataRows(amounts, ["Funding raised / (repaid)", 50_000, 0, 0]),
    totalRow(amounts, ["Net Cash Flow", ...acrossColumns("B8-B10+B12", [60_000, 30_000, 30_000])]),
  ],
);

/**
 * Each month after the first starts with the ending cash of the one before, C5 from B9 and D5 from
 * C9, so a change in month 1 runs through the sheet. Net burn is revenue less expenses and thus
 * negative here, which is why the ending cash adds it: 300,000 + (-30,000) = 270,000.
 */
export const startupRunway = sheetTemplate(
  {
    title: "Startup Runway",
    category: "Finance",
    description: "Monthly burn, cash balance, and months-of-runway projection.",
  },
  "Runway",
  [28, 16, 16, 16, 18],
  [
    spreadsheetTitleRows("Runway Analysis", "[Company] — [Start Date] to [End Date]"),
    spreadsheetHeaderRow(["Metric", "Month 1", "Month 2", "Month 3", "Notes"]),
    dataRows(
      amounts,
      ["Starting cash", 300_000, formula("B9", 270_000), formula("C9", 240_000), ""],
      ["Revenue", 10_000, 12_000, 14_000, ""],
      ["Expenses", 40_000, 42_000, 44_000, ""],
    ),
    subtotalRow("Net burn", "B42318", "B6-B7", [-30_000, -30_000, -30_000]),
    totalRow(amounts, ["Ending cash", ...acrossColumns("B5+B8", [270_000, 240_000, 210_000])]),
    emptyRow,
    noteRow("Months of runway remaining: [X]  •  Break-even date: [Date]"),
  ],
);

/**
 * A product line and an empty row come before the header in row 6, so the costs are rows 7 and 8,
 * their total B9 and the margin B11. The margin is a share of the price, not a surcharge on cost:
 * 35 / (1 - 0.4) is about 58.33, of which 40% is margin. The result is stored as 175 / 3 to avoid
 * rounding. A margin of 1 would divide by zero.
 */
export const pricingCalculator = sheetTemplate(
  {
    title: "Pricing Calculator",
    category: "Finance",
    description: "Cost-plus and value-based pricing model with margin.",
  },
  "Pricing",
  [30, 18, 18],
  [
    spreadsheetTitleRows("Pricing Calculator", "[Product / Service]"),
    spreadsheetLabelValueRow(["Product", "[Name]"]),
    emptyRow,
    spreadsheetHeaderRow(["Cost Component", "Amount", "Notes"]),
    dataRows(
      amounts,
      ["Variable cost per unit", 25, "[COGS, materials, labor]"],
      ["Fixed cost allocation", 10, "[Overhead per unit]"],
    ),
    totalRow(amounts, ["Total cost per unit", formula("B7+B8", 35), ""]),
    emptyRow,
    spreadsheetRow(
      spreadsheetCell("Target margin", labelCellStyle),
      spreadsheetCell(0.4, { numFmt: percentFormat }),
    ),
    totalRow(amounts, ["Price per unit (cost ÷ (1 − margin))", formula("B9/(1-B11)", 175 / 3), ""]),
    emptyRow,
    noteRow("[Adjust margin, volume, or costs to see the price update.]"),
  ],
);

/** Four lines from row 5 on, each with its variance, and their totals. */
function budgetRows(...lines: [name: string, budget: number, actual: number][]): SheetRow[] {
  // The column is a position in the tuple: 1 for the budget, 2 for the actual amount.
  const total = (column: 1 | 2) => lines.reduce((sum, line) => sum + line[column], 0);
  const rows = lines.map(([name, budget, actual], index) => [
    name,
    budget,
    actual,
    formula(`B${index + 5}-C${index + 5}`, budget - actual),
  ]);
  // The range B5:B8 is fixed and covers exactly four lines, whereas the stored totals add up
  // whatever lines are passed. The two agree only with four. In the third column the sum of the
  // variances equals the difference of the two totals.
  return [
    ...dataRows(amounts, ...rows),
    totalRow(amounts, [
      "Total",
      ...acrossColumns("SUM(B5:B8)", [total(1), total(2), total(1) - total(2)]),
    ]),
  ];
}

/**
 * Totals come to 55,000 budgeted and 53,200 spent, a variance of 1800, although social ads alone
 * are 1200 over.
 */
export const marketingBudget = sheetTemplate(
  {
    title: "Marketing Budget",
    category: "Marketing",
    description: "Channel-level marketing budget vs. spend with variance.",
  },
  "Marketing",
  [28, 16, 16, 16],
  [
    spreadsheetTitleRows("Marketing Budget", "[Company] — [Period]"),
    spreadsheetHeaderRow(["Channel", "Budget", "Spend", "Variance"]),
    budgetRows(
      ["Paid search", 20_000, 18_500],
      ["Social ads", 15_000, 16_200],
      ["Content / SEO", 8000, 7500],
      ["Events", 12_000, 11_000],
    ),
  ],
);

/**
 * Nothing may come between the header and the budget rows, as those count on starting in row 5.
 * Here the totals are 83,000 and 77,400, which leaves 5600.
 */
export const projectBudget = sheetTemplate(
  {
    title: "Project Budget",
    category: "Project Management",
    description: "Project cost breakdown by category with budget vs. actual.",
  },
  "Budget",
  [28, 16, 16, 16],
  [
    spreadsheetTitleRows("Project Budget", "[Project Name]"),
    spreadsheetHeaderRow(["Category", "Budget", "Actual", "Variance"]),
    budgetRows(
      ["Personnel", 60_000, 58_000],
      ["Software / tools", 8000, 9200],
      ["Travel & expenses", 5000, 4200],
      ["Contingency", 10_000, 6000],
    ),
  ],
);
