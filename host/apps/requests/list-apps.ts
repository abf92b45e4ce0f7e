/*
 * Lists the apps, newest first, each as a located view with its default chat flag added.
 */
import { desc } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { apps, db } from "#host/core/database/index.ts";
import { toLocatedAppView } from "../app-records.ts";

export function registerListApps(): void {
  registerContractHandler(appContracts.listApps, () => {
    // Apps with the same creation time are ordered by descending id, which keeps the order stable.
    const rows = db.select().from(apps).orderBy(desc(apps.createdAt), desc(apps.id)).all();
    return {
      apps: rows.map((app) => ({
        ...toLocatedAppView(app),
        isDefaultChatProject: app.isDefaultChatProject,
      })),
    };
  });
}
