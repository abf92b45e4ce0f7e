import { dirname, isAbsolute, join } from "node:path";
import { eq } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { normalizeAppName, slugifyAppName } from "#bridge/shared/app-names.ts";
import { apps, db } from "#host/core/database/index.ts";
import { allocateAppFolderName } from "../names.ts";

/** Tells which folder an app would get for a name, and changes nothing. */
export function registerPreviewAppFolderName(): void {
  registerContractHandler(appContracts.previewAppFolderName, (_event, { name, appId }) => {
    const slug = slugifyAppName(normalizeAppName(name));
    const app = appId === undefined ? undefined : findApp(appId);
    // An app that was moved elsewhere stays there when it is renamed.
    const resolveCandidate =
      app && isAbsolute(app.path)
        ? (candidate: string) => join(dirname(app.path), candidate)
        : undefined;
    return {
      folderName: allocateAppFolderName(slug, { excludeAppId: appId, resolveCandidate }),
    };
  });
}

function findApp(id: number) {
  return db.query.apps.findFirst({ where: eq(apps.id, id) }).sync();
}
