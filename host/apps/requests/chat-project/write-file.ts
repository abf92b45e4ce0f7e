import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chatProjectFolder, writeChatProjectFile } from "../../chat-project-files.ts";

export function registerWriteFile(): void {
  registerContractHandler(chatProjectContracts.writeFile, (_event, { projectId, path, content }) =>
    writeChatProjectFile(chatProjectFolder(projectId), path, content),
  );
}
