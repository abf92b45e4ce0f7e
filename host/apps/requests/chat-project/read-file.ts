import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { assertChatProject, readChatProjectFile } from "../../chat-project-files.ts";
import { workInFolder } from "../../work-in-folder.ts";

export function registerReadFile(): void {
  registerContractHandler(chatProjectContracts.readFile, (_event, { projectId, path }) => {
    assertChatProject(projectId);
    return workInFolder(projectId, "read-project-file", (folder) =>
      readChatProjectFile(folder, path),
    );
  });
}
