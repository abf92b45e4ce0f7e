import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitService } from "#host/git/index.ts";
import { locateEntry } from "../files/locate-entry.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import type { AppServices } from "../services.ts";
import { workInFolder } from "../work-in-folder.ts";

const log = createLogger("app_handlers");

/** Saves a file that a person has edited. */
export function registerEditAppFile({ sandboxes }: AppServices): void {
  registerContractHandler(appContracts.editAppFile, (_event, { appId, filePath, content }) =>
    workInFolder(appId, "edit-app-file", async (folder) => {
      const { relativePath, fullPath } = await locateEntry(folder, filePath);
      try {
        await mkdir(dirname(fullPath), { recursive: true });
        await writeWholeFile(fullPath, content);
        if (existsSync(join(folder, ".git")))
          await gitService.stageFile({ path: folder, filepath: relativePath });
      } catch (error) {
        log.error(`Error writing file ${filePath} for app ${appId}:`, error);
        const message = `Failed to write file: ${errorMessage(error)}`;
        throw new VelkrinStudioError(message, ErrorKind.External, { cause: error });
      }
      sandboxes.scheduleCloudSandboxSync({ appId, changedPaths: [relativePath] });
      return {};
    }),
  );
}
