/*
 * Tells whether a path in a project is a link and, if so, where it finally leads.
 */
import { lstatSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { symlinkContracts } from "#bridge/contracts/symlink.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import { projectFolder } from "./project-folder.ts";

export function registerGetEntryInfo(): void {
  registerContractHandler(symlinkContracts.getEntryInfo, async (_event, { appId, path }) => {
    const { fullPath } = await locateEntry(projectFolder(appId), path, {
      followFinalSymlink: false,
    });
    // `lstatSync` looks at the link itself; a missing entry gives undefined, and so false.
    const isSymlink = lstatSync(fullPath, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
    // For a broken link `realpath` rejects, which becomes a null target.
    return { isSymlink, linkTarget: isSymlink ? await realpath(fullPath).catch(() => null) : null };
  });
}
