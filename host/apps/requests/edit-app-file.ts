/*
 * Saves an edited file in the project it really belongs to, then has the change deployed. The
 * whole sequence runs as work in that project's folder.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { loadApp } from "../app-records.ts";
import { locateAll } from "../changes/write-for-turn.ts";
import { followProjectLink } from "../files/linked-file.ts";
import { saveEditedFile } from "../files/save-file.ts";
import type { AppServices } from "../services.ts";
import { workInFolder, writeInFolder } from "../work-in-folder.ts";

/** Saves a file that a person has edited. */
export function registerEditAppFile({ tellRunningApp, cloud }: AppServices): void {
  registerContractHandler(appContracts.editAppFile, async (_event, input) => {
    // A link may lead to another project, so from here on the app id and path returned count, not
    // those of the input.
    const { appId, filePath } = await followProjectLink(input);
    return workInFolder(appId, "edit-app-file", async () => {
      const app = loadApp(appId);
      await cloud.markDatabaseBeforeChange(app);
      const { isNew, version, warning } = await writeInFolder(
        appId,
        "edit-app-file",
        (folder) => saveEditedFile({ appId, folder, tellRunningApp }, { ...input, path: filePath }),
        (folder) => locateAll(folder, [filePath]),
      );
      // The path goes out with forward slashes: "src\a.ts" becomes "src/a.ts". A failure comes
      // back as a value and joins the warning, so the file counts as saved all the same.
      const failure = await cloud.deploySavedFile(app, filePath.replaceAll("\\", "/"), isNew);
      const warnings = [warning, failure].filter(Boolean).join("\n");
      return { isNew, version, ...(warnings && { warning: warnings }) };
    });
  });
}
