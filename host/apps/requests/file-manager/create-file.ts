import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { writeProjectFile } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";

export function registerCreateFile(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.createFile, (_event, { appId, path }) =>
    changeProject(appId, async ({ folder, stage }) => {
      await stage((await writeProjectFile(folder, path, "", { onlyNew: true })).relativePath);
    }),
  );
}
