/*
 * Joins the handlers, start-up work, cleanup steps and cross-subsystem functions of the connected
 * services into one object. Registering the handlers and starting are separate calls, while
 * building the object itself runs neither. The services passed in are handed on to the Supabase,
 * Neon and Google Drive handlers only; the other registrations take nothing.
 */
import type { AppCloud } from "#host/apps/services.ts";
import { createLogger } from "#host/base/logging.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import {
  disposeConnectionFlows,
  finishConnectionFlowReturn,
  isReturnExpected,
} from "./connection-flows/flows.ts";
import { registerConnectionFlowHandlers } from "./connection-flows/requests.ts";
import { type DriveServices, registerGoogleDriveHandlers } from "./drive/requests.ts";
import { cancelGoogleSignIn } from "./drive/sign-in.ts";
import { lookUpLinkedNames } from "./linked-names.ts";
import { registerMigrationHandlers } from "./migration/requests.ts";
import { saveNeonTokens } from "./neon/account.ts";
import { registerNeonHandlers } from "./neon/requests.ts";
import { registerQuaysideMigrationHandlers } from "./neon/template-migration.ts";
import {
  deleteNeonTestBranch,
  reconcileNeonTestBranch,
  reconcileNeonTestBranches,
} from "./neon/test-branches.ts";
import { markDatabaseBeforeChange } from "./neon/timestamps.ts";
import { deploySavedFile } from "./supabase/deploy-all.ts";
import { listSupabaseOrganizationsForToken } from "./supabase/projects.ts";
import { registerSupabaseHandlers } from "./supabase/requests.ts";
import { cleanupSupabaseTestUser, reconcileSupabaseTestUsers } from "./supabase/test-users.ts";
import { registerVercelHandlers } from "./vercel/requests.ts";

const logger = createLogger("main");

/** The outside services that an app is connected to, and the sign-ins to them. */
export function createCloudSubsystem(services: DriveServices) {
  const subsystem: Subsystem = {
    registerHandlers() {
      registerConnectionFlowHandlers();
      registerSupabaseHandlers(services);
      registerNeonHandlers(services);
      registerQuaysideMigrationHandlers();
      registerMigrationHandlers();
      registerVercelHandlers();
      registerGoogleDriveHandlers(services);
    },
    start() {
      // Not awaited, so start returns at once and a slow or unreachable service does not hold it
      // up. Both clean-ups run whatever becomes of the other, but Promise.all rejects with the
      // first failure, so a second one is not logged.
      Promise.all([reconcileNeonTestBranches(), reconcileSupabaseTestUsers()]).catch(
        (error: unknown) => logger.error("Failed to clean up after earlier tests:", error),
      );
    },
    cleanupSteps: [
      { name: "connection-flows", run: disposeConnectionFlows },
      { name: "google-sign-in", run: cancelGoogleSignIn },
    ],
  };
  const apps: AppCloud = {
    deleteTestUser: cleanupSupabaseTestUser,
    deleteTestBranch: deleteNeonTestBranch,
    leaveTestBranch: reconcileNeonTestBranch,
    markDatabaseBeforeChange,
    deploySavedFile,
    lookUpNames: lookUpLinkedNames,
  };
  const accountLinks = {
    isReturnExpected,
    finishConnectionFlowReturn,
    saveNeonTokens,
    listSupabaseOrganizationsForToken,
  };
  // The members of the subsystem lie at the top level of the result, so it can be used as a
  // Subsystem as it is, with apps and accountLinks as additional fields for other parts of the
  // host.
  return { ...subsystem, apps, accountLinks };
}
