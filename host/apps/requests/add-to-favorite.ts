/*
 * Answers the request that flips an app's favourite flag. The flip is a single UPDATE, run by the
 * operation coordinator as work on the app's metadata, and the new flag goes back to the caller.
 */
import { eq, not } from "drizzle-orm";
import { appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { apps, db } from "#host/core/database/index.ts";
import { type AppOperationRequest, appOperationCoordinator } from "../operation-coordinator.ts";

/** Makes an app a favourite, or takes it out of them. */
export function registerAddToFavorite(): void {
  registerContractHandler(appContracts.addToFavorite, (_event, { appId }) => {
    const request: AppOperationRequest = {
      appId,
      operation: "toggle-favorite",
      resources: ["metadata"],
    };
    return appOperationCoordinator.run(request, () => {
      // The database negates the stored value itself, so no earlier read is needed, and the row
      // comes back with the value after the change: false gives true. An unknown id matches no
      // row, which leaves this undefined and leads to the error below.
      const toggled = db
        .update(apps)
        .set({ isFavorite: not(apps.isFavorite) })
        .where(eq(apps.id, appId))
        .returning({ isFavorite: apps.isFavorite })
        .get();
      if (toggled) return toggled;
      const message = `Failed to toggle favorite status: App with ID ${appId} not found.`;
      throw new VelkrinStudioError(message, ErrorKind.External);
    });
  });
}
