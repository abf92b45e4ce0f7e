import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { z } from "zod";
import { appContracts } from "#bridge/contracts/app.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { cleanupOnlyBranchPrefix, loadApp } from "#host/apps/app-records.ts";
import { parseEnvFile } from "#host/apps/env-file.ts";
import { processFullResponseActions } from "#host/chat/applier/apply-response.ts";
import { addAnswer, storedMessage } from "#host/chat/test-support/answers.ts";
import { db, versions } from "#host/core/database/index.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { commit, openPreview } from "#host/versions/test-support/test-preview.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens, OAuthRelayService } from "#testing/services/oauth-relay.ts";
import { found } from "#testing/services/routes.ts";
import { sqlPlaceOf } from "../sql-place.ts";
import { applyAnswer, sqlTag } from "../test-support/answers.ts";
import { restoreNeonBranch } from "./branches.ts";
import {
  assertEnvLocalCounts,
  setDbPushDisabledEnv,
  writeDatabaseUrlEnv,
  writeNeonEnvVars,
} from "./env-vars.ts";
import { neonRetentionWindowText } from "./errors.ts";
import { getNeonContext } from "./prompt-context.ts";
import {
  createNeonTestBranch,
  reconcileNeonTestBranch,
  reconcileNeonTestBranches,
} from "./test-branches.ts";

const neon = new NeonService();
const server = serveForTests(neon, new OAuthRelayService());
const host = startTestHost();
const { window } = host;

beforeEach(() => {
  server.reset();
  writeSettings({ neon: accountTokens() });
});

const ownLines = '# Mine\nKEY="a\nb"\n';
const addNextApp = (files = {}) =>
  host.addApp({ "next.config.ts": "", ".gitignore": ".env.local\n", ...files });
const envText = (app: TestApp) => readFileSync(join(app.folder, ".env.local"), "utf8");
const env = (app: TestApp) =>
  Object.fromEntries(parseEnvFile(envText(app)).map(({ key, value }) => [key, value]));
const refuse = (status: number) => () => Response.json({ message: "Not now" }, { status });

async function addLinkedApp(files = {}) {
  const app = addNextApp({ ".env.local": ownLines, ...files });
  const created = await window.request(neonContracts.createProject, {
    appId: app.id,
    name: "shop",
  });
  return { ...app, appId: app.id, branch: { projectId: created.id, branchId: created.branchId } };
}

test("a malformed connection string is refused without being quoted", async () => {
  const { branch } = await addLinkedApp();
  server.script(/connection_uri/, () => Response.json({ uri: "postgresql://a:secret@no host/db" }));
  await expect(getNeonContext(branch)).rejects.toThrow(
    /: Neon returned a connection string that is not valid\.$/,
  );
});

test("a service that can't be reached is named", async () => {
  vi.stubEnv("MORVINT_NEON_API_URL", "http://127.0.0.1:1");
  const projects = window.request(neonContracts.listProjects, undefined);
  await expect(projects).rejects.toThrow("Neon did not answer. Check your connection");
  vi.unstubAllEnvs();
});

test("an app gets a project, moves between its branches, and is left as it was", async () => {
  server.script(/^POST .*\/branches$/, refuse(423));
  const app = await addLinkedApp();
  const { appId } = app;
  const { branches } = await window.request(neonContracts.getProject, { appId });
  expect(branches.map(({ type, parentBranchName }) => [type, parentBranchName])).toEqual([
    ["production", undefined],
    ["development", "main"],
    ["preview", "development"],
  ]);
  const [production = "", development = "", preview = ""] = branches.map((one) => one.branchId);
  expect(envText(app).startsWith(ownLines)).toBe(true);
  expect(env(app)).toMatchObject({
    DATABASE_URL: neon.connectionUri(found(neon.branches.get(development))),
    NEON_AUTH_BASE_URL: `https://${development}.auth.test`,
  });

  const activate = (branchId: string) =>
    window.request(neonContracts.setActiveBranch, { appId, branchId });
  app.write({ ".env.local": envText(app).replace(/(?<=COOKIE_SECRET=).*/, "edited") });
  await activate(production);
  expect(env(app).DATABASE_URL).toContain(production);
  expect(env(app).NEON_AUTH_COOKIE_SECRET).toMatch(/^[\da-f]{64}$/);
  await expect(activate(preview)).rejects.toThrow("Preview branches are used for");
  server.script(/connection_uri/, refuse(500));
  await expect(activate(development)).rejects.toThrow(/Failed to set active branch .* Not now/);
  expect(loadApp(appId).neonActiveBranchId).toBe(production);
  await activate(development);
  expect(env(app).NEON_AUTH_COOKIE_SECRET).toBe("edited");

  await window.request(neonContracts.getEmailPasswordConfig, { appId });
  await window.request(neonContracts.updateEmailVerification, {
    appId,
    requireEmailVerification: true,
  });
  expect(await window.request(neonContracts.getEmailPasswordConfig, { appId })).toMatchObject({
    require_email_verification: true,
  });

  await setDbPushDisabledEnv({ appPath: app.folder, disabled: true });
  await window.request(neonContracts.unsetAppProject, { appId });
  expect(envText(app)).toBe(ownLines);
  expect(loadApp(appId).neonProjectId).toBeNull();
  // Until a window knows that, it asks for the project.
  const { projectId } = app.branch;
  await expect(
    window.request(neonContracts.getProject, { appId, projectId }),
  ).resolves.toMatchObject({ projectId });
});

