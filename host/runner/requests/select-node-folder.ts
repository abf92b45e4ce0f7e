/*
 * Lets the user pick a folder and answers with the place in it where the Node.js executable was
 * found.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { type FolderPicker, pickFolder } from "#host/apps/pick-folder.ts";
import { nodeExecutableName } from "../node/installation.ts";

export function registerSelectNodeFolder(shell: FolderPicker): void {
  registerContractHandler(systemContracts.selectNodeFolder, async (event) => {
    const selectedPath = await pickFolder(shell, event, {
      title: "Select Node.js Installation Folder",
      message: "Select the folder where Node.js is installed",
    });
    // A picked folder without the executable also gives a null path, but with canceled false, so
    // callers can tell the two apart.
    if (selectedPath === null) return { path: null, canceled: true, selectedPath };
    // The folder itself comes before its bin: for /opt/node with the executable only in
    // /opt/node/bin, the path is /opt/node/bin.
    const path = [selectedPath, join(selectedPath, "bin")].find((folder) =>
      existsSync(join(folder, nodeExecutableName)),
    );
    return { path: path ?? null, canceled: false, selectedPath };
  });
}
