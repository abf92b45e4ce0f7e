/*
 * Handles listing an app's pictures, finding the newest picture for several apps, and saving one.
 * The two lists share listScreenshots, so a thumbnail has the same address as the first picture in
 * the full list. Saving checks the data URL before anything is decoded or written.
 */
import { appContracts, maxScreenshotLength } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { findApp, loadApp } from "../app-records.ts";
import { isCommitHash, listScreenshots, saveScreenshot } from "../screenshots.ts";
import { workInFolder } from "../work-in-folder.ts";

const log = createLogger("app_handlers");

/** Handles the requests on the pictures of an app, each as it looks at one commit. */
export function registerScreenshots(): void {
  registerContractHandler(appContracts.listAppScreenshots, async (_event, { appId }) => ({
    screenshots: await listScreenshots(loadApp(appId)),
  }));

  // The newest picture of each app, in the order of the request.
  registerContractHandler(appContracts.listAppThumbnails, async (_event, { appIds }) => {
    const thumbnails = appIds.map(async (appId) => {
      // An app that isn't found gets null, so one outdated id doesn't spoil the answer for the
      // others.
      const app = findApp(appId);
      // Taking the first entry relies on listScreenshots putting the newest picture first.
      const [newest] = app ? await listScreenshots(app) : [];
      return { appId, thumbnailUrl: newest?.url ?? null };
    });
    // The results keep the order of the ids, whichever app is read first.
    return { thumbnails: await Promise.all(thumbnails) };
  });

  registerContractHandler(appContracts.saveAppScreenshot, async (_event, input) => {
    const { appId, dataUrl, commitHash } = input;
    // Without a match the empty array leaves the prefix undefined; with one, it is the whole
    // matched text and not just the image type.
    const [prefix] = /^data:image\/(png|jpeg|jpg|webp);base64,/.exec(dataUrl) ?? [];
    if (prefix === undefined) throw validationError("Invalid screenshot data URL format");
    if (dataUrl.length > maxScreenshotLength)
      throw validationError("Screenshot data URL exceeds maximum allowed size");
    // Nothing is written for a malformed hash, but the caller sees no failure, only the log does.
    if (!isCommitHash(commitHash)) {
      log.warn(`Skipping screenshot save for app ${appId}: unexpected commit hash format`);
      return;
    }
    const image = Buffer.from(dataUrl.slice(prefix.length), "base64");
    await workInFolder(
      appId,
      { operation: "save-app-screenshot", resources: ["media"] },
      (folder) => saveScreenshot(folder, { commitHash, image }),
    );
  });
}
