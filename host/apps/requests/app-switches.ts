/*
 * Switches an app's favourite mark and its testing on or off, and replies with the value that is
 * then stored. Both requests share one helper that updates the row as a coordinated metadata
 * operation and returns it.
 */
import { eq, not } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { externalError, notFoundError } from "#bridge/shared/errors.ts";
import { apps, db } from "#host/core/database/index.ts";
import { appOperationCoordinator } from "../operation-coordinator.ts";

/** What the user switches on and off for an app. */
export function registerAppSwitches(): void {
  registerContractHandler(appContracts.addToFavorite, async (_event, { appId }) => {
    // A toggle carries no wanted value: the database flips what it holds, so two requests in a row
    // cancel out.
    const app = await store(appId, "toggle-favorite", { isFavorite: not(apps.isFavorite) });
    if (app) return { isFavorite: app.isFavorite };
    throw externalError(`Failed to toggle favorite status: App with ID ${appId} not found.`);
  });

  registerContractHandler(appContracts.setTestingEnabled, async (_event, { appId, enabled }) => {
    // This one sets the given value, so repeating the request changes nothing further.
    const app = await store(appId, "set-testing-enabled", { testingEnabled: enabled });
    if (app) return { testingEnabled: app.testingEnabled };
    throw notFoundError(`App with ID ${appId} not found.`);
  });
}

type Columns = Parameters<ReturnType<typeof db.update<typeof apps>>["set"]>[0];

/**
 * An unknown id updates no row and yields undefined, which each handler turns into its own error.
 */
const store = (appId: number, operation: string, columns: Columns) =>
  appOperationCoordinator.run({ appId, operation, resources: ["metadata"] }, () =>
    db.update(apps).set(columns).where(eq(apps.id, appId)).returning().get(),
  );
