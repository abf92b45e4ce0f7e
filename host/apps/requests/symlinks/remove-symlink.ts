import { lstatSync } from "node:fs";
import { rm } from "node:fs/promises";
import { symlinkContracts } from "#bridge/contracts/symlink.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { resolveExistingAppEntry } from "#host/base/safe-paths.ts";
import { projectFolder } from "./project-folder.ts";

const log = createLogger("symlink_handlers");

/** Removes a link, and never what it leads to. */
export function registerRemoveSymlink(): void {
  registerContractHandler(symlinkContracts.remove, async (_event, { appId, path }) => {
    const { relativePath, fullPath } = await resolveExistingAppEntry(projectFolder(appId), path);
    if (!lstatSync(fullPath, { throwIfNoEntry: false })?.isSymbolicLink())
      throw new VelkrinStudioError(`Not a symlink: ${path}`, ErrorKind.Validation);
    await rm(fullPath);
    log.info(`Removed link ${relativePath} of project ${appId}`);
  });
}
