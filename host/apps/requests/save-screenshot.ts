/*
 * Answers the request to save a screenshot: the data URL is checked and decoded, then written
 * while the app's media are claimed through workInFolder.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { validationError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { isCommitHash, saveScreenshot } from "../screenshots.ts";
import { workInFolder } from "../work-in-folder.ts";

const log = createLogger("app_handlers");

const maxUrlLength = 5 * 1024 * 1024;

/** Keeps a picture of an app as it looks at one commit. */
export function registerSaveScreenshot(): void {
  registerContractHandler(appContracts.saveAppScreenshot, async (_event, input) => {
    const { appId, dataUrl, commitHash } = input;
    // The first element is the whole match, so its length marks where the data begins: 22
    // characters for "data:image/png;base64,".
    const [prefix] = /^data:image\/(png|jpeg|jpg|webp);base64,/.exec(dataUrl) ?? [];
    if (prefix === undefined) throw validationError("Invalid screenshot data URL format");
    // The limit counts characters of the URL; base64 turns 3 bytes into 4 characters, so an image
    // has just under 3,932,160 bytes.
    if (dataUrl.length > maxUrlLength)
      throw validationError("Screenshot data URL exceeds maximum allowed size");
    // A malformed hash is no error to the caller: the request succeeds without saving.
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
