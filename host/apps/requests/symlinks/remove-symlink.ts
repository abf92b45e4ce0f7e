/*
 * Locates an entry in a project's folder, makes sure that it is a link, and only then removes it.
 */
import { lstatSync } from "node:fs";
import { symlinkContracts } from "#bridge/contracts/symlink.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { locateEntry, removeProjectEntry } from "#host/base/project-folder.ts";
import { projectFolder } from "./project-folder.ts";

const log = createLogger("symlink_handlers");

/** Removes a link, and never what it leads to. */
export function registerRemoveSymlink(): void {
  registerContractHandler(symlinkContracts.remove, async (_event, { appId, path }) => {
    const folder = projectFolder(appId);
    // Following the last part would yield the link's target, and the check below would then judge
    // the wrong entry.
    const { relativePath, fullPath } = await locateEntry(folder, path, {
      followFinalSymlink: false,
    });
    // A missing entry is refused with the same message as a plain file.
    if (!lstatSync(fullPath, { throwIfNoEntry: false })?.isSymbolicLink())
      throw validationError(`Not a symlink: ${path}`);
    await removeProjectEntry(folder, relativePath);
    log.info(`Removed link ${relativePath} of project ${appId}`);
  });
}
