/*
 * Isolates a test run on Supabase by creating a separate user in the same project, not a copy of
 * the database. How well this isolates depends on Row-Level Security, so the set-up checks it and
 * puts any doubt into the isolation's `reason`. The project and app checks come before the user is
 * created, so that their failure leaves nothing to delete. Once the user exists, an abort or error
 * leads to `teardown`, which tries to delete it.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { SupabaseProject } from "#host/cloud/app-links.ts";
import { getSupabasePublishableKey } from "#host/cloud/supabase/keys.ts";
import { hasLegacySupabaseKey } from "#host/cloud/supabase/legacy-key.ts";
import { checkSupabaseRls, type RlsCheckResult } from "#host/cloud/supabase/row-security.ts";
import {
  cleanupSupabaseTestUser,
  createSupabaseTestUser,
} from "#host/cloud/supabase/test-users.ts";
import { resolveAppPath } from "#host/core/folders.ts";
import {
  failedSetup,
  type IsolatedTestEnvironment,
  type IsolationRequest,
  userVariables,
  withoutIsolation,
} from "./environment.ts";

const log = createLogger("isolated_test_db");

const maxNamedTables = 5;

/** A throwaway user, whom Row-Level Security keeps from the rows of real users. */
export async function setupSupabaseTestUser(
  request: IsolationRequest,
  project: SupabaseProject,
): Promise<IsolatedTestEnvironment> {
  const { app, signal, emit } = request;
  if (!project.organizationSlug) {
    return withoutIsolation(
      "Tests run against your current data — connect a Supabase organization to get an isolated test user.",
    );
  }

  // Shared with `teardown`, which puts it over the id in `app`. That record was loaded before this
  // user was created, so its own value can't be relied on to name the new user.
  let supabaseTestUserId: string | null = null;
  /** A user that cannot be deleted stays tracked for the next start. No file was changed. */
  async function teardown() {
    await cleanupSupabaseTestUser({ ...app, supabaseTestUserId }).catch((error: unknown) =>
      log.error(`Failed to delete isolated Supabase test user for app ${app.id}:`, error),
    );
    return { envRestored: true };
  }

  try {
    signal.throwIfAborted();
    // If either check rejects, the whole set-up fails, although no user has been created yet.
    const [rls, hasLegacyKey] = await Promise.all([
      checkSupabaseRls(project),
      hasLegacySupabaseKey({ ...project, appPath: resolveAppPath(app.path) }),
    ]);
    signal.throwIfAborted();
    emit("Creating an isolated test user…\n");
    const { userId, ...user } = await createSupabaseTestUser(app);
    // Stored at once, so that the abort check below can't leave the new user behind without its
    // id.
    supabaseTestUserId = userId;
    // A missing key costs the sign-in, not the run: `anonKey` becomes undefined, and both the key
    // variable and `authSetup` are left out of the result.
    const anonKey = await getSupabasePublishableKey(project).catch((error: unknown) => {
      log.warn(`Couldn't fetch the Supabase anon key for app ${app.id}: ${errorMessage(error)}`);
      emit("Couldn't fetch the Supabase key for sign-in — continuing without authentication.\n");
      return undefined;
    });
    signal.throwIfAborted();
    return {
      isolation: {
        mode: "supabase-test-user",
        reason: rlsIsolationWarning(rls),
        ...(hasLegacyKey && { canSwitchToPublishableKey: true }),
      },
      testCredentials: {
        ...userVariables(user),
        VELKRIN_STUDIO_TEST_SUPABASE_URL: user.projectUrl,
        ...(anonKey && { VELKRIN_STUDIO_TEST_SUPABASE_ANON_KEY: anonKey }),
      },
      ...(anonKey && { authSetup: { mode: "supabase-password", ...user, anonKey } }),
      teardown,
    };
  } catch (error) {
    const reason = "Couldn't set up an isolated Supabase test user.";
    return failedSetup(request, { error, what: "test user", reason, end: await teardown() });
  }
}

/**
 * Gives undefined when the check succeeded and found no unprotected table. An unverified result
 * comes first, because its table list can't be taken as complete.
 */
function rlsIsolationWarning({ tablesWithoutRls: tables, unverified }: RlsCheckResult) {
  if (unverified)
    return "Tests ran as an isolated test user, but Morvint Studio couldn't verify Row-Level Security — some real data may be reachable.";
  if (tables.length === 0) return undefined;
  // With 7 tables this is 2, so five names are followed by "and 2 more". With 5 or fewer it is
  // zero or negative, and nothing is added.
  const unnamed = tables.length - maxNamedTables;
  const names = [
    ...tables.slice(0, maxNamedTables),
    ...(unnamed > 0 ? [`and ${unnamed} more`] : []),
  ];
  return `Tests ran as an isolated test user, but these tables don't have Row-Level Security, so the test could affect real data in them: ${names.join(", ")}. Enable RLS for full isolation.`;
}
