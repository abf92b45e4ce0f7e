/*
 * Creates a folder in a project along with the parents it lacks; a folder that exists already is
 * no error.
 */
import { mkdir } from "node:fs/promises";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";

export function registerCreateFolder(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.createFolder, async (_event, { appId, path }) => {
    // Nothing is staged, since git tracks files and no empty folders.
    await changeProject(appId, async ({ folder }) =>
      mkdir((await locateEntry(folder, path)).fullPath, { recursive: true }),
    );
  });
}
