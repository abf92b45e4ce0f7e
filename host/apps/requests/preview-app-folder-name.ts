/*
 * Previews a folder name by normalizing the given name, turning it into a slug and asking for a
 * folder name based on that.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { normalizeAppName, slugifyAppName } from "#bridge/shared/app-names.ts";
import { findApp } from "../app-records.ts";
import { allocateAppFolderName, resolveFolderName } from "../names.ts";

/** Tells which folder an app would get for a name, and changes nothing. */
export function registerPreviewAppFolderName(): void {
  registerContractHandler(appContracts.previewAppFolderName, (_event, { name, appId }) => {
    const slug = slugifyAppName(normalizeAppName(name));
    const app = appId === undefined ? undefined : findApp(appId);
    // Stays undefined without an app id or for an unknown one; otherwise candidates are resolved
    // in relation to the existing app.
    const resolveCandidate = app && ((candidate: string) => resolveFolderName(app, candidate));
    return {
      folderName: allocateAppFolderName(slug, { excludeAppId: appId, resolveCandidate }),
    };
  });
}
