import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { assertChatProject, writeChatProjectFile } from "../../chat-project-files.ts";
import { writeInFolder } from "../../work-in-folder.ts";

export function registerWriteFile(): void {
  registerContractHandler(
    chatProjectContracts.writeFile,
    (_event, { projectId, path, content }) => {
      assertChatProject(projectId);
      return writeInFolder(projectId, "write-project-file", (folder) =>
        writeChatProjectFile(folder, path, content),
      );
    },
  );
}
