/*
 * Answers the request to switch testing on or off for an app. The update runs through the
 * operation coordinator as work on the app's metadata, and the answer is the value read back from
 * the row.
 */
import { eq } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { apps, db } from "#host/core/database/index.ts";
import { type AppOperationRequest, appOperationCoordinator } from "../operation-coordinator.ts";

export function registerSetTestingEnabled(): void {
  registerContractHandler(appContracts.setTestingEnabled, (_event, { appId, enabled }) => {
    const request: AppOperationRequest = {
      appId,
      operation: "set-testing-enabled",
      resources: ["metadata"],
    };
    return appOperationCoordinator.run(request, () => {
      const stored = db
        .update(apps)
        .set({ testingEnabled: enabled })
        .where(eq(apps.id, appId))
        .returning({ testingEnabled: apps.testingEnabled })
        .get();
      // The update returns no row when the id matches no app, which is how a missing app is
      // noticed without a query beforehand.
      if (stored) return stored;
      throw new VelkrinStudioError(`App with ID ${appId} not found.`, ErrorKind.NotFound);
    });
  });
}
