/*
 * Connects the requests for renaming an app, moving it and choosing its folder to the functions
 * that do the work. Choosing a folder only returns a path; nothing is moved until a separate
 * request asks for it.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { moveApp } from "../move-app.ts";
import { pickFolder } from "../pick-folder.ts";
import { renameApp } from "../rename-app.ts";
import type { AppServices } from "../services.ts";

/** Handles the requests on where an app is, and what it is called. */
export function registerAppPlace(services: AppServices): void {
  registerContractHandler(appContracts.renameApp, (_event, input) => renameApp(services, input));

  registerContractHandler(appContracts.changeAppLocation, async (_event, input) => ({
    resolvedPath: await moveApp(services, input),
  }));

  registerContractHandler(appContracts.selectAppLocation, async (event, { defaultPath }) => {
    const title = "Select a folder where this app will be stored";
    const options = { title, create: true, startIn: defaultPath };
    const path = await pickFolder(services.shell, event, options);
    // The picker gives null when no folder was chosen, and the reply states this as a flag too.
    return { path, canceled: path === null };
  });
}
