import type { FolderPicker } from "../../pick-folder.ts";
import { registerListFiles } from "./list-files.ts";
import { registerPickDirectory } from "./pick-directory.ts";
import { registerReadFile } from "./read-file.ts";
import { registerSetDirectory } from "./set-directory.ts";
import { registerWriteFile } from "./write-file.ts";

/** Handles the requests on the folders of projects that consist of chats and documents. */
export function registerChatProjectHandlers(shell: FolderPicker): void {
  registerListFiles();
  registerPickDirectory(shell);
  registerSetDirectory();
  registerReadFile();
  registerWriteFile();
}
