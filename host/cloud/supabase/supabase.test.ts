/*
 * Drives the Supabase features from the outside: requests go through the window of a test host, or
 * a model's answer is applied to an app, while a local server plays Supabase and the OAuth relay.
 * The checks then look at the results, at the requests which that server recorded, and at the
 * state of the fake project or the app's repository. Host and server are shared by all tests, so
 * the server is reset and the sign-in written anew before each. Most tests start from
 * `addLinkedApp`, which links through the real handler.
 */
import { readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { loadApp } from "#host/apps/app-records.ts";
import { tag } from "#host/chat/test-support/answers.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { accountTokens, OAuthRelayService } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { applyAnswer, sqlTag } from "../test-support/answers.ts";
import { analyzeSharedModuleImpact } from "./dependency-analysis/import-graph.ts";
import { deploySupabaseFunction } from "./functions.ts";
import { writeSupabaseMigrationFile } from "./sql.ts";
import { getSupabaseContext } from "./prompt-context.ts";
import { checkSupabaseRls } from "./row-security.ts";
import { createSupabaseTestUser, reconcileSupabaseTestUsers } from "./test-users.ts";

const supabase = new SupabaseService();
/**
 * One server plays both services, so `server.requests` holds token refreshes along with the calls
 * to Supabase.
 */
const server = serveForTests(supabase, new OAuthRelayService());
const host = startTestHost();
const { window } = host;
const { organizationSlug } = supabase;

/**
 * Overwrites the stored tokens, so a test can change the sign-in halfway by calling it again.
 */
const signIn = (tokens = accountTokens()) =>
  writeSettings({ supabase: { organizations: { [organizationSlug]: tokens } } });

beforeEach(() => {
  server.reset();
  signIn();
});

/**
 * Returns the link in the shape that the deploying functions take, with `supabaseProjectId`,
 * whereas the contract calls the same id `projectId`.
 */
async function addLinkedApp(files?: Record<string, string>) {
  const project = await supabase.addProject("Shop");
  const app = host.addApp(files);
  const link = { appId: app.id, projectId: project.id, organizationSlug };
  await window.request(supabaseContracts.setAppProject, link);
  return { app, project, link: { appId: app.id, supabaseProjectId: project.id, organizationSlug } };
}

test("one refresh serves all requests, and a rate limit is waited out", async () => {
  const { app } = await addLinkedApp();
  // At an age of 3300 seconds the token is due for a refresh, which the count of refresh requests
  // below relies on.
  signIn(accountTokens({ token: "old", ageSeconds: 3300 }));
  // The zero in `Retry-After` keeps the wait from slowing the test. The owner's address, expected
  // below, can only come from a repeated request for the members.
  server.script(
    /members/,
    () => new Response(null, { status: 429, headers: { "Retry-After": "0" } }),
  );
  // Sent together, so that both meet the old token. One after the other, the second would find it
  // refreshed already and prove nothing about sharing.
  const [organizations, details] = await Promise.all([
    window.request(supabaseContracts.listOrganizations, undefined),
    window.request(appContracts.getApp, app.id),
  ]);
  expect(organizations).toEqual([
    { organizationSlug, name: "Acme", ownerEmail: "ann@example.com" },
  ]);
  expect(details.supabaseProjectName).toBe("Shop");
  expect(server.requests.filter(({ path }) => path.endsWith("/refresh"))).toHaveLength(1);

  // The same refusal shows in three ways: the app loads without a name, the list of projects
  // rejects, and the organization is listed with its problem. The projects reject because the only
  // connected organization failed, which counts as all of them.
  signIn(accountTokens({ token: "revoked" }));
  expect((await window.request(appContracts.getApp, app.id)).supabaseProjectName).toBeNull();
  const refusal = "Supabase no longer accepts your sign-in.";
  await expect(window.request(supabaseContracts.listAllProjects, undefined)).rejects.toMatchObject({
    kind: "auth",
    message: expect.stringContaining(refusal),
  });
  expect(await window.request(supabaseContracts.listOrganizations, undefined)).toEqual([
    { organizationSlug, problem: expect.stringContaining(refusal) },
  ]);
});

test("an app loads while Supabase hangs, and gets its project's name afterwards", async () => {
  const { app } = await addLinkedApp();
  // Holds back the list of projects until the test resolves it, which makes the hang exact and
  // free of timers.
  const released = Promise.withResolvers<void>();
  server.script(/projects$/, async (request) => {
    await released.promise;
    return supabase.respond(request, "/v1/projects");
  });
  const name = async () => (await window.request(appContracts.getApp, app.id)).supabaseProjectName;
  expect([await name(), await name()]).toEqual([null, null]);
  // Two loads but one request: the second does not ask again while the first is still open.
  expect(server.requests).toHaveLength(1);

  // The spy has to be in place before the answer is released, or the event could pass unseen.
  const published = vi.spyOn(queryInvalidationBus, "publish");
  released.resolve();
  // The event comes from work that no request waits for, so the test has to poll for it.
  await expect.poll(() => published.mock.lastCall?.[0]).toEqual([{ family: "app", appId: app.id }]);
  expect(await name()).toBe("Shop");
});

test.each(["..", "a/../../organizations?"])(
  "the id %j cannot leave its path",
  async (projectId) => {
    // The request may well be refused. What counts is only that nothing was sent outside the path
    // of the projects, so a rejection is ignored.
    await window
      .request(supabaseContracts.listBranches, { projectId, organizationSlug })
      .catch(() => {});
    expect(server.requests.filter(({ path }) => !path.includes("/v1/projects/"))).toEqual([]);
  },
);

test("SQL goes on after a failure, becomes a migration, and shows in the next prompt", async () => {
  writeSettings({ enableSupabaseWriteSqlMigration: true });
  // The existing number 7 makes the next file 8, padded to `0008`.
  const { app, link } = await addLinkedApp({ "supabase/migrations/0007_first.sql": "" });
  const schema = `create extension citext; create table notes (body citext); create policy own on notes using (true);
    create view short with (security_invoker = true) as select left(body, 9) from notes;
    create function touch() returns trigger language plpgsql as $$ begin return new; end $$;
    create trigger touched before update on notes for each row execute function touch();`;
  // The failing statement comes first, to show that the two after it still run.
  const tags = [sqlTag("drop table missing"), sqlTag("select 1"), sqlTag(schema)];
  expect(await applyAnswer(host, app, tags)).toEqual([
    "Failed to execute SQL query: drop table missing",
  ]);
  // Both successful queries are counted, but only one file: `select 1` leaves no migration.
  expect(app.git("log", "-1", "--format=%s")).toBe("wrote 1 file(s), executed 2 SQL queries");
  expect(app.git("show", "HEAD:supabase/migrations/0008_a_change.sql")).toBe(schema);

  const context = await getSupabaseContext(link);
  // The kinds appear in alphabetical order because the schema query sorts by `result_type`. The
  // `s` flag lets the pattern run across line breaks.
  expect(context).toMatch(
    /MAIL_KEY.*"functions".*touch.*"policies".*own.*"tables".*body.*"triggers".*"views".*security_invoker=true.*left/s,
  );
  // A secret shows by its name, never its value. `citext_eq` comes with the extension created
  // above, and functions that belong to an extension are left out.
  expect(context).not.toMatch(/mail-secret|sb_secret|citext_eq/);
});

// A number needs at least four digits to count. In the first case `12_other.sql` and `notes.sql`
// therefore give -1, and 7 leads to `0008`. In the second the timestamp is the highest number and
// simply goes up by one.
test.each([
  [["0007_first.sql", "12_other.sql", "notes.sql"], "0008_add_a_table.sql"],
  [["0007_first.sql", "20260131120000_users.sql"], "20260131120001_add_a_table.sql"],
])("after the migrations %j comes %s", async (names, next) => {
  const folder = "supabase/migrations";
  const app = host.addApp(Object.fromEntries(names.map((name) => [`${folder}/${name}`, ""])));
  // The colon and the space after it are one run of other characters, so they become a single
  // underscore.
  expect(await writeSupabaseMigrationFile(app.folder, "", "Add a: Table")).toBe(
    `${folder}/${next}`,
  );
});

test("the logs of edge functions come since a time, the oldest first", async () => {
  const { app, project } = await addLinkedApp();
  const day = 24 * 60 * 60_000;
  const now = Date.now();
  // At 90 seconds of age it lies before the first start time, 60 seconds back, and within the
  // second.
  project.log("old", { time: now - 90_000 });
  project.log("[mail] Sent", { time: now - 2000 });
  project.log("Failed", { time: now - 1000, level: "error" });
  const read = (timestampStart: number) =>
    window.request(supabaseContracts.getEdgeLogs, {
      appId: app.id,
      projectId: project.id,
      organizationSlug,
      timestampStart,
    });
  // `toMatchObject` also compares the length of an array, so the old entry must be absent. The
  // source name `mail` is taken from the brackets in the message.
  expect(await read(now - 60_000)).toMatchObject([
    { message: "[mail] Sent", sourceName: "mail", level: "info", timestamp: now - 2000 },
    { message: "Failed", level: "error" },
  ]);
  expect(await read(now - 3 * day)).toHaveLength(3);
});

describe("edge functions", () => {
  // Reads `folder`, which is declared further down. That works because it is called only from the
  // tests, after the whole block has been set up.
  const inFunctions = (files: Record<string, string>) => ({
    "node_modules/typescript/package.json": "{}",
    ...Object.fromEntries(Object.entries(files).map(([path, text]) => [`${folder}/${path}`, text])),
  });
  const folder = "supabase/functions";
  const write = (path: string, text = "") => tag("write", { path: `${folder}/${path}` }, text);
  // Takes everything after `slug=`, so a deployment that only bundles shows up with its
  // `&bundleOnly=true`.
  const deploys = () =>
    server.requests.flatMap(({ path }) => /deploy\?slug=(.*)/.exec(path)?.[1] ?? []);

  test("are deployed at once until a shared module changes, then with those that import it", async () => {
    const { app, project, link } = await addLinkedApp(
      inFunctions({
        "old/index.ts": "",
        "gone/index.ts": "",
        "user/index.ts": 'import "../_shared/util.ts";',
        "unfinished/draft.ts": "",
      }),
    );
    for (const slug of ["old", "gone"])
      await deploySupabaseFunction({ ...link, appPath: app.folder, functionName: slug });
    // The two deployments above must not count in `deploys()` below.
    server.reset();
    // Stands for functions that are on the project without the app having deployed them,
    // `unfinished` even though its folder has no entry point.
    for (const slug of ["unfinished", "billing"]) project.functions.set(slug, {});
    const problems = await applyAnswer(host, app, [
      write("bad/index.ts", "broken"),
      write("_shared/util.ts", "export {};"),
      write("later/index.ts"),
      tag("rename", { from: `${folder}/old`, to: `${folder}/moved` }),
      tag("delete", { path: `${folder}/gone` }),
    ]);
    expect(problems).toEqual([`Failed to deploy Supabase function: ${folder}/bad/index.ts`]);
    // `later` is written after the shared module and goes as a bundle, together with `user`, which
    // was not written at all but imports that module. `bad` and `moved` are deployed on their own.
    expect(deploys().toSorted()).toEqual([
      "bad",
      "later&bundleOnly=true",
      "moved",
      "user&bundleOnly=true",
    ]);
    const served = () => [...project.functions.keys()].toSorted().join(" ");
    // Neither the deletion nor the rename takes a function off the project: `gone` and `old` are
    // still served.
    expect(served()).toBe("billing gone later moved old unfinished user");
    // The upload carries the imported module along, and an import map that the app's files do not
    // have.
    expect(Object.keys(project.functions.get("user") ?? {})).toEqual([
      "user/index.ts",
      "_shared/util.ts",
      "user/import_map.json",
    ]);
  });

  test("that the app has deployed and lost are deleted when the user agrees", async () => {
    const files = inFunctions({ "a/index.ts": "", "b/index.ts": "", "c/index.ts": "" });
    const { app, project, link } = await addLinkedApp(files);
    const appId = app.id;
    const leftover = () => window.request(supabaseContracts.listLeftoverFunctions, { appId });
    const settle = (names: string[], keep = false) =>
      window.request(supabaseContracts.settleLeftoverFunctions, { appId, names, keep });
    for (const functionName of ["a", "b", "c"])
      await deploySupabaseFunction({ ...link, appPath: app.folder, functionName });
    // These were never deployed by the app, so they must not be offered for deletion.
    for (const slug of ["billing", "webhook"]) project.functions.set(slug, {});
    expect(await leftover()).toEqual([]);

    // One function loses its whole folder, the other only its entry point. Both count as lost.
    await applyAnswer(host, app, [
      tag("delete", { path: `${folder}/a` }),
      tag("delete", { path: `${folder}/b/index.ts` }),
      write("_shared/util.ts"),
    ]);
    // With no branch checked out nothing is offered, although `a` and `b` are gone from the files.
    app.git("checkout", "--detach");
    expect(await leftover()).toEqual([]);
    app.git("checkout", "-");
    // `c` disappears on this branch only and is still in the other one, so it is not offered.
    app.git("checkout", "-b", "other");
    app.git("rm", "-r", `${folder}/c`);
    app.git("commit", "-m", "Without c");
    expect(await leftover()).toEqual(["a", "b"]);
    app.git("checkout", "-");
    // The five are `a`, `b`, `c`, `billing` and `webhook`: listing alone deletes nothing.
    expect([await leftover(), project.functions.size]).toEqual([["a", "b"], 5]);
    // Asks for more than was offered. Only `a` is deleted, as the last check shows.
    await settle(["a", "c", "billing"]);
    // Keeping `b` takes it off the list but leaves it on the project.
    await settle(["b"], true);
    expect(await leftover()).toEqual([]);
    expect([...project.functions.keys()]).toEqual(["b", "c", "billing", "webhook"]);
  });

  test("are deployed once for all their files, and not without their entry point", async () => {
    const files = ["kept/index.ts", "kept/old.ts", "gone/index.ts", "gone/util.ts"];
    const { app, project } = await addLinkedApp(
      inFunctions(Object.fromEntries(files.map((path) => [path, ""]))),
    );
    for (const slug of ["kept", "gone"]) project.functions.set(slug, {});
    // Leaves `kept/index.ts` in place and deletes the other three, so `kept` can be deployed again
    // while `gone` has lost its entry point.
    const problems = await applyAnswer(host, app, [
      ...files.slice(1).map((path) => tag("delete", { path: `${folder}/${path}` })),
      write("new/util.ts"),
      write("new/index.ts"),
    ]);
    // `new` is deployed once for its two files. `gone` is not deployed, yet stays on the project.
    expect([problems, deploys()]).toEqual([[], ["new", "kept"]]);
    expect([...project.functions.keys()]).toEqual(["kept", "gone", "new"]);
    // The name is given in an array because a plain string would be split at its dot.
    expect(project.functions.get("kept")).not.toHaveProperty(["kept/old.ts"]);
  });

  test("follow a saved shared module; one that fails stops no other", async () => {
    const { app, project } = await addLinkedApp(
      inFunctions({ "a/index.ts": "broken", "b/index.ts": "", "b/import_map.json": "own" }),
    );
    const edit = { appId: app.id, filePath: `${folder}/_shared/x.ts`, content: "new" };
    // The warning names `a`, which fails to bundle. The next check shows that `b` got the new
    // module all the same, and kept its own import map.
    expect((await window.request(appContracts.editAppFile, edit)).warning).toContain(
      "Failed to bundle a",
    );
    expect(project.functions.get("b")).toMatchObject({
      "_shared/x.ts": "new",
      "b/import_map.json": "own",
    });
  });

  // The function's own import map wins, then its `deno.json`, then the map shared by all
  // functions. With none of them, a map in the function's folder is named although the app has no
  // such file.
  test.each([
    [["a/import_map.json", "a/deno.json"], "a/import_map.json"],
    [["a/deno.json", "import_map.json"], "a/deno.json"],
    [["import_map.json"], "import_map.json"],
    [[], "a/import_map.json"],
  ])("with the files %j take their imports from %s", async (names, importMap) => {
    const files = Object.fromEntries(names.map((name) => [name, "{}"]));
    const { app, link } = await addLinkedApp(inFunctions({ "a/index.ts": "", ...files }));
    const deploy = deploySupabaseFunction({ ...link, appPath: app.folder, functionName: "a" });
    expect(await deploy).toMatchObject({ import_map_path: importMap });
  });

  test("stay closed to callers without a sign-in where the project wants that", async () => {
    // `a` has a comment behind its value, which must not spoil the reading. `b` has a section
    // without the setting and ends up with false.
    const config = "[functions.a]\nverify_jwt = true # staff only\n[functions.b]\nenabled = true\n";
    const { app, link } = await addLinkedApp({
      ...inFunctions({ "a/index.ts": "", "b/index.ts": "" }),
      "supabase/config.toml": config,
    });
    for (const [functionName, verify_jwt] of [["a", true] as const, ["b", false] as const])
      expect(
        await deploySupabaseFunction({ ...link, appPath: app.folder, functionName }),
      ).toMatchObject({ verify_jwt });
  });

  test("have files beside them that belong to none", async () => {
    const { app } = await addLinkedApp(inFunctions({ "deno.json": "{}", "_shared/x.ts": "" }));
    const edit = { appId: app.id, filePath: `${folder}/deno.json`, content: '{"imports": {}}' };
    expect((await window.request(appContracts.editAppFile, edit)).warning).toBeUndefined();
    const removal = tag("delete", { path: `${folder}/_shared` });
    expect(await applyAnswer(host, app, [write(".env", "A=1"), removal])).toEqual([]);
    // None of the three changes, to the shared `deno.json`, to `.env` and to `_shared`, belongs to
    // a function or reaches one that exists.
    expect(deploys()).toEqual([]);
  });

  test("never upload a file that a link leads to outside the app", async () => {
    const { app, link } = await addLinkedApp(inFunctions({ "a/index.ts": "" }));
    // The link leads to this test file, which exists but lies outside the app. The deployment has
    // to fail as a whole, not leave the file out.
    symlinkSync(import.meta.filename, join(app.folder, folder, "a/leak.ts"));
    const deploy = deploySupabaseFunction({ ...link, appPath: app.folder, functionName: "a" });
    await expect(deploy).rejects.toThrow("outside the app");
  });

  // A list names the functions to deploy again, and may be empty. A string is part of the reason
  // why the analysis gives up and takes all functions.
  test.each([
    ['export * from "../_shared/outer";', ["a"]],
    ['await import("../_shared/inner.ts");', ["a"]],
    ['import "npm:zod"; import "./index.ts";', []],
    ['import "zod";', "unknown_bare_specifier:zod"],
    ['import "../_shared/inner.js";', "unresolved_relative_import"],
    ['import "../../../src/a.ts";', "relative_import_outside_supabase_functions"],
    ["import(name);", "non_literal_dynamic_import"],
    ['require("./a");', "commonjs_require"],
    ['import a = require("./a");', "import_equals_require"],
    ["const = ;", "parse_failure"],
  ])("are analysed: %s", async (source, expected) => {
    // Only `inner.ts` counts as changed, so the first case finds `a` just by following the import
    // through `outer.ts`.
    const shared = { "_shared/outer.ts": 'import "./inner.ts";', "_shared/inner.ts": "" };
    const { folder: appPath } = host.addApp(inFunctions({ "a/index.ts": source, ...shared }));
    const changedSharedModulePaths = [`${folder}/_shared/inner.ts`];
    expect(await analyzeSharedModuleImpact({ appPath, changedSharedModulePaths })).toEqual(
      typeof expected === "string"
        ? { kind: "all", reason: expect.stringContaining(expected) }
        : { kind: "partial", functionNames: expected },
    );
  });
});

test("a test user that is left over blocks the next one until it is gone, with its rows", async () => {
  const { app, project, link } = await addLinkedApp();
  const { userId } = await createSupabaseTestUser(loadApp(app.id));
  // One row belongs to the test user and one to nobody, and `notes` has no row security while
  // `safe` has it.
  await supabase.query(
    project,
    `create table notes (owner_id uuid); insert into notes values ('${userId}'), (null);
     create table safe (); alter table safe enable row level security;`,
  );
  expect(await checkSupabaseRls(link)).toEqual({ tablesWithoutRls: ["notes"] });

  // Makes the deletion of the leftover user fail, so creating the next one has to be refused.
  server.script(/^DELETE/, () => new Response(null, { status: 500 }));
  await expect(createSupabaseTestUser(loadApp(app.id))).rejects.toThrow("Couldn't clean up");
  await reconcileSupabaseTestUsers();
  expect([project.users.size, loadApp(app.id).supabaseTestUserId]).toEqual([0, null]);
  // The row without an owner survives, since the cleanup deletes by the user's id.
  expect(await supabase.query(project, "select * from notes")).toEqual([{ owner_id: null }]);
});

describe("the legacy key", () => {
  const file = "src/integrations/supabase/client.ts";
  const line = 'const SUPABASE_PUBLISHABLE_KEY =\n  "legacy-anon-key";\n';
  // The same declaration inside a comment and inside a template must not be taken for the real
  // one, nor the `//` of the address for the start of a comment.
  const decoys = `/*\n${line}*/\nconst url = "https://a.b", text = \`\n${line}\`;\n`;

  // An uncommitted edit is switched too but gets no commit, so the count stays at 1.
  test.each([
    { source: decoys + line, isEdited: false, outcome: "switched", commits: "2" },
    { source: line, isEdited: true, outcome: "switched", commits: "1" },
    { source: decoys, isEdited: false, outcome: "not-applicable", commits: "1" },
  ])("is $outcome, with $commits commits", async ({ source, isEdited, outcome, commits }) => {
    const { app } = await addLinkedApp({ [file]: isEdited ? "" : source });
    // Where the file was added empty, this leaves an uncommitted edit. Elsewhere it writes what is
    // there already.
    app.write({ [file]: source });
    const result = await window.request(supabaseContracts.switchAppToPublishableKey, {
      appId: app.id,
    });
    expect([result.outcome, app.git("rev-list", "--count", "HEAD")]).toEqual([outcome, commits]);
    // The pattern wants the key right before the end of the file, so only the last declaration is
    // replaced. The decoys alone end in a backtick and stay as they are.
    expect(readFileSync(join(app.folder, file), "utf8")).toBe(
      source.replace(/legacy-anon-key(?=";\n$)/, "sb_publishable_local"),
    );
  });
});
