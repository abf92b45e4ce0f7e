/*
 * Runs Playwright tests and recordings on started apps, with Neon, Supabase and the sign-in relay
 * served locally. The tests check two sides of isolation: during a session the app works on a
 * branch or as a user made for it, and afterwards the settings file, the app's record, the service
 * and the dev server are as before. Many of them break one step on purpose, through a scripted
 * answer, a stop or a damaged file, and look at what is left.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, beforeEach, describe, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { recordingContracts, recordingEvents } from "#bridge/contracts/recording.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { testsContracts, testsEvents } from "#bridge/contracts/tests.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { isRecordingActive } from "#host/apps/recording-holds.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { runningApps, waitForAppPreviewReady } from "#host/runner/servers/running-apps.ts";
import { startTestHost } from "#testing/host.ts";
import { givePlaywrightBrowser } from "#testing/playwright.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens, OAuthRelayService } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { authFixtures } from "../recording/fixture-templates.ts";
import { addRunningApp, spec } from "../test-support/running-app.ts";

const neon = new NeonService();
const supabase = new SupabaseService();
const server = serveForTests(neon, supabase, new OAuthRelayService());
const host = startTestHost();
const { window } = host;

/**
 * An answer for scripted routes, with which a service turns a request down.
 */
const refuse = () => Response.json({ message: "Not now" }, { status: 400 });
const run = (appId: number) => window.request(testsContracts.runAppTests, { appId });
/**
 * `by` lets a second window be the one that records, so that it can be closed without losing
 * `window`.
 */
const record = (appId: number, by = window) =>
  by.request(recordingContracts.startRecording, { appId });
const stopRecording = (appId: number) =>
  window.request(recordingContracts.stopRecording, { appId });

beforeAll(() => givePlaywrightBrowser(host.home));
beforeEach(() => {
  server.reset();
  const organizations = { [supabase.organizationSlug]: accountTokens() };
  writeSettings({ neon: accountTokens(), supabase: { organizations } });
});

