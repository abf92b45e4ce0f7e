/*
 * Builds five everyday workbooks, each from a list of row blocks that sheetTemplate flattens into
 * one sheet. Formulas name their cells by fixed addresses, so each row added, removed or moved,
 * empty ones included, shifts the addresses below it. The number beside a formula is its result on
 * the sample values and has to change together with them. Texts in square brackets are the
 * placeholders to fill.
 */
import type { CellStyle } from "#bridge/shared/office/workbook-tree.ts";
import {
  currencyFormat,
  emptyRow,
  labelCellStyle,
  percentFormat,
  spreadsheetCell,
  spreadsheetHeaderRow,
  spreadsheetLabelValueRow,
  spreadsheetRow,
  spreadsheetTitleRows,
  sumFormula,
  totalCellStyle,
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

/**
 * The title takes rows 1 to 3 and the header row 4, so the categories are rows 5 to 7. Variance is
 * budget less actual, hence negative when overspent: 3000 - 3400 = -400.
 */
export const budgetTracker = sheetTemplate(
  { title: "Budget Tracker" },
  "Budget",
  [26, 16, 16, 16, 24],
  [
    spreadsheetTitleRows("[Company / Team Name] — Budget Tracker", "[Fiscal Year / Period]"),
    spreadsheetHeaderRow(["Category", "Budgeted", "Actual", "Variance", "Notes"]),
    dataRows(
      amounts,
      ["[Category one]", 5000, 4650, formula("B5-C5", 350), "[Notes]"],
      ["[Category two]", 3000, 3400, formula("B6-C6", -400), "[Notes]"],
      ["[Category three]", 2000, 1800, formula("B7-C7", 200), "[Notes]"],
    ),
    totalRow(amounts, [
      "Total",
      formula("SUM(B5:B7)", 10_000),
      formula("SUM(C5:C7)", 9850),
      formula("SUM(D5:D7)", 150),
      "",
    ]),
  ],
);

/**
 * Two empty cells move the label to column C and the value to D, below the amounts. The style is
 * for the label only; the value comes with its own.
 */
function invoiceSum(label: string, style: CellStyle, value: ReturnType<typeof styledCell>) {
  const labelCell = spreadsheetCell(label, { ...style, alignment: { horizontal: "right" } });
  return spreadsheetRow(spreadsheetCell(""), spreadsheetCell(""), labelCell, value);
}

/**
 * The client block and the details fill rows 4 to 10 and the header is row 11, which puts the
 * items in rows 12 and 13, the subtotal in D14 and the tax rate in D15. The total multiplies
 * rather than adds, as D15 is a rate: 3000 * (1 + 0.08) = 3240.
 */
export const invoice = sheetTemplate(
  { title: "Invoice" },
  "Invoice",
  [30, 17, 14, 14],
  [
    spreadsheetTitleRows("INVOICE", "[Your Company Name]"),
    spreadsheetRow(spreadsheetCell("Bill To", labelCellStyle)),
    spreadsheetRow(spreadsheetCell("[Client Name]")),
    spreadsheetRow(spreadsheetCell("[Client Address]")),
    emptyRow,
    spreadsheetLabelValueRow(["Invoice #", "[INV-0001]"], ["Date", "[Issue Date]"]),
    spreadsheetLabelValueRow(["Due Date", "[Due Date]"], ["Terms", "[Net 30]"]),
    emptyRow,
    spreadsheetHeaderRow(["Description", "Qty", "Rate", "Amount"]),
    dataRows(
      ["", "", currencyFormat, currencyFormat],
      ["[Service / item one]", 1, 1500, formula("B12*C12", 1500)],
      ["[Service / item two]", 2, 750, formula("B13*C13", 1500)],
    ),
    invoiceSum(
      "Subtotal",
      labelCellStyle,
      styledCell(formula("SUM(D12:D13)", 3000), {}, currencyFormat),
    ),
    invoiceSum("Tax", labelCellStyle, styledCell(0.08, {}, percentFormat)),
    invoiceSum(
      "Total Due",
      totalCellStyle,
      styledCell(formula("D14*(1+D15)", 3240), totalCellStyle, currencyFormat),
    ),
    emptyRow,
    noteRow("[Payment instructions / bank details / thank-you note]"),
  ],
);

/**
 * Has no numbers, so the list of formats is empty. Status and priority are sample words without
 * brackets and thus are not filled as placeholders.
 */
export const projectTracker = sheetTemplate(
  { title: "Project Tracker" },
  "Tasks",
  [32, 18, 14, 14, 12],
  [
    spreadsheetTitleRows("[Project Name] — Task Tracker", "[Project owner / team]"),
    spreadsheetHeaderRow(["Task", "Owner", "Status", "Due Date", "Priority"]),
    dataRows(
      [],
      ["[Task one description]", "[Owner]", "Not Started", "[Date]", "High"],
      ["[Task two description]", "[Owner]", "In Progress", "[Date]", "Medium"],
      ["[Task three description]", "[Owner]", "Blocked", "[Date]", "High"],
      ["[Task four description]", "[Owner]", "Done", "[Date]", "Low"],
    ),
    emptyRow,
    noteRow(
      "Status: Not Started / In Progress / Blocked / Done   •   Priority: Low / Medium / High",
    ),
  ],
);

/**
 * The nulls leave the first two cells of the total row unstyled, so "Total" stands beside its sum
 * in D: 245.5 + 62 + 189 = 496.5.
 */
export const expenseReport = sheetTemplate(
  { title: "Expense Report" },
  "Expenses",
  [16, 20, 30, 14],
  [
    spreadsheetTitleRows("Expense Report", "[Employee Name] — [Reporting Period]"),
    spreadsheetHeaderRow(["Date", "Category", "Description", "Amount"]),
    dataRows(
      amounts,
      ["[Date]", "Travel", "[Description]", 245.5],
      ["[Date]", "Meals", "[Description]", 62],
      ["[Date]", "Lodging", "[Description]", 189],
    ),
    totalRow(amounts, [null, null, "Total", formula("SUM(D5:D7)", 496.5)]),
    emptyRow,
    noteRow("[Approver name / signature / date]"),
  ],
);

const hoursFormat = "0.0";
/**
 * Monday to Sunday, 40 hours in all. The same numbers serve as the first task's hours and as the
 * results of the daily totals, which holds only while the second task has zeros.
 */
const workedHours = [8, 8, 8, 8, 8, 0, 0];

/**
 * Column A holds the task, so the day at index 0 is column 2, and index + 2 reaches the row totals
 * in column 9. The hours of a day have no number format; the sums show one decimal.
 */
export const timesheet = sheetTemplate(
  { title: "Timesheet" },
  "Timesheet",
  [26, 9, 9, 9, 9, 9, 9, 9, 12],
  [
    spreadsheetTitleRows("Weekly Timesheet", "[Employee Name] — Week of [Date]"),
    spreadsheetHeaderRow([
      "Task / Project",
      "Mon",
      "Tue",
      "Wed",
      "Thu",
      "Fri",
      "Sat",
      "Sun",
      "Total",
    ]),
    dataRows(
      [...Array<string>(8).fill(""), hoursFormat],
      ["[Task / project one]", ...workedHours, formula("SUM(B5:H5)", 40)],
      ["[Task / project two]", ...workedHours.map(() => 0), formula("SUM(B6:H6)", 0)],
    ),
    totalRow(Array<string>(9).fill(hoursFormat), [
      "Total",
      ...[...workedHours, 40].map((hours, index) => formula(sumFormula(index + 2, 5, 6), hours)),
    ]),
  ],
);
