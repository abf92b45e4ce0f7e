/*
 * Answers the requests to delete one app or several. An error in a single deletion reaches the
 * caller, while the bulk request turns each error into an entry of its results, so one app does
 * not keep the others from going.
 */
import { type AppDeletionResult, appContracts } from "#bridge/contracts/app.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { deleteApp } from "../delete-app.ts";
import type { AppServices } from "../services.ts";

const log = createLogger("app_handlers");

export function registerDeleteApp(services: AppServices): void {
  registerContractHandler(appContracts.deleteApp, (_event, { appId, keepProjectFiles = false }) =>
    deleteApp(services, appId, { keepProjectFiles }),
  );

  // Each app for itself. Tells which ones are gone in the order in which they went.
  registerContractHandler(appContracts.deleteApps, async (_event, input) => {
    const { appIds, keepProjectFiles = false } = input;
    const results: AppDeletionResult[] = [];
    const deleteOne = async (appId: number) => {
      try {
        await deleteApp(services, appId, { keepProjectFiles });
        results.push({ appId, success: true });
      } catch (error) {
        log.error(`Error deleting app ${appId} in bulk delete:`, error);
        results.push({ appId, success: false, error: errorMessage(error) });
      }
    };
    // All deletions start at once, and deleteOne catches its own error, so this waits for every
    // one of them. An id that is given twice can fail the second time because its first deletion
    // is still running.
    await Promise.all(appIds.map(deleteOne));
    return { results };
  });
}