test("an app that leaves Neon gets back the address of the database that it had before", async () => {
  const own = { DATABASE_URL: "postgres://ann:secret@db.test/shop", KEY: "a" };
  const lines = Object.entries(own).map(([key, value]) => `${key}=${value}\n`);
  const app = await addLinkedApp({ ".env.local": lines.join("") });
  const { appId, branch } = app;
  await window.request(neonContracts.setActiveBranch, { appId, branchId: branch.branchId });
  expect(env(app).DATABASE_URL).toContain(branch.branchId);
  await window.request(neonContracts.unsetAppProject, { appId });
  expect(env(app)).toEqual(own);
});

test("what comes with a database goes to the latest version while an earlier one is shown", async () => {
  const app = addNextApp();
  const versionId = commit(app, {});
  commit(app, { "new.txt": "new" });
  const preview = await openPreview(window, app.id);
  await preview.run({ type: "SELECT_VERSION", versionId });
  await window.request(neonContracts.createProject, { appId: app.id, name: "shop" });
  expect(app.git("branch", "--show-current")).toBe("main");
});

test("a server that read .env.local when it started leaves the database with its app", async () => {
  const app = addRunnableApp(
    host,
    { "next.config.ts": "", ".env.local": "" },
    { installCommand: "true", startCommand: "node --env-file=.env.local server.cjs $(cat port)" },
  );
  const { appId } = app;
  await window.request(neonContracts.createProject, { appId, name: "shop" });
  const { branches } = await window.request(neonContracts.getProject, { appId });
  const { branchId } = branches.find(({ type }) => type === "production")!;
  await app.start();
  const database = () => z.looseObject({}).parse(JSON.parse(app.read("server.env"))).DATABASE_URL;
  await expect.poll(database).toBe(env(app).DATABASE_URL);

  await window.request(neonContracts.setActiveBranch, { appId, branchId });
  await expect.poll(database).toContain(branchId);
  await window.request(neonContracts.unsetAppProject, { appId });
  await expect.poll(database).toBeUndefined();
  await app.stop();
});

test("an app whose .env.local cannot be read is disconnected all the same", async () => {
  const app = await addLinkedApp();
  rmSync(join(app.folder, ".env.local"));
  mkdirSync(join(app.folder, ".env.local"));
  const unlinked = await window.request(neonContracts.unsetAppProject, { appId: app.id });
  expect(unlinked.warning).toContain("may still hold the address of the database");
  expect(loadApp(app.id).neonProjectId).toBeNull();
});

test.each([/^POST .*\/projects$/, /^POST .*\/auth$/, /^POST .*\/branches$/, /connection_uri/])(
  "a creation that fails at %s leaves nothing behind",
  async (step) => {
    const app = addNextApp();
    const before = { row: loadApp(app.id), projects: neon.projects.size };
    server.script(step, refuse(500));
    const creation = window.request(neonContracts.createProject, { appId: app.id, name: "shop" });
    await expect(creation).rejects.toThrow(/^Failed to create Neon project .* Not now$/);
    expect({ row: loadApp(app.id), projects: neon.projects.size }).toEqual(before);
    expect(existsSync(join(app.folder, ".env.local"))).toBe(false);
  },
);

test("a linked project's own branch named preview is not taken for version previews", async () => {
  const main = await neon.addProject("theirs");
  await neon.addBranch(main, "preview");
  const { id: appId } = addNextApp();
  const link = { appId, projectId: main.project_id };
  const { warning } = await window.request(neonContracts.setAppProject, link);
  expect(warning).toContain("work on production");
  expect(loadApp(appId)).toMatchObject({ neonActiveBranchId: main.id, neonPreviewBranchId: null });

  // As that warning asks for, and again in place of one that was deleted.
  for (let count = 1; count <= 2; count++) {
    const { id: branchId } = await neon.addBranch(main, "development");
    await window.request(neonContracts.setActiveBranch, { appId, branchId });
    expect(sqlPlaceOf(loadApp(appId))).toMatchObject({ database: branchId, isProduction: false });
    neon.branches.delete(branchId);
  }
});

