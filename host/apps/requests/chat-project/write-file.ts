/*
 * Registers the writing of a document. Locating the file yields the app that really holds it, and
 * the write then runs through writeInFolder for that app, not for the requested project.
 */
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateChatProjectFile, writeChatProjectFile } from "../../chat-project-files.ts";
import { writeInFolder } from "../../work-in-folder.ts";

export function registerWriteFile(): void {
  registerContractHandler(
    chatProjectContracts.writeFile,
    async (_event, { projectId, path, content }) => {
      const { appId, filePath } = await locateChatProjectFile(projectId, path);
      return writeInFolder(appId, "write-project-file", (folder) =>
        writeChatProjectFile(folder, filePath, content),
      );
    },
  );
}
