/*
 * Serves the steps of an import, from the folder picker to the finished app. The picker yields a
 * path and a name to suggest, further requests report on the folder and on the name, and the last
 * one imports and then announces which lists have changed. The handlers share no state: each
 * request brings the path or name it asks about.
 */
import { existsSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { basename, join } from "node:path";
import { importContracts } from "#bridge/contracts/import.ts";
import { projectLists } from "#bridge/contracts/scopes.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { normalizeAppName } from "#bridge/shared/app-names.ts";
import { findPartOfRepository, findRepositoryAround } from "../files/part-of-repository.ts";
import { listIgnored } from "../folders/copy-project.ts";
import { findSourceFolder, importProject } from "../import-project.ts";
import { isAppNameTaken } from "../new-app-place.ts";
import { type FolderPicker, pickFolder } from "../pick-folder.ts";

/** Handles the requests by which an existing project becomes an app. */
export function registerImportHandlers(shell: FolderPicker): void {
  registerContractHandler(systemContracts.selectAppFolder, async (event) => {
    const path = await pickFolder(shell, event, { title: "Select App Folder to Import" });
    // A null or empty path is handed on as the name too, because basename runs only on a path with
    // text; /home/me/shop gives the name shop.
    return { path, name: path && basename(path) };
  });

  registerContractHandler(importContracts.checkFolder, async (_event, { path }) => {
    // Resolves symbolic links first, so that both lookups below get the same real location. A
    // folder that doesn't exist rejects here.
    const folder = await realpath(await findSourceFolder(path));
    return {
      ignored: await listIgnored(folder, await findPartOfRepository(folder)),
      repositoryAround: findRepositoryAround(folder),
    };
  });

  // Tells whether a project says by which rules the model shall work on it.
  registerContractHandler(importContracts.checkAiRules, (_event, { path }) => ({
    exists: existsSync(join(path, "AI_RULES.md")),
  }));

  // Serves the contract of this name in the table of apps, too.
  registerContractHandler(importContracts.checkAppName, (_event, { appName }) => ({
    exists: isAppNameTaken(normalizeAppName(appName)),
  }));

  registerContractHandler(importContracts.importApp, async ({ sender }, request) => {
    const imported = await importProject(request);
    // Reached only when the import has succeeded; a rejected import publishes nothing.
    publishInvalidations([...projectLists, { family: "chats" }], sender);
    return imported;
  });
}
