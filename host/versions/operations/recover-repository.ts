import { loadApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import { writeInFolder } from "#host/apps/work-in-folder.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  gitCurrentBranch,
  gitForgetForeignRules,
  gitIsAncestor,
  gitUndoInterruptedRevert,
  listUncommittedPaths,
} from "#host/git/index.ts";
import { AppDatabase } from "./app-database.ts";
import { leavePreviewIfOnBranch } from "./checkout-version.ts";
import type { RestoreRecoveryCheckpoint } from "./records.ts";

const log = createLogger("version_handlers");

export interface RecoveredRepository {
  /** Null while HEAD is detached. */
  branch: string | null;
  /** False when a restore has left the branch without its latest commits, or files half changed. */
  isSound: boolean;
}

const resettingSteps = new Set(["hard-reset", "soft-reset", "commit"]);

/**
 * Looks at a repository after an operation that did not reach its end, and takes back the resets of
 * a restore that got no further. Never fails.
 */
export async function recoverRepository(
  appId: number,
  record?: RestoreRecoveryCheckpoint,
): Promise<RecoveredRepository> {
  const request: AppOperationRequest = {
    appId,
    operation: "recover-repository",
    resources: [readResourceClaim("app-path"), "provider", "repository", "runtime-config"],
    allowDuringDeletion: true,
  };
  try {
    return await appOperationCoordinator.run(request, async () => {
      const app = loadApp(appId);
      const path = resolveAppDirectory(app);
      const database = AppDatabase.of(app);
      if (database) await leavePreviewIfOnBranch(path, database);
      const branch = await gitCurrentBranch({ path });
      const isSound = await writeInFolder(appId, request.operation, async () => {
        await gitForgetForeignRules({ path });
        return !record || recoverRestore(path, branch, record);
      });
      return { branch, isSound };
    });
  } catch (error) {
    log.error(`Failed to inspect the repository of app ${appId}:`, error);
    return { branch: null, isSound: false };
  }
}

async function recoverRestore(
  path: string,
  branch: string | null,
  record: RestoreRecoveryCheckpoint,
): Promise<boolean> {
  // Before and after the resets, each step happens as a whole or not at all.
  if ("repositoryOutcome" in record || !resettingSteps.has(record.nextStep)) return true;
  const { preRestoreBranch, preRestoreHead, targetHead } = record;
  if (branch !== preRestoreBranch || targetHead === null) return false;

  await gitUndoInterruptedRevert({ path, preRestoreHead, targetHead }).catch((error: unknown) =>
    log.error("Failed to take back an interrupted restore:", error),
  );
  return (
    (await gitIsAncestor({ path, commitHash: preRestoreHead })) &&
    (await listUncommittedPaths({ path })).length === 0
  );
}