describe("with Neon", () => {
  async function addNeonApp(files: Record<string, string> = {}) {
    const real = await neon.addProject("Shop");
    const link = { neonProjectId: real.project_id, neonActiveBranchId: real.id };
    const realEnv = `DATABASE_URL=${neon.connectionUri(real)}\n`;
    const app = await addRunningApp(host, { ".env.local": realEnv, ...files }, link);
    const envFile = join(app.folder, ".env.local");
    // Counted with the real branch already there, so an equal number later means that the
    // temporary branches are gone.
    const branchCount = neon.branches.size;

    // Asks the dev server itself, past the proxy. The page contains the connection string that the
    // process was started with, so this tells more than a look at the file would. Without a
    // running app the empty address makes `fetch` fail.
    async function runsOnRealDatabase(): Promise<boolean> {
      await waitForAppPreviewReady(app.id);
      const page = await fetch(runningApps.get(app.id)?.proxy?.originalUrl ?? "");
      return (await page.text()).includes(neon.connectionUri(real));
    }
    // Covers the three traces of a session: the branch id in the app's record, the branch at the
    // service, and the settings of the running server.
    async function expectNothingLeft(): Promise<void> {
      expect(loadApp(app.id).neonTestBranchId).toBeNull();
      expect(neon.branches.size).toBe(branchCount);
      expect(await runsOnRealDatabase()).toBe(true);
    }
    return { ...app, envFile, realEnv, runsOnRealDatabase, expectNothingLeft };
  }

  test("a failing run works on a branch of its own, as a user signed up there", async () => {
    // Without a page, so that no browser starts.
    const check = `${spec({})} test("check", async ({ request }) => {
      expect(await (await request.get("/")).text()).toContain("/auth-of-test");
      throw new Error("as " + process.env.VELKRIN_STUDIO_TEST_USER_EMAIL);
    });`;
    const app = await addNeonApp({ "e2e-tests/a.spec.ts": check });
    // The user's own comment and sign-in address must survive, which is why the whole file is
    // compared after the run.
    const env = `${app.realEnv}# Mine\nNEON_AUTH_BASE_URL=https://real.test\n`;
    app.write({ ".env.local": env });
    const authService = () => Response.json({ base_url: `${server.url}/auth-of-test` });
    // Gives the branch a sign-in service on the local server, whose address the page must then
    // show. The next script accepts the sign-up of the test user there.
    server.script(/\/branches\/[^/]+\/auth$/, authService);
    server.script(/auth-of-test\/sign-up\/email$/, () => Response.json({ token: "t" }));

    const { results, isolation } = await run(app.id);
    expect(isolation).toEqual({ mode: "neon-branch" });
    expect(results[0]?.error).toContain(`Error: as velkrin-studio-test+${app.id}-`);
    expect(readFileSync(app.envFile, "utf8")).toBe(env);
    await app.expectNothingLeft();
  });

  test("no test runs when there is no branch, and a stop undoes the set-up", async () => {
    const app = await addNeonApp();
    // The same variable in a second settings file stops the run, which asks the user to move it.
    // The file is removed again so that the next run gets as far as making a branch.
    app.write({ ".env.development.local": app.realEnv });
    expect((await run(app.id)).infraError?.message).toContain("Move DATABASE_URL from there");
    rmSync(join(app.folder, ".env.development.local"));
    server.script(/^POST .*\/branches$/, refuse);
    expect((await run(app.id)).infraError?.message).toContain("Your real data was not touched");
    // The config for Playwright isn't written when the set-up fails, so nothing could have been
    // started.
    expect(existsSync(join(app.folder, "playwright-velkrinStudio.config.ts"))).toBe(false);

    // Waits for the line that announces the restart on the branch and sends the stop at that
    // moment. By then there is something to undo, which `expectNothingLeft` checks afterwards.
    const stopListening = window.listen(testsEvents.output.channel, (output) => {
      if (JSON.stringify(output).includes("Starting the app against"))
        void window.request(testsContracts.stopAppTests, { appId: app.id });
    });
    expect((await run(app.id)).infraError?.message).toBe("Test run stopped.");
    stopListening();
    await app.expectNothingLeft();
  });

  test("a recording holds the app until its window closes", async () => {
    const app = await addNeonApp();
    const recorder = host.openWindow();
    // Both windows ask at once. The first gets the app, and the second learns of it through
    // `infraError` rather than a rejected request.
    const [started, second] = await Promise.all([record(app.id, recorder), record(app.id)]);
    expect(started).toMatchObject({ isolation: { mode: "neon-branch" }, auth: { mode: "none" } });
    expect(started.authBootstrapToken).toBe(runningApps.get(app.id)?.proxy?.authBootstrapToken);
    expect(second.infraError?.message).toContain("already in progress");
    expect((await run(app.id)).infraError?.message).toContain("Stop the recording session");
    // As another window does when it opens the app.
    await window.request(appContracts.runApp, { appId: app.id });
    // Opening the app must neither end the recording nor bring the server back to the real
    // database.
    expect([isRecordingActive(app.id), await app.runsOnRealDatabase()]).toEqual([true, false]);

    recorder.destroy();
    // Nothing returns a promise for the end of a destroyed window's recording, so the test polls
    // for it.
    await expect.poll(() => isRecordingActive(app.id)).toBe(false);
    await app.expectNothingLeft();
  });

  test("a restart or stop ends a recording, and a missing .env.local is missing again", async () => {
    const app = await addNeonApp();
    await record(app.id);
    await window.request(appContracts.restartApp, { appId: app.id });
    await app.expectNothingLeft();

    // This time there is no settings file before the recording. Afterwards it must be absent
    // again, not left behind empty or with test values.
    rmSync(app.envFile);
    await record(app.id);
    await window.request(appContracts.stopApp, { appId: app.id });
    expect(window.received(recordingEvents.ended.channel).at(-1)).toMatchObject({
      reason: "app-stopped",
    });
    expect([existsSync(app.envFile), runningApps.has(app.id)]).toEqual([false, false]);
  });

  test("settings that can't be restored are reported, and the next run recovers them", async () => {
    const app = await addNeonApp();
    await record(app.id);
    const testEnv = readFileSync(app.envFile, "utf8");
    // A folder in place of the file makes restoring it fail. The test settings are kept aside, to
    // be put back as if the obstacle had gone.
    rmSync(app.envFile);
    mkdirSync(app.envFile);
    await stopRecording(app.id);
    expect(window.received(recordingEvents.ended.channel).at(-1)).toMatchObject({
      reason: "error",
    });
    // As long as the old settings can't be restored, a run is refused, and so is a restart, which
    // would start the app on the temporary branch.
    expect((await run(app.id)).infraError?.message).toContain("from the previous session");
    await expect(window.request(appContracts.restartApp, { appId: app.id })).rejects.toThrow(
      "would run against the temporary test branch",
    );

    rmSync(app.envFile, { recursive: true });
    app.write({ ".env.local": testEnv });
    // The run first recovers what the recording has left and then goes through, so both sessions
    // are cleaned up at the end.
    expect((await run(app.id)).infraError).toBeUndefined();
    await app.expectNothingLeft();
  });
});

