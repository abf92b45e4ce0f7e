/*
 * Stores single fields of an app in its database row. The two switches go through one helper,
 * which runs the update as a coordinated operation on the app's metadata and hands back the
 * changed row. The commands are trimmed and checked first, then written together.
 */
import { eq, not } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError, notFoundError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { apps, db } from "#host/core/database/index.ts";
import { loadApp, updateApp } from "../app-records.ts";
import { appOperationCoordinator } from "../operation-coordinator.ts";

const log = createLogger("app_handlers");

/** Handles the requests by which the user sets single fields of an app. */
export function registerAppFields(): void {
  registerContractHandler(appContracts.addToFavorite, async (_event, { appId }) => {
    // The database negates the column within the update itself, so no value read earlier can be
    // out of date.
    const app = await store(appId, "toggle-favorite", { isFavorite: not(apps.isFavorite) });
    if (app) return { isFavorite: app.isFavorite };
    // No row came back, which means that no app has this id.
    throw externalError(`Failed to toggle favorite status: App with ID ${appId} not found.`);
  });

  registerContractHandler(appContracts.setTestingEnabled, async (_event, { appId, enabled }) => {
    const app = await store(appId, "set-testing-enabled", { testingEnabled: enabled });
    if (app) return { testingEnabled: app.testingEnabled };
    throw notFoundError(`App with ID ${appId} not found.`);
  });

  // How the app is installed and started; without commands the usual ones apply.
  registerContractHandler(appContracts.updateAppCommands, (_event, { appId, ...input }) => {
    loadApp(appId);
    // A missing, null or blank command becomes null, which stands for the usual one.
    const installCommand = input.installCommand?.trim() || null;
    const startCommand = input.startCommand?.trim() || null;
    const previewUrl = input.previewUrl?.trim() || null;
    // Both or neither: "npm i" with " " gives false and true here and is refused, while two nulls
    // pass.
    if ((installCommand === null) !== (startCommand === null))
      throw new Error("Both install and start commands are required when customizing");
    if (previewUrl !== null && !/^https?:\/\//.test(previewUrl))
      throw new Error("Preview URL must be an absolute http:// or https:// URL");
    // All three columns are written each time, so leaving out the preview address clears a stored
    // one.
    updateApp(appId, { installCommand, startCommand, previewUrl });
    log.info(`Updated commands for app ${appId}`);
  });
}

/**
 * Taken from what set() accepts for this table, so an SQL expression such as not(...) fits as well
 * as a plain value.
 */
type Columns = Parameters<ReturnType<typeof db.update<typeof apps>>["set"]>[0];

/**
 * Gives the row as it is after the update, or undefined when the id matches none.
 */
const store = (appId: number, operation: string, columns: Columns) =>
  appOperationCoordinator.run({ appId, operation, resources: ["metadata"] }, () =>
    db.update(apps).set(columns).where(eq(apps.id, appId)).returning().get(),
  );
