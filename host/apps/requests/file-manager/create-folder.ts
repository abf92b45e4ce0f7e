import { mkdir } from "node:fs/promises";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "../../files/locate-entry.ts";
import { openProject } from "./project.ts";

export function registerCreateFolder(): void {
  registerContractHandler(fileManagerContracts.createFolder, async (_event, { appId, path }) => {
    const { folder } = openProject(appId);
    await mkdir((await locateEntry(folder, path)).fullPath, { recursive: true });
  });
}