test("an answer's SQL runs after its version is marked, each tag all or nothing", async () => {
  const app = await addLinkedApp();
  const failing = "insert into t values ('lost'); insert into missing values (1)";
  const problems = await applyAnswer(host, app, [
    sqlTag(
      `create table t (a text, "dueAt" date, id int generated always as identity); insert into t values ('a;b');
       create view v with (security_invoker = true) as select a from t;
       create function f() returns trigger language plpgsql as $$ begin return new; end $$;
       create trigger g before insert on t for each row execute function f(); -- done`,
    ),
    sqlTag(failing),
  ]);
  expect(problems).toEqual([`Failed to execute SQL query: ${failing}`]);
  expect(await neon.query(app.branch.branchId, "select a from t")).toEqual([{ a: "a;b" }]);
  expect(await getNeonContext(app.branch)).toMatch(
    /## Tables\nfunction f \(\)\nCREATE .*begin return new.*\nt \(a text, "dueAt" date, id integer NOT NULL IDENTITY\)\ntrigger g \(\) CREATE .*\nv \(a text\) WITH \(security_invoker=true\) AS SELECT (t\.)?a\s+FROM t;\n/s,
  );

  const marked = db
    .select()
    .from(versions)
    .all()
    .find(({ appId }) => appId === app.id);
  const restore = (timestamp: string) =>
    restoreNeonBranch({
      ...app.branch,
      sourceBranchId: app.branch.branchId,
      timestamp,
      preserveUnderName: `before ${timestamp}`,
    });
  // A gateway gave up before Neon had answered, and was still away a moment later.
  server.script(/\/restore$/, async (request) => {
    await neon.respond(request, new URL(request.url).pathname.replace("/neon", ""));
    server.script(/GET .*\/branches$/, () => new Response(null, { status: 504 }));
    return new Response(null, { status: 504 });
  });
  const { parentId } = await restore(marked?.neonDbTimestamp ?? "");
  expect(neon.branches.get(parentId ?? "")?.name).toMatch(/^before/);
  expect(await getNeonContext(app.branch)).toContain("## Tables\nNone yet.\n");
  expect(await restore("2001-01-01T00:00:00Z").catch(neonRetentionWindowText)).toBe("6 hours");
});

test("SQL for a project without a branch fails, and does not go to Supabase instead", async () => {
  const app = host.addApp(undefined, { neonProjectId: "n", supabaseProjectId: "s" });
  const answer = addAnswer(host.addChat(app.id), sqlTag("select 1"));
  await processFullResponseActions(sqlTag("select 1"), answer.chatId, answer);
  expect(storedMessage(answer)?.content).toContain("No active Neon branch found");
});

test("after a crash in a test run the real branch comes back before the copy is deleted", async () => {
  const app = await addLinkedApp();
  const real = envText(app);
  const { branchId, databaseUrl } = await createNeonTestBranch(loadApp(app.id));
  await writeDatabaseUrlEnv({ appPath: app.folder, connectionUri: databaseUrl });

  server.script(/connection_uri/, refuse(500));
  const copy = { appId: app.id, newAppName: "Copy", withHistory: false };
  await expect(window.request(appContracts.copyApp, copy)).rejects.toThrow("couldn't restore");
  expect(loadApp(app.id).neonTestBranchId).toBe(branchId);

  server.script(/^DELETE/, refuse(500));
  await reconcileNeonTestBranches();
  expect(envText(app)).toBe(real);
  expect(loadApp(app.id).neonTestBranchId).toBe(cleanupOnlyBranchPrefix + branchId);

  await reconcileNeonTestBranches();
  expect(neon.branches.has(branchId)).toBe(false);
  expect(loadApp(app.id).neonTestBranchId).toBeNull();
});

