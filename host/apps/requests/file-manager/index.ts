/*
 * Wires up the requests that change a project's files. One project changer is built from
 * tellRunningApp and handed to each registration, so the changes share one route: work in the
 * folder, keep what is replaced, then tell the running app. Creating a file also needs
 * newFileContent.
 */
import type { AppServices } from "../../services.ts";
import { registerCopyPaths } from "./copy-paths.ts";
import { registerCreateFile } from "./create-file.ts";
import { registerCreateFolder } from "./create-folder.ts";
import { registerDeletePaths } from "./delete-paths.ts";
import { registerImportExternalFiles } from "./import-external-files.ts";
import { registerMovePaths } from "./move-paths.ts";
import { createProjectChanger } from "./project.ts";

/** Handles the requests by which a user manages the files of a project. */
export function registerFileManagerHandlers({
  tellRunningApp,
  newFileContent,
}: Pick<AppServices, "tellRunningApp" | "newFileContent">): void {
  const changeProject = createProjectChanger(tellRunningApp);
  registerImportExternalFiles(changeProject);
  registerCreateFile(changeProject, newFileContent);
  registerCreateFolder(changeProject);
  registerDeletePaths(changeProject);
  registerCopyPaths(changeProject);
  registerMovePaths(changeProject);
}
