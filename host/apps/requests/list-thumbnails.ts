import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { findApp } from "../app-records.ts";
import { listScreenshots } from "../screenshots.ts";

/** Returns the newest picture of each app, in the order of the request. */
export function registerListThumbnails(): void {
  registerContractHandler(appContracts.listAppThumbnails, async (_event, { appIds }) => {
    const thumbnails = appIds.map(async (appId) => {
      const app = findApp(appId);
      const [newest] = app ? await listScreenshots(app) : [];
      return { appId, thumbnailUrl: newest?.url ?? null };
    });
    return { thumbnails: await Promise.all(thumbnails) };
  });
}