test.each([
  ["for tests", writeNeonEnvVars],
  ["of an old version", writeDatabaseUrlEnv],
])("on a copy %s, no variable leads to the real database", async (_, write) => {
  const domain = "c-2.eu-central-1.aws.neon.tech";
  const uri = (endpoint: string) => `postgres://user:pw@${endpoint}.${domain}/db`;
  const envFor = (endpoint: string) =>
    [
      `DATABASE_URL="${uri(endpoint)}"`,
      `POSTGRES_URL="${uri(endpoint)}"`,
      `POSTGRES_PRISMA_URL="${uri(`${endpoint}-pooler`)}"`,
      `PGHOST=${endpoint}.${domain}`,
      `VITE_NEON_AUTH_URL=https://${endpoint}.neonauth.${domain}/db/auth`,
      `OTHER_URL="${uri("ep-real-1-other")}"`,
      "",
    ].join("\r\n");
  const app = host.addApp({
    ".env.local": envFor("ep-real-1"),
    ".env": `DIRECT=${uri("ep-real-1")}`,
  });
  for (const endpoint of ["ep-copy-2", "ep-real-1"]) {
    await write({ appPath: app.folder, connectionUri: uri(endpoint), frameworkType: null });
    const direct = endpoint === "ep-real-1" ? "" : `DIRECT=${uri(endpoint)}\r\n`;
    expect(envText(app).replaceAll('"', "")).toBe(envFor(endpoint).replaceAll('"', "") + direct);
  }
});

test("a lasting switch of the branch leaves variables alone that may mean one branch for good", async () => {
  const uri = (endpoint: string) => `postgres://user:pw@${endpoint}.eu-central-1.aws.neon.tech/db`;
  const app = host.addApp({
    ".env.local": ["DATABASE_URL", "DIRECT_URL", "TEST_DATABASE_URL"]
      .map((key) => `${key}=${uri("ep-dev-1")}\n`)
      .join(""),
  });
  const connectionUri = uri("ep-production-2");
  const to = { appPath: app.folder, connectionUri, frameworkType: null, isSwitch: true };
  await writeNeonEnvVars(to);
  expect(envText(app)).toContain(`DIRECT_URL=${connectionUri}\n`);
  expect(envText(app)).toContain(`TEST_DATABASE_URL=${uri("ep-dev-1")}\n`);
});

test("for Vite, .env.development must not name the database that .env.local should", async () => {
  const shared = { ".env.development": "DATABASE_URL=postgres://localhost/db" };
  await assertEnvLocalCounts(host.addApp({ ...shared, "next.config.ts": "" }).folder);
  const { folder } = host.addApp({ ...shared, "vite.config.ts": "" });
  await expect(assertEnvLocalCounts(folder)).rejects.toThrow("Move DATABASE_URL from there");
});

test("an app that was disconnected after such a crash can run again", async () => {
  const app = await addLinkedApp();
  const { branchId } = await createNeonTestBranch(loadApp(app.id));
  await window.request(neonContracts.unsetAppProject, { appId: app.id });
  expect(await reconcileNeonTestBranch(loadApp(app.id))).toBe(true);
  expect(loadApp(app.id).neonTestBranchId).toBe(cleanupOnlyBranchPrefix + branchId);
});

test("a template's migration tool gets Enter for a question that arrives in pieces", async () => {
  const app = await addLinkedApp({
    "package.json": JSON.stringify({ scripts: { "migrate:create": "node tool.cjs" } }),
    "tool.cjs": `process.stdout.write("Is a created or ren");
      setTimeout(() => console.log("amed from another column?"), 50);
      process.stdin.once("data", () => {
        require("fs").writeFileSync("migration.ts", "");
        process.stdout.write("Migration created at migration.ts", () => process.exit());
      });`,
  });
  app.write({ "draft.txt": "Not yet" });
  const { output } = await window.request(miscContracts.quaysideMigrateCreate, { appId: app.id });
  expect(output).not.toContain("npm warn");
  expect(app.git("show", "--format=%s", "--name-only")).toBe(
    "Generate database migration file\n\nmigration.ts",
  );
});

describe("an expiring token", () => {
  beforeEach(() => writeSettings({ neon: accountTokens({ token: "old", ageSeconds: 3300 }) }));
  const list = () => window.request(neonContracts.listProjects, undefined);

  test("is refreshed once for all requests", async () => {
    await Promise.all([list(), list(), list()]);
    expect(server.requests.filter(({ path }) => path.endsWith("/refresh"))).toHaveLength(1);
  });

  test("stays stored when the relay refuses, and the user is asked to sign in again", async () => {
    server.script(/refresh/, refuse(401));
    const refusal = { kind: "auth", message: expect.stringContaining("Sign in to Neon again.") };
    await expect(list()).rejects.toMatchObject(refusal);
    expect(readSettings().neon?.accessToken?.value).toBe("old");
    writeSettings({ neon: accountTokens({ token: "revoked" }) });
    await expect(list()).rejects.toMatchObject(refusal);
  });
});
