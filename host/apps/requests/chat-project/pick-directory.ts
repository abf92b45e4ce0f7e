/*
 * Registers the request that lets the user pick a folder. It answers the path, or null together
 * with canceled, and leaves the project unchanged until a directory is set.
 */
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { type FolderPicker, pickFolder } from "../../pick-folder.ts";

export function registerPickDirectory(shell: FolderPicker): void {
  registerContractHandler(chatProjectContracts.pickDirectory, async (event) => {
    const path = await pickFolder(shell, event, {
      title: "Select chat project directory",
      message: "Choose a folder for this codeless project to read and write Markdown documents.",
      create: true,
    });
    return { path, canceled: path === null };
  });
}
