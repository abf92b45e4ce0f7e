/*
 * Answers the request to read one file of an app. The input first goes through followProjectLink,
 * and the app and path it gives back decide which folder is read.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { folderOfApp } from "../app-records.ts";
import { readFileToOpen } from "../files/bounded-reader.ts";
import { followProjectLink } from "../files/linked-file.ts";
import { safeJoin } from "#host/base/safe-paths.ts";

const log = createLogger("app_handlers");

export function registerReadAppFile(): void {
  registerContractHandler(appContracts.readAppFile, async (_event, input) => {
    const { appId, filePath } = await followProjectLink(input);
    const rootPath = folderOfApp(appId);
    // The joined path is the one to read, while displayPath keeps the relative form.
    const file = { rootPath, filePath: safeJoin(rootPath, filePath), displayPath: filePath };
    try {
      return await readFileToOpen(file);
    } catch (error) {
      // The program's own errors pass unchanged; others, such as a failed system call, are logged
      // and wrapped.
      if (error instanceof VelkrinStudioError) throw error;
      log.error(`Error reading file ${filePath} for app ${appId}:`, error);
      throw externalError("Failed to read file", error);
    }
  });
}
