/*
 * Gathers what a window shows of one app: its record with the folder resolved, its files, its
 * framework and the names that the cloud lookup adds.
 */
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createLogger } from "#host/base/logging.ts";
import { loadApp, toLocatedAppView } from "../app-records.ts";
import { listAppFiles } from "../files/list-files.ts";
import { detectAppFramework } from "../framework.ts";
import type { AppServices } from "../services.ts";

const log = createLogger("app_handlers");

export function registerGetApp({ cloud }: AppServices): void {
  registerContractHandler(appContracts.getApp, async (_event, appId) => {
    const record = loadApp(appId);
    const app = toLocatedAppView(record);
    // If the files can't be listed, the failure is logged and the list is empty, so the app can
    // still be shown.
    const files = await listAppFiles(app.resolvedPath, app.resolvedPath).catch((error: unknown) => {
      log.error(`Error reading files for app ${appId}:`, error);
      return [];
    });
    const frameworkType = await detectAppFramework(app.resolvedPath);
    return { ...app, files, frameworkType, ...(await cloud.lookUpNames(record)) };
  });
}
