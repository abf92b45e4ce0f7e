/*
 * Lets the user pick a folder for new apps and answers with it, without storing it. The caller has
 * to tell two empty answers apart by the canceled flag.
 */
import { isAbsolute } from "node:path";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { isWritableDirectory } from "#host/core/folders.ts";
import { type FolderPicker, pickFolder } from "../../pick-folder.ts";

/** A folder that can't hold apps is answered as none, though the user did not cancel. */
export function registerSelectCustomAppsFolder(shell: FolderPicker): void {
  registerContractHandler(systemContracts.selectCustomAppsFolder, async (event) => {
    const path = await pickFolder(shell, event, {
      title: "Select Custom Apps Folder",
      message: "Select the folder where Velkrin Studio apps should be stored",
    });
    if (path === null) return { path, canceled: true };
    // For a folder that was deleted after the choice, the answer is a null path with canceled
    // false.
    const isUsable = isAbsolute(path) && isWritableDirectory(path);
    return { path: isUsable ? path : null, canceled: false };
  });
}
