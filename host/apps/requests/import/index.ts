/*
 * Registers the import requests, one function for each. Only the folder picker needs the shell, so
 * it alone receives the argument; the calls pass nothing to one another.
 */
import type { FolderPicker } from "../../pick-folder.ts";
import { registerCheckAiRules } from "./check-ai-rules.ts";
import { registerCheckFolder } from "./check-folder.ts";
import { registerCheckAppName } from "./check-app-name.ts";
import { registerImportApp } from "./import-app.ts";
import { registerSelectAppFolder } from "./select-app-folder.ts";

/** Handles the requests by which an existing project becomes an app. */
export function registerImportHandlers(shell: FolderPicker): void {
  registerSelectAppFolder(shell);
  registerCheckFolder();
  registerCheckAiRules();
  registerCheckAppName();
  registerImportApp();
}
