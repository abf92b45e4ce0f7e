/*
 * Registers the handler that creates a chat project from a name and a directory, and answers with
 * its app id.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createChatProject } from "../create-chat-project.ts";

export function registerCreateChatProject(): void {
  registerContractHandler(appContracts.createChatProject, (_event, { name, directory }) => ({
    appId: createChatProject(name, directory),
  }));
}
