import { mkdir } from "node:fs/promises";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";

export function registerCreateFolder(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.createFolder, (_event, { appId, path }) =>
    changeProject(appId, async ({ folder }) => {
      await mkdir((await locateEntry(folder, path)).fullPath, { recursive: true });
    }),
  );
}
