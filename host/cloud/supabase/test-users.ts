// Tests sign in as a throwaway user of the app's project. The app's row tracks the user, so that
// after a crash the next start deletes it.
import { isNotNull } from "drizzle-orm";
import { z } from "zod";
import { externalError, preconditionError } from "#bridge/shared/errors.ts";
import { findApp, updateApp } from "#host/apps/app-records.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
} from "#host/apps/operation-coordinator.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { createLogger } from "#host/base/logging.ts";
import { type AppRecord, apps, db } from "#host/core/database/index.ts";
import { type SupabaseProject, supabaseProjectOf } from "../app-links.ts";
import { fetchWithRateLimitRetry } from "../rate-limit.ts";
import { newTestCredentials } from "../test-credentials.ts";
import { supabaseProjectUrl } from "./client.ts";
import { getSupabaseAdminKey } from "./keys.ts";
import { deleteRowsOwnedBy } from "./row-security.ts";

const logger = createLogger("supabase_test_user");

/**
 * The same user id for every app in an end-to-end build, where no Auth user is created.
 */
const testBuildUserId = "69211784-5158-9225-7688-626927362394";

export interface SupabaseTestUser {
  userId: string;
  email: string;
  password: string;
  projectUrl: string;
}

/**
 * Leaves at most one tracked user per app: the previous one is removed, a new one is created, and
 * its id is stored before the credentials go out. The password is only returned, not written to
 * the row. Throws if the app has no project or no organization.
 */
export async function createSupabaseTestUser(app: AppRecord): Promise<SupabaseTestUser> {
  const project = supabaseProjectOf(app);
  if (!project) throw preconditionError(`App ${app.id} is not connected to a Supabase project.`);
  if (!project.organizationSlug)
    throw preconditionError(`App ${app.id} is not connected to a Supabase organization.`);
  // The row holds a single id. Storing a new one over a user that could not be deleted would lose
  // the only trace of it.
  if (!(await cleanupSupabaseTestUser(app))) {
    throw externalError(
      `Couldn't clean up the previous Supabase test user for app ${app.id}. Skipping this run to avoid leaking a test user; it will be retried on the next launch.`,
    );
  }

  const { email, password } = newTestCredentials(app.id);
  const userId = isEndToEndBuild()
    ? testBuildUserId
    : await createAuthUser(project, {
        email,
        password,
        email_confirm: true,
        app_metadata: { velkrin_studio_test: true, velkrin_studio_app_id: app.id },
      });
  // Without the stored id no later start would find this user, so it is deleted at once. A failed
  // DELETE request only yields false, so the storage error still reaches the caller.
  try {
    updateApp(app.id, { supabaseTestUserId: userId });
  } catch (error) {
    await deleteTestUser(project, userId);
    throw error;
  }
  logger.info(`Created test user ${userId} for app ${app.id}`);
  return { userId, email, password, projectUrl: supabaseProjectUrl(project.supabaseProjectId) };
}

/** Deletes the tracked user and its rows, and returns whether none is left to delete. */
export async function cleanupSupabaseTestUser(app: AppRecord): Promise<boolean> {
  const project = supabaseProjectOf(app);
  if (!app.supabaseTestUserId || !project?.organizationSlug) return true;
  // An end-to-end build has no real user behind the id, so there only the row is cleared.
  const isGone = isEndToEndBuild() || (await deleteTestUser(project, app.supabaseTestUserId));
  // Cleared only after the deletion succeeded. Otherwise the id stays, and the next reconciliation
  // picks the app up again.
  if (isGone) updateApp(app.id, { supabaseTestUserId: null });
  return isGone;
}

