/*
 * Runs an app on a temporary Neon branch by rewriting its `.env.local` and restarting it, and
 * undoes this through the returned `teardown`. The undo is built up as set-up proceeds, so a
 * failure at any step inside the `try` is answered by whatever has to be taken back at that point.
 * A missing test account doesn't fail the set-up. On the way back the file comes first, then the
 * restart, and the branch is retired last, because the app must not be left pointing at a deleted
 * database.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { detectAppFramework } from "#host/apps/framework.ts";
import type { RecordingEnd, RecordingStopOptions } from "#host/apps/recording-holds.ts";
import { createLogger } from "#host/base/logging.ts";
import { revertEnvLocal } from "#host/cloud/env-local.ts";
import { assertEnvLocalCounts, writeNeonEnvVars } from "#host/cloud/neon/env-vars.ts";
import { createNeonTestBranch, retireNeonTestBranch } from "#host/cloud/neon/test-branches.ts";
import { resolveAppPath } from "#host/core/folders.ts";
import { type EnvChange, readEnvLocalIfExists } from "#host/apps/env-file.ts";
import { restartAppForTests, waitForTestServer } from "./app-server.ts";
import {
  failedSetup,
  type IsolatedTestEnvironment,
  type IsolationRequest,
  userVariables,
} from "./environment.ts";
import { createNeonTestAccount } from "./neon-account.ts";

const log = createLogger("isolated_test_db");

/** Restarts the app on a temporary copy of its database. */
export async function setupNeonTestBranch(
  request: IsolationRequest,
): Promise<IsolatedTestEnvironment> {
  const { app, signal, emit } = request;
  const appPath = resolveAppPath(app.path);
  // Until a branch exists there is nothing to take back, so a failure before that reports the
  // settings as intact.
  let teardown: IsolatedTestEnvironment["teardown"] = async () => ({ envRestored: true });
  try {
    signal.throwIfAborted();
    emit("Setting up isolated test environment…\n");
    await assertEnvLocalCounts(appPath);
    // The old text must be read before `writeNeonEnvVars` changes the file. `written` stays null
    // if that write throws.
    const env: EnvChange = { before: await readEnvLocalIfExists({ appPath }), written: null };
    const { branchId, databaseUrl, neonAuthBaseUrl, cookieSecret } =
      await createNeonTestBranch(app);
    // Set before the file is touched, so that a failed write, a failed start or an abort also
    // gives the branch back. It shares the `env` object, and so sees `written` when that is filled
    // in later.
    teardown = (options) => returnToRealBranch(request, { appPath, env, branchId }, options);
    await writeNeonEnvVars({
      appPath,
      connectionUri: databaseUrl,
      frameworkType: await detectAppFramework(appPath),
      neonAuthBaseUrl,
      cookieSecret,
      preserveExistingAuth: !neonAuthBaseUrl,
    });
    env.written = await readEnvLocalIfExists({ appPath });

    emit("Starting the app against the isolated test database…\n");
    // The restart is awaited first, as an argument; its result then goes to the wait.
    await waitForTestServer(app.id, signal, await restartAppForTests(app));
    const signIn = neonAuthBaseUrl ? await provideAccount(request, neonAuthBaseUrl) : {};
    // `provideAccount` swallows its errors, so a stop during the sign-up is noticed here and leads
    // to the teardown.
    signal.throwIfAborted();
    return { isolation: { mode: "neon-branch" }, ...signIn, teardown };
  } catch (error) {
    const reason = "Couldn't set up an isolated test database.";
    return failedSetup(request, { error, what: "test database", reason, end: await teardown() });
  }
}

/** Without an account the tests still run, signed out. */
async function provideAccount(
  { app, emit }: IsolationRequest,
  neonAuthBaseUrl: string,
): Promise<Pick<IsolatedTestEnvironment, "testCredentials" | "authSetup">> {
  try {
    const user = await createNeonTestAccount(app.id, neonAuthBaseUrl);
    return {
      testCredentials: userVariables(user),
      authSetup: { mode: "neon-better-auth", ...user },
    };
  } catch (error) {
    log.warn(`Couldn't provision a Neon test account for app ${app.id}: ${errorMessage(error)}`);
    emit("Couldn't create a test account for sign-in — continuing without authentication.\n");
    return {};
  }
}

/** The branch is deleted only after `.env.local` is back; until then the app's row tracks it. */
async function returnToRealBranch(
  { app, emit }: IsolationRequest,
  { appPath, env, branchId }: { appPath: string; env: EnvChange; branchId: string },
  { skipRestart = false }: RecordingStopOptions = {},
): Promise<RecordingEnd> {
  try {
    await revertEnvLocal(appPath, env);
  } catch (error) {
    log.error(`Failed to restore .env.local for app ${app.id}: ${errorMessage(error)}`);
    emit(
      "Warning: Morvint Studio couldn't restore your real database settings, so the temporary Neon branch was kept tracked for retry. Restore .env.local before running more tests.\n",
    );
    // Returning here skips both the restart and the retirement: the file may still name the
    // branch, so the branch has to stay.
    return { envRestored: false };
  }
  try {
    if (!skipRestart) await restartAppForTests(app);
  } catch (error) {
    // A failed restart doesn't change the result: the file is already back, so the branch can
    // still be retired and `envRestored` is true.
    log.error(`Failed to restart app ${app.id} back onto its real branch: ${errorMessage(error)}`);
    emit(
      "Warning: Morvint Studio restored your real database settings, but couldn't restart the preview. Restart the app manually before continuing.\n",
    );
  }
  await retireNeonTestBranch(app, branchId);
  return { envRestored: true };
}
