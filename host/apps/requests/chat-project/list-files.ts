/*
 * Registers the listing of a chat project's files. The assertion comes first, so that no work in
 * the folder starts for another kind of project.
 */
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { assertChatProject, listChatProjectEntries } from "../../chat-project-files.ts";
import { workInFolder } from "../../work-in-folder.ts";

export function registerListFiles(): void {
  registerContractHandler(chatProjectContracts.listFiles, (_event, projectId) => {
    assertChatProject(projectId);
    return workInFolder(projectId, "list-project-files", listChatProjectEntries);
  });
}
