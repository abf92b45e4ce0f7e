/*
 * Creates a file in a project with the initial content that newFileContent yields for its path,
 * then stages it.
 */
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { writeProjectFile } from "#host/base/project-folder.ts";
import type { AppServices } from "../../services.ts";
import type { ChangeProject } from "./project.ts";

export function registerCreateFile(
  changeProject: ChangeProject,
  newFileContent: AppServices["newFileContent"],
): void {
  registerContractHandler(fileManagerContracts.createFile, async (_event, { appId, path }) => {
    // The content is made before the change begins, so a failure here leaves the project as it
    // was.
    const content = await newFileContent(path);
    await changeProject(appId, async ({ folder, stage }) => {
      await stage((await writeProjectFile(folder, path, content, { onlyNew: true })).relativePath);
    });
  });
}
