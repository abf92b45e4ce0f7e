import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { saveEditedFile } from "../files/save-file.ts";
import type { AppServices } from "../services.ts";
import { workInFolder } from "../work-in-folder.ts";

/** Saves a file that a person has edited. */
export function registerEditAppFile({ sandboxes }: AppServices): void {
  registerContractHandler(appContracts.editAppFile, (_event, { appId, filePath, content }) =>
    workInFolder(appId, "edit-app-file", async (folder) => {
      await saveEditedFile({ appId, folder, sandboxes }, filePath, content);
      return {};
    }),
  );
}
