import { registerCopyPaths } from "./copy-paths.ts";
import { registerCreateFile } from "./create-file.ts";
import { registerCreateFolder } from "./create-folder.ts";
import { registerDeletePaths } from "./delete-paths.ts";
import { registerImportExternalFiles } from "./import-external-files.ts";
import { registerMovePaths } from "./move-paths.ts";

/** Handles the requests by which a user manages the files of a project. */
export function registerFileManagerHandlers(): void {
  registerImportExternalFiles();
  registerCreateFile();
  registerCreateFolder();
  registerDeletePaths();
  registerCopyPaths();
  registerMovePaths();
}
