// Tests and recordings run against a temporary copy of the app's branch. The app's row tracks it,
// so that after a crash the next start points `.env.local` back and deletes the copy.
import { isNotNull } from "drizzle-orm";
import { externalError, preconditionError } from "#bridge/shared/errors.ts";
import {
  cleanupOnlyBranchPrefix,
  findApp,
  isOnTestBranch,
  updateApp,
} from "#host/apps/app-records.ts";
import { detectAppFramework } from "#host/apps/framework.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { type NeonBranch } from "../app-links.ts";
import { withRollback } from "../rollback.ts";
import { ensureNeonAuth } from "./auth.ts";
import { branchTypeOfBranch, deleteNeonBranch, getNeonConnectionUri } from "./branches.ts";
import { getNeonClient } from "./client.ts";
import { appUsesNeonAuth, ensureNeonAuthCookieSecret } from "./cookie-secrets.ts";
import { writeNeonEnvVars } from "./env-vars.ts";
import { retryOnLocked } from "./retry.ts";

const logger = createLogger("neon_test_branch");

/**
 * What a run needs to use the copy. The two auth fields are either both set, for an app that uses
 * Neon Auth, or both absent.
 */
export interface NeonTestBranch {
  branchId: string;
  databaseUrl: string;
  neonAuthBaseUrl?: string;
  cookieSecret?: string;
}

/**
 * The stored id may carry the prefix, but Neon knows the branch only without it. An id without the
 * prefix passes through unchanged.
 */
const stripCleanupOnlyPrefix = (stored: string) => stored.replace(cleanupOnlyBranchPrefix, "");

/**
 * The branch the app works on outside of tests: the active one, else development, else preview.
 * With no active branch and "br-dev" for development, the result is "br-dev". The tracked test
 * branch is never considered, so a copy can't become the parent of the next one.
 */
function realBranchOf(app: AppRecord): NeonBranch | undefined {
  const branchId = app.neonActiveBranchId ?? app.neonDevelopmentBranchId ?? app.neonPreviewBranchId;
  return app.neonProjectId && branchId ? { projectId: app.neonProjectId, branchId } : undefined;
}

/**
 * Makes the copy in an order that keeps it traceable: the previous copy goes first, then the new
 * one is created, and its id is stored before the steps that may still fail.
 */
export async function createNeonTestBranch(app: AppRecord): Promise<NeonTestBranch> {
  if (!app.neonProjectId)
    throw preconditionError(`App ${app.id} is not connected to a Neon project.`);
  const parent = realBranchOf(app);
  if (!parent)
    throw preconditionError(`App ${app.id} has no Neon branch to base a test branch on.`);
  // The app's record has room for one test branch, so storing a new id over an undeleted one would
  // lose track of the old branch.
  if (!(await deleteNeonTestBranch(app))) {
    throw externalError(
      `Couldn't clean up the previous Neon test branch for app ${app.id}. Skipping this run to avoid leaking a branch; it will be retried on the next launch.`,
    );
  }

  const client = await getNeonClient();
  // The time in the name keeps runs of the same app apart: app 7 at 1700000000000 gets
  // `velkrin-studio-test-7-1700000000000`.
  const name = `velkrin-studio-test-${app.id}-${Date.now()}`;
  const created = await retryOnLocked(
    () => client.createBranch(name, parent),
    `Create test branch for app ${app.id}`,
  );
  const branchId = created.branch?.id;
  const databaseUrl = created.connection_uris?.[0]?.connection_uri;
  return withRollback(async (rollback) => {
    // The id is handled before the check for the connection string, so that a branch returned
    // without one is still tracked and deleted.
    if (branchId) {
      // Registered before the record is updated, so that a failing update is covered too. `app`
      // was read before this branch existed, so the deletion needs a copy of it with the new id.
      rollback.add(`delete test branch ${branchId}`, () =>
        deleteNeonTestBranch({ ...app, neonTestBranchId: branchId }),
      );
      updateApp(app.id, { neonTestBranchId: branchId });
    }
    if (!branchId || !databaseUrl)
      throw externalError("Neon did not return a connection string for the test branch.");
    // Yields false for an app without Neon Auth, and spreading false into the result adds no
    // fields.
    const auth = (await appUsesNeonAuth(app)) && (await isolateAuth(app, { ...parent, branchId }));
    logger.info(`Created test branch ${branchId} (parent ${parent.branchId}) for app ${app.id}`);
    return { branchId, databaseUrl, ...auth };
  });
}

/**
 * Gives the copy its own Neon Auth. Without it the creation fails, rather than handing out a test
 * branch that lacks the auth address the app expects.
 */
async function isolateAuth(app: AppRecord, branch: NeonBranch) {
  // The catch logs and yields undefined, so a failed activation and an empty answer meet in the
  // same check below.
  const neonAuthBaseUrl = await ensureNeonAuth(branch).catch((error: unknown) => {
    logger.warn(`Neon Auth could not be activated on test branch ${branch.branchId}:`, error);
  });
  if (!neonAuthBaseUrl)
    throw externalError("Couldn't set up isolated Neon Auth for the test branch.");
  // The secret is the one for "development", whichever branch the copy was made from.
  return { neonAuthBaseUrl, cookieSecret: await ensureNeonAuthCookieSecret(app.id, "development") };
}

