import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chatProjectFolder, readChatProjectFile } from "../../chat-project-files.ts";

export function registerReadFile(): void {
  registerContractHandler(chatProjectContracts.readFile, (_event, { projectId, path }) =>
    readChatProjectFile(chatProjectFolder(projectId), path),
  );
}
