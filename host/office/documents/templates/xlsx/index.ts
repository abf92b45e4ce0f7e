import { budgetTracker, expenseReport, invoice, projectTracker, timesheet } from "./everyday.ts";
import {
  cashFlowStatement,
  financialForecast,
  marketingBudget,
  pricingCalculator,
  projectBudget,
  startupRunway,
} from "./finance.ts";
import {
  employeeDirectory,
  inventoryTracker,
  kpiDashboard,
  riskRegister,
  salesPipeline,
} from "./operations.ts";

/** In the order in which they are listed. */
export const xlsxTemplates = {
  budget_tracker: budgetTracker,
  invoice_workbook_template: invoice,
  project_tracker: projectTracker,
  expense_report: expenseReport,
  timesheet_template: timesheet,
  financial_forecast: financialForecast,
  cash_flow_statement: cashFlowStatement,
  startup_runway: startupRunway,
  pricing_calculator: pricingCalculator,
  sales_pipeline: salesPipeline,
  marketing_budget: marketingBudget,
  kpi_dashboard: kpiDashboard,
  inventory_tracker: inventoryTracker,
  employee_directory: employeeDirectory,
  project_budget: projectBudget,
  risk_register: riskRegister,
};
