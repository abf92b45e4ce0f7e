import type { FolderPicker } from "../../pick-folder.ts";
import { registerGetCustomAppsFolder } from "./get-custom-apps-folder.ts";
import { registerSelectCustomAppsFolder } from "./select-custom-apps-folder.ts";
import { registerSetCustomAppsFolder } from "./set-custom-apps-folder.ts";

/** Handles the requests on the folder that new apps go into. */
export function registerCustomAppsFolderHandlers(shell: FolderPicker): void {
  registerGetCustomAppsFolder();
  registerSelectCustomAppsFolder(shell);
  registerSetCustomAppsFolder();
}
