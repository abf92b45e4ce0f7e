/*
 * Registers the reading of a document. The file is located first, because a link can make the app
 * that holds it, and whose folder is used, differ from the requested project.
 */
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateChatProjectFile, readChatProjectFile } from "../../chat-project-files.ts";
import { workInFolder } from "../../work-in-folder.ts";

export function registerReadFile(): void {
  registerContractHandler(chatProjectContracts.readFile, async (_event, { projectId, path }) => {
    const { appId, filePath } = await locateChatProjectFile(projectId, path);
    return workInFolder(appId, "read-project-file", (folder) =>
      readChatProjectFile(folder, filePath),
    );
  });
}
