/*
 * Defines ready-made worksheets with example rows for sales, KPIs, inventory, staff and risks.
 * Each one passes a description, a sheet name, one number per column and an ordered list of row
 * blocks to the shared builders. The blocks stack from the top, and the formulas refer to cells by
 * fixed addresses in which the first data row is row 5. Adding, removing or moving a row therefore
 * means adjusting the addresses below it. Each formula also carries its result for the example
 * values, which has to change along with them.
 */
import {
  currencyFormat,
  integerFormat,
  percentFormat,
  spreadsheetHeaderRow,
  spreadsheetTitleRows,
} from "../../model/xlsx-elements.ts";
import { dataRows, formula, noteRow, sheetTemplate, totalRow } from "./building-blocks.ts";

/**
 * Matched to columns by position: Amount and Weighted are currency, Probability is a percentage.
 * The sixth column, Close Date, has no entry. The total row uses the same list, so its sums look
 * like the cells above them.
 */
const pipelineFormats = ["", "", currencyFormat, percentFormat, currencyFormat];

/**
 * Weighted is amount times probability: 25,000 × 0.5 gives 12,500, and the four results add up to
 * 60,900. The sums cover rows 5 to 8, so a fifth deal needs wider ranges as well as new totals.
 */
export const salesPipeline = sheetTemplate(
  {
    title: "Sales Pipeline",
    category: "Sales",
    description: "CRM pipeline with stage, deal size, probability, and weighted value.",
  },
  "Pipeline",
  [28, 14, 16, 14, 16, 12],
  [
    spreadsheetTitleRows("Sales Pipeline", "[Team] — [Period]"),
    spreadsheetHeaderRow(["Deal", "Stage", "Amount", "Probability", "Weighted", "Close Date"]),
    dataRows(
      pipelineFormats,
      ["[Account one]", "Proposal", 25_000, 0.5, formula("C5*D5", 12_500), "[Date]"],
      ["[Account two]", "Negotiation", 40_000, 0.7, formula("C6*D6", 28_000), "[Date]"],
      ["[Account three]", "Discovery", 12_000, 0.2, formula("C7*D7", 2400), "[Date]"],
      ["[Account four]", "Closed Won", 18_000, 1, formula("C8*D8", 18_000), "[Date]"],
    ),
    totalRow(pipelineFormats, [
      "Total",
      null,
      formula("SUM(C5:C8)", 95_000),
      null,
      formula("SUM(E5:E8)", 60_900),
      "",
    ]),
  ],
);

/**
 * Covers columns A to D with one format. The dashboard needs this per row, since each metric has
 * its own unit.
 */
const allAs = (format: string) => Array<string>(4).fill(format);

/**
 * Delta is actual minus target, so its sign alone doesn't say whether a metric does well: churn is
 * on track at -0.005, while new customers are behind at -3. Status is plain text and doesn't
 * follow the numbers.
 */
export const kpiDashboard = sheetTemplate(
  {
    title: "KPI Dashboard",
    category: "Analytics",
    description: "Monthly KPI tracking vs. targets with status.",
  },
  "KPIs",
  [30, 16, 16, 16, 20],
  [
    spreadsheetTitleRows("KPI Dashboard", "[Company / Team] — [Month]"),
    spreadsheetHeaderRow(["Metric", "Target", "Actual", "Delta", "Status"]),
    dataRows(allAs(currencyFormat), [
      "Monthly recurring revenue",
      100_000,
      104_000,
      formula("C5-B5", 4000),
      "[On track]",
    ]),
    dataRows(allAs(integerFormat), ["New customers", 50, 47, formula("C6-B6", -3), "[Behind]"]),
    dataRows(allAs(percentFormat), [
      "Churn rate",
      0.03,
      0.025,
      formula("C7-B7", -0.005),
      "[On track]",
    ]),
    dataRows(allAs(integerFormat), [
      "Net promoter score",
      40,
      44,
      formula("C8-B8", 4),
      "[On track]",
    ]),
  ],
);

const inventoryFormats = [...allAs(integerFormat), "", currencyFormat];

/**
 * The total multiplies On Hand by Unit Cost for each row: 120 × 12.5 + 30 × 8 + 0 × 4.25 = 1740.
 * Units on order don't count. Status is typed in, not calculated from the reorder point.
 */
export const inventoryTracker = sheetTemplate(
  {
    title: "Inventory Tracker",
    category: "Operations",
    description: "SKU-level inventory with reorder points and stock status.",
  },
  "Inventory",
  [28, 14, 14, 14, 14, 16],
  [
    spreadsheetTitleRows("Inventory Tracker", "[Warehouse / Store] — [Date]"),
    spreadsheetHeaderRow([
      "SKU / Item",
      "On Hand",
      "Reorder Point",
      "On Order",
      "Status",
      "Unit Cost",
    ]),
    dataRows(
      inventoryFormats,
      ["[Item one]", 120, 50, 0, "OK", 12.5],
      ["[Item two]", 30, 50, 60, "Reorder", 8],
      ["[Item three]", 0, 25, 100, "Out of stock", 4.25],
    ),
    totalRow(inventoryFormats, [
      "Total value",
      "",
      "",
      "",
      "",
      formula("SUMPRODUCT(B5:B7,F5:F7)", 1740),
    ]),
  ],
);

/**
 * The order must match the header of the directory below, which repeats this one row four times.
 */
const employee = ["[Name]", "[Title]", "[Dept]", "[City]", "[Email]", "[Manager]"];

export const employeeDirectory = sheetTemplate(
  {
    title: "Employee Directory",
    category: "HR",
    description: "Team roster with role, department, location, and contact.",
  },
  "Directory",
  [20, 16, 16, 16, 18, 22],
  [
    spreadsheetTitleRows("Employee Directory", "[Company Name]"),
    spreadsheetHeaderRow(["Name", "Title", "Department", "Location", "Email", "Manager"]),
    dataRows([], employee, employee, employee, employee),
  ],
);

/**
 * The row must be the one where the cell ends up, since the formula reads columns B and C of that
 * row. For row 6, Medium and High give 2 × 3 = 6.
 */
function riskScore(row: number, result: number) {
  // Whatever is neither High nor Medium counts as 1, even an empty cell.
  const points = (column: string) =>
    `IF(${column}${row}="High",3,IF(${column}${row}="Medium",2,1))`;
  return formula(`${points("B")}*${points("C")}`, result);
}

/**
 * The note under the table repeats the points that `riskScore` uses, so the two have to change
 * together.
 */
export const riskRegister = sheetTemplate(
  {
    title: "Risk Register",
    category: "Project Management",
    description: "Project/enterprise risk log with likelihood, impact, and mitigation.",
  },
  "Risks",
  [30, 14, 14, 16, 30],
  [
    spreadsheetTitleRows("Risk Register", "[Project / Program]"),
    spreadsheetHeaderRow(["Risk", "Likelihood", "Impact", "Score", "Mitigation"]),
    dataRows(
      [],
      ["[Risk description]", "High", "High", riskScore(5, 9), "[Mitigation / owner]"],
      ["[Risk description]", "Medium", "High", riskScore(6, 6), "[Mitigation / owner]"],
      ["[Risk description]", "Low", "Medium", riskScore(7, 2), "[Mitigation / owner]"],
    ),
    noteRow("Scoring: High=3, Medium=2, Low=1. Score = Likelihood × Impact."),
  ],
);
