/*
 * Gathers the office tools into one array. The tool catalog spreads it into its own list, so the
 * order here is also the order the model sees.
 */
import { createOfficeDocumentsBatchTool } from "./batch.ts";
import { createDocumentTool, editDocumentTool } from "./documents.ts";
import { createPresentationTool, editPresentationTool } from "./presentations.ts";
import { readOfficeFileTool, readOfficeTemplateTool } from "./read-tools.ts";
import { createSpreadsheetTool, editSpreadsheetTool } from "./spreadsheets.ts";

export const officeFileTools = [
  createDocumentTool,
  createSpreadsheetTool,
  createPresentationTool,
  createOfficeDocumentsBatchTool,
  readOfficeFileTool,
  readOfficeTemplateTool,
  editDocumentTool,
  editSpreadsheetTool,
  editPresentationTool,
];
