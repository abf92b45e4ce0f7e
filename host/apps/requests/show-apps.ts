/*
 * Answers the requests for the list of apps and for the details of one. The list needs only the
 * database, while the details also read the app's folder and ask the cloud service for names.
 */
import { desc } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { createLogger } from "#host/base/logging.ts";
import { apps, db } from "#host/core/database/index.ts";
import { loadApp, toLocatedAppView } from "../app-records.ts";
import { listAppFiles } from "../files/list-files.ts";
import { detectAppFramework } from "../framework.ts";
import type { AppServices } from "../services.ts";

const log = createLogger("app_handlers");

export function registerShowApps({ cloud }: AppServices): void {
  registerContractHandler(appContracts.listApps, () => {
    // The id breaks ties between apps created at the same time, so the order stays stable.
    const rows = db.select().from(apps).orderBy(desc(apps.createdAt), desc(apps.id)).all();
    return {
      apps: rows.map((app) => ({
        ...toLocatedAppView(app),
        isDefaultChatProject: app.isDefaultChatProject,
      })),
    };
  });

  registerContractHandler(appContracts.getApp, async (_event, appId) => {
    const record = loadApp(appId);
    const app = toLocatedAppView(record);
    // A folder that can't be read gives an empty file list and a log entry, so the app can still
    // be shown.
    const files = await listAppFiles(app.resolvedPath, app.resolvedPath).catch((error: unknown) => {
      log.error(`Error reading files for app ${appId}:`, error);
      return [];
    });
    const frameworkType = await detectAppFramework(app.resolvedPath);
    // The looked-up names are spread last and replace fields of the same name.
    return { ...app, files, frameworkType, ...(await cloud.lookUpNames(record)) };
  });
}