/** Cleans up after an earlier session. */
export async function reconcileSupabaseTestUsers(): Promise<void> {
  // `all()` reads the whole list first, so clearing ids during the loop does not disturb it. The
  // apps are handled one after another.
  for (const { id } of db.select().from(apps).where(isNotNull(apps.supabaseTestUserId)).all()) {
    logger.info(`Reconciling the orphaned Supabase test user of app ${id}`);
    const request: AppOperationRequest = {
      appId: id,
      operation: "reconcile-supabase-test-user",
      resources: ["provider", "runtime-config"],
    };
    // A failure is logged for its app and the loop goes on, so one unreachable project does not
    // keep the others from being cleaned up.
    await appOperationCoordinator
      .run(request, async () => {
        // Read again inside the operation: the app may have been removed, or its tracked user
        // changed, while earlier apps were handled.
        const app = findApp(id);
        if (app) await cleanupSupabaseTestUser(app);
      })
      .catch((error: unknown) =>
        logger.warn(`Failed to reconcile orphaned test user for app ${id}:`, error),
      );
  }
}

/**
 * Sends one request to the Auth admin endpoint; `path` is empty to create a user and `/<id>` to
 * delete one. A refusal is returned like any other response, so the callers judge the status.
 * `isLegacyJwt` comes along so that an error can name the kind of key used.
 */
async function requestUsers(project: SupabaseProject, method: string, path: string, body?: object) {
  const { apiKey, isLegacyJwt } = await getSupabaseAdminKey(project);
  // Either kind of key goes into `apikey`. Only the legacy one is a JWT, so only it is also sent
  // as a bearer token.
  const headers = {
    apikey: apiKey,
    "Content-Type": "application/json",
    ...(isLegacyJwt && { Authorization: `Bearer ${apiKey}` }),
  };
  const response = await fetchWithRateLimitRetry(
    "Supabase",
    `${supabaseProjectUrl(project.supabaseProjectId)}/auth/v1/admin/users${path}`,
    { method, headers, body: body && JSON.stringify(body) },
    `${method} test user of ${project.supabaseProjectId}`,
  );
  return { response, isLegacyJwt };
}

async function createAuthUser(project: SupabaseProject, user: object): Promise<string> {
  const { response, isLegacyJwt } = await requestUsers(project, "POST", "", user);
  if (response.ok) {
    // A success without a usable id counts as a failure, because the user could not be tracked or
    // deleted later.
    const created = z.object({ id: z.string().min(1) }).safeParse(await response.json());
    if (!created.success) throw externalError("Supabase did not return an id for the test user.");
    return created.data.id;
  }
  const { status } = response;
  // If the body can't be read, the error still reports the status.
  const body = await response.text().catch(() => "");
  // Checked before the general refusal, since the user can fix this one by creating a secret key.
  if (status === 401 && /legacy api keys/i.test(body)) {
    throw preconditionError(
      "This Supabase project has its legacy API keys (anon, service_role) disabled, and Morvint Studio couldn't find a secret key to use instead. Create a secret key in Supabase under Settings → API Keys, then run the tests again.",
    );
  }
  // The key is blamed only if both the status and the body point to it. A 403 with another text
  // reads "Supabase rejected the test-user creation (403)."
  const refused =
    [401, 403].includes(status) && /bad_jwt|invalid jwt/i.test(body)
      ? `the ${isLegacyJwt ? "legacy service_role" : "secret"} key Morvint Studio used to create the test user`
      : "the test-user creation";
  throw externalError(`Supabase rejected ${refused} (${status}). ${body}`);
}

/** Returns whether the user is gone. */
async function deleteTestUser(project: SupabaseProject, userId: string): Promise<boolean> {
  // The id goes into SQL and into a path.
  if (!z.guid().safeParse(userId).success) {
    logger.warn(`Refusing to delete non-UUID test user "${userId}".`);
    return false;
  }
  // Outside the `try`: an error thrown here goes to the caller instead of turning into false, and
  // the DELETE request is not sent.
  await deleteRowsOwnedBy(project, userId);
  try {
    const { response } = await requestUsers(project, "DELETE", `/${userId}`);
    const body = await response.text();
    // A 404 counts as deleted, as when an earlier run removed the user but stopped before clearing
    // the row.
    if (!response.ok && response.status !== 404) throw new Error(`HTTP ${response.status} ${body}`);
    logger.info(`Deleted test user ${userId} for project ${project.supabaseProjectId}`);
    return true;
  } catch (error) {
    logger.warn(
      `Failed to delete test user ${userId} for project ${project.supabaseProjectId} (will be retried on next launch if still tracked):`,
      error,
    );
    return false;
  }
}
