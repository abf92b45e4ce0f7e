/*
 * Lets the user pick a folder and derives a name from its last segment; without a path, the name
 * is the same empty result as the path.
 */
import { basename } from "node:path";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { type FolderPicker, pickFolder } from "../../pick-folder.ts";

export function registerSelectAppFolder(shell: FolderPicker): void {
  registerContractHandler(systemContracts.selectAppFolder, async (event) => {
    const path = await pickFolder(shell, event, { title: "Select App Folder to Import" });
    return { path, name: path && basename(path) };
  });
}
