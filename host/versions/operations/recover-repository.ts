import { eq } from "drizzle-orm";
import { hasVersions } from "#host/apps/app-records.ts";
import { replaceFiles } from "#host/apps/changes/kept-files.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { type FolderOperation, workInFolder, writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import { apps, db } from "#host/core/database/index.ts";
import { queueErrorToast } from "#host/core/settings/error-toasts.ts";
import { gitPutBack } from "#host/git/put-back.ts";
import { gitCurrentBranch } from "#host/git/refs.ts";
import { hasMoveNote, takeHalfMoved } from "#host/git/unfinished-move.ts";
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

/**
 * Takes apps that a power failure has left between two versions back to the one that they had: else the next answer
 * would commit the mixture. Belongs into the start.
 */
export async function leaveHalfVersions(): Promise<void> {
  const rows = db.select().from(apps).where(eq(apps.type, "app")).all();
  for (const { id } of rows.filter((app) => hasMoveNote(resolveAppDirectory(app))))
    await writeInFolder(id, "leave-half-version", async (path) => {
      const files = await takeHalfMoved(path);
      if (files.length === 0) return;
      const { warning = "" } = await replaceFiles(path, ({ keepFiles }) =>
        gitPutBack({ path, files, keepFiles }),
      );
      const message = `The computer went off while the app's files were replaced by those of another version. They are as before again. ${warning}`;
      queueErrorToast({ message });
    }).catch((error: unknown) => log.error(`App ${id} may be between two versions:`, error));
}
