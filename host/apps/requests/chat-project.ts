/*
 * Connects the requests on chat projects with the functions that do the work. Listing a project
 * and changing its folder first assert that it is a chat project. Reading and writing first locate
 * the file and then work in the folder of the app that holds it. Picking a folder stores nothing;
 * that takes a setDirectory request.
 */
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp, updateApp } from "../app-records.ts";
import {
  assertChatProject,
  listChatProjectEntries,
  locateChatProjectFile,
  readChatProjectFile,
  writeChatProjectFile,
} from "../chat-project-files.ts";
import { checkedDirectory } from "../checked-directory.ts";
import { ownFolderOf, placeOfChatProject } from "../names.ts";
import { type FolderPicker, pickFolder } from "../pick-folder.ts";
import { workInFolder, writeInFolder } from "../work-in-folder.ts";

/** Handles the requests on the folders of projects that consist of chats and documents. */
export function registerChatProjectHandlers(shell: FolderPicker): void {
  const { listFiles, pickDirectory, setDirectory, readFile, writeFile } = chatProjectContracts;

  registerContractHandler(listFiles, (_event, projectId) => {
    assertChatProject(projectId);
    return workInFolder(projectId, "list-project-files", listChatProjectEntries);
  });

  registerContractHandler(pickDirectory, async (event) => {
    const path = await pickFolder(shell, event, {
      title: "Select chat project directory",
      message: "Choose a folder for this codeless project to read and write Markdown documents.",
      create: true,
    });
    // No path means that the user has closed the dialog without a choice.
    return { path, canceled: path === null };
  });

  // The files stay where they are, so without a chosen folder the project returns to its own.
  registerContractHandler(setDirectory, (_event, { projectId, directory }) => {
    assertChatProject(projectId);
    const own = ownFolderOf(loadApp(projectId));
    // Null skips the check and means the project's own folder. For any other value the check
    // throws on a relative path or a file, before the record is changed.
    const chosen = directory === null ? null : checkedDirectory(directory);
    updateApp(projectId, placeOfChatProject(own, chosen));
  });

  registerContractHandler(readFile, async (_event, { projectId, path }) => {
    // The appId can differ from projectId, since a link may lead to a file of another project; the
    // work must run in that one's folder.
    const { appId, filePath } = await locateChatProjectFile(projectId, path);
    return workInFolder(appId, "read-project-file", (folder) =>
      readChatProjectFile(folder, filePath),
    );
  });

  registerContractHandler(writeFile, async (_event, { projectId, path, content }) => {
    const { appId, filePath } = await locateChatProjectFile(projectId, path);
    return writeInFolder(appId, "write-project-file", (folder) =>
      writeChatProjectFile({ appId, folder }, filePath, content),
    );
  });
}
