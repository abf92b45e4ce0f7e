import { hasVersions } from "#host/apps/app-records.ts";
import { type FolderOperation, workInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { AppDatabase } from "./app-database.ts";
import { leavePreviewIfOnBranch } from "./checkout-version.ts";

const log = createLogger("version_handlers");

/**
 * After an operation that did not reach its end, returns the branch that the app is on; null while it
 * is at an earlier version, and for a chat project, which has none. Git itself does each step as a
 * whole, or not at all. Never fails.
 */
export async function recoverRepository(appId: number): Promise<string | null> {
  const request: FolderOperation = {
    operation: "recover-repository",
    resources: ["provider", "repository", "runtime-config"],
    allowDuringDeletion: true,
  };
  try {
    return await workInFolder(appId, request, async (path, app) => {
      const database = AppDatabase.of(app);
      if (database) await leavePreviewIfOnBranch(path, database);
      return hasVersions(appId, path) ? await gitCurrentBranch({ path }) : null;
    });
  } catch (error) {
    log.error(`Failed to inspect the repository of app ${appId}:`, error);
    return null;
  }
}