test("with Supabase a run signs in as a user of its own, and names the unprotected tables", async () => {
  const project = await supabase.addProject("Shop");
  // Postgres leaves row-level security off for a new table, so this one turns up by name in the
  // reason below.
  await supabase.query(project, "create table notes (id int)");
  // Signs in, reloads and then looks for the token, so the session has to outlast the reload.
  const check = `await signIn(page); await page.reload();
    expect(await page.evaluate(() => Object.values(localStorage).join())).toContain("jwt");`;
  const app = await addRunningApp(
    host,
    {
      "e2e-tests/fixtures/test-user.ts": authFixtures["supabase-password"],
      "e2e-tests/a.spec.ts": `import { signIn } from "./fixtures/test-user"; ${spec({ check })}`,
    },
    { supabaseProjectId: project.id, supabaseOrganizationSlug: supabase.organizationSlug },
  );
  server.script(/auth\/v1\/token/, () => Response.json({ access_token: "jwt" }));

  const { results, isolation } = await run(app.id);
  expect(results).toMatchObject([{ status: "passed", error: undefined }]);
  expect(isolation?.reason).toContain("real data in them: notes.");
  // The user made for the run is deleted with it, so the one found during the recording below is a
  // new one.
  expect(project.users.size).toBe(0);

  // While recording, the window gets the email of the one user that exists at the service, for the
  // sign-in in the preview.
  const { auth } = await record(app.id);
  expect(auth).toMatchObject({
    email: [...project.users.values()][0],
    anonKey: "sb_publishable_local",
  });
  await stopRecording(app.id);
  // Stopping removes the user from the service and its id from the app's record.
  expect([project.users.size, loadApp(app.id).supabaseTestUserId]).toEqual([0, null]);

  server.script(/^POST .*admin\/users$/, refuse);
  expect((await run(app.id)).infraError?.message).toContain("isolated test user");
});

// Last, since it takes the database.
test("a reset ends a test run while its temporary branch can still be deleted", async () => {
  const real = await neon.addProject("Shop");
  const branchCount = neon.branches.size;
  // The test's promise never settles, so the run can end only through the reset.
  const app = await addRunningApp(
    host,
    { "e2e-tests/a.spec.ts": `${spec({})} test("waits", () => new Promise(() => {}));` },
    { neonProjectId: real.project_id, neonActiveBranchId: real.id },
  );
  const running = run(app.id);
  // Once the branch id is in the app's record there is a branch to delete, and the reset has to
  // use that id before the record itself is gone.
  await expect.poll(() => loadApp(app.id).neonTestBranchId).not.toBeNull();

  await window.request(systemContracts.resetAll, undefined);
  expect(neon.branches.size).toBe(branchCount);
  // The request made before the reset still gets its answer and isn't left hanging.
  expect((await running).infraError?.message).toBe("Test run stopped.");
});