/** Deletes the tracked branch, and returns whether none is left. */
export async function deleteNeonTestBranch(app: AppRecord): Promise<boolean> {
  // Nothing tracked counts as success, which lets `createNeonTestBranch` call this without
  // checking first.
  if (!app.neonTestBranchId) return true;
  const branchId = stripCleanupOnlyPrefix(app.neonTestBranchId);
  if (!app.neonProjectId) {
    logger.warn(
      `App ${app.id} still tracks temporary Neon test branch ${branchId}, but the app is no longer linked to a Neon project; Morvint Studio cannot delete it and it must be removed manually.`,
    );
    // The id stays on the app's record, so later attempts report the branch again instead of
    // forgetting it.
    return false;
  }
  try {
    await deleteNeonBranch({ projectId: app.neonProjectId, branchId });
    // The id is cleared only after Neon has deleted the branch. If either call fails, it stays
    // tracked and the result is false.
    updateApp(app.id, { neonTestBranchId: null });
    logger.info(`Deleted test branch ${branchId} for project ${app.neonProjectId}`);
    return true;
  } catch (error) {
    logger.warn(
      `Failed to delete test branch ${branchId} for project ${app.neonProjectId} (will be retried on next launch if still tracked):`,
      error,
    );
    return false;
  }
}

/** Call it once `.env.local` points at the real branch again. Never throws. */
export async function retireNeonTestBranch(app: AppRecord, branchId: string): Promise<void> {
  // Stripping first keeps the prefix from being added twice: a plain id and an already marked one
  // give the same value. The mark is stored before the deletion, so if that fails, the next start
  // knows that only the deletion is left.
  const neonTestBranchId = cleanupOnlyBranchPrefix + stripCleanupOnlyPrefix(branchId);
  try {
    updateApp(app.id, { neonTestBranchId });
  } catch (error) {
    // Failing to store the mark doesn't stop the cleanup, as the deletion below gets the id from
    // memory.
    logger.warn(`Failed to persist cleanup-only state for test branch ${branchId}:`, error);
  }
  await deleteNeonTestBranch({ ...app, neonTestBranchId });
}

/**
 * Gathers every value before it writes, so a failure on the way leaves `.env.local` as it was.
 */
async function restoreRealBranchEnv(app: AppRecord): Promise<void> {
  const branch = realBranchOf(app);
  if (!branch) throw new Error("The app has no Neon project or real branch.");
  const appPath = resolveAppDirectory(app);
  const frameworkType = await detectAppFramework(appPath);
  const connectionUri = await retryOnLocked(
    () => getNeonConnectionUri(branch),
    `Restore Neon env for app ${app.id}`,
  );
  const usesAuth = await appUsesNeonAuth(app);
  const neonAuthBaseUrl = usesAuth ? await ensureNeonAuth(branch) : undefined;
  // An app that uses Neon Auth must not get a file without its address, so the restore fails and
  // can be tried again.
  if (usesAuth && !neonAuthBaseUrl)
    throw new Error("Neon Auth could not be resolved for the app's real branch.");
  // Only Next.js apps get a cookie secret, and it belongs to the type of the real branch, unlike
  // the fixed "development" of a test copy.
  const cookieSecret =
    usesAuth && frameworkType === "nextjs"
      ? await ensureNeonAuthCookieSecret(app.id, branchTypeOfBranch(app, branch.branchId))
      : undefined;
  await writeNeonEnvVars({
    appPath,
    connectionUri,
    frameworkType,
    neonAuthBaseUrl,
    cookieSecret,
  });
}

/** Returns whether the app is on its real settings, even if the branch still waits for deletion. */
export async function reconcileNeonTestBranch({
  id: appId,
  ...known
}: AppRecord): Promise<boolean> {
  // Most calls can end here without waiting for the app's queue.
  if (!known.neonTestBranchId) return true;
  const request: AppOperationRequest = {
    appId,
    operation: "reconcile-neon-test-branch",
    resources: [readResourceClaim("app-path"), "provider", "runtime", "runtime-config"],
  };
  return appOperationCoordinator.run(request, async () => {
    // The record is read again because an operation ahead in the queue may have removed the test
    // branch or the app.
    const app = findApp(appId);
    // An app that no longer exists gives false, and one whose test branch is already gone gives
    // true.
    if (!app?.neonTestBranchId) return app !== undefined;
    try {
      // Whoever has disconnected the project took its settings out of the file.
      if (isOnTestBranch(app) && app.neonProjectId) await restoreRealBranchEnv(app);
    } catch (error) {
      logger.warn(
        `Failed to restore .env.local for app ${appId} before deleting test branch ${app.neonTestBranchId}; leaving the branch tracked for retry:`,
        error,
      );
      // Going on would delete the database that `.env.local` still points at.
      return false;
    }
    await retireNeonTestBranch(app, app.neonTestBranchId);
    return true;
  });
}

/** Cleans up after an earlier session. */
export async function reconcileNeonTestBranches(): Promise<void> {
  // The list is read in full before the loop, and the apps are handled one after another. A
  // failure is logged for its app, and the rest still get their turn.
  for (const app of db.select().from(apps).where(isNotNull(apps.neonTestBranchId)).all()) {
    logger.info(`Reconciling the orphaned Neon test branch of app ${app.id}`);
    await reconcileNeonTestBranch(app).catch((error: unknown) =>
      logger.warn(`Failed to reconcile orphaned test branch for app ${app.id}:`, error),
    );
  }
}
