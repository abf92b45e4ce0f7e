import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chatProjectFolder, listChatProjectEntries } from "../../chat-project-files.ts";

export function registerListFiles(): void {
  registerContractHandler(chatProjectContracts.listFiles, (_event, projectId) =>
    listChatProjectEntries(chatProjectFolder(projectId)),
  );
}
