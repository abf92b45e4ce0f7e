import { readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import type { LostData } from "#bridge/shared/data-return.ts";
import { loadApp, updateApp } from "#host/apps/app-records.ts";
import { parseEnvFile } from "#host/apps/env-file.ts";
import { markCurrentVersion } from "#host/cloud/neon/timestamps.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { supabaseProjectUrl } from "#host/cloud/supabase/client.ts";
import { clientFile } from "#host/cloud/supabase/client-file.ts";
import { sqlTag } from "#host/cloud/test-support/answers.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { found } from "#testing/services/routes.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { commit, openPreview } from "../test-support/test-preview.ts";

const model = scriptModel();
const neon = new NeonService();
const supabase = new SupabaseService();
const server = serveForTests(neon, supabase);
const host = startTestHost();
type Preview = Awaited<ReturnType<typeof openPreview>>;

const orders = { rows: 0, objects: ["orders"] };
const lastRequest = () => JSON.stringify(model.requests.at(-1));

/** An app whose second version has added a table. */
async function setUp() {
  writeSettings({ neon: accountTokens() });
  const app = host.addApp({ "next.config.ts": "", ".gitignore": ".env*.local\n", "page.ts": "1" });
  await host.window.request(neonContracts.createProject, { appId: app.id, name: "shop" });
  const development = found(loadApp(app.id).neonDevelopmentBranchId ?? undefined);
  const first = app.git("rev-parse", "HEAD");
  await markCurrentVersion(loadApp(app.id));
  await neon.query(development, "CREATE TABLE orders (id int)");
  commit(app, { "page.ts": "2" });

  /** What the running app would be connected to. */
  async function connection() {
    const entries = parseEnvFile(readFileSync(join(app.folder, ".env.local"), "utf8"));
    const env = Object.fromEntries(entries.map(({ key, value }) => [key, value]));
    const branch = found(/br-\d+/.exec(env.DATABASE_URL ?? "")?.[0]);
    return {
      isDevelopment: branch === development,
      canPush: env.VELKRIN_STUDIO_DISABLE_DB_PUSH !== "true",
      hasOrders: await neon.query(branch, "SELECT FROM orders").then(
        () => true,
        () => false,
      ),
    };
  }
  return { app, first, development, connection, preview: await openPreview(host.window, app.id) };
}

test("a turn waits for the database that is being created, and can be stopped meanwhile", async () => {
  writeSettings({ neon: accountTokens() });
  const { id: appId } = host.addApp({ "next.config.ts": "", ".gitignore": ".env*.local\n" });
  const chat = await TestChat.open(host.openWindow(), host.addChat(appId));
  const [begun, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  server.script(/POST .*\/projects$/, async (request) => {
    begun.resolve();
    await released.promise;
    return neon.respond(request, "/projects");
  });
  const creation = host.window.request(neonContracts.createProject, { appId, name: "shop" });
  await begun.promise;
  const stopped = await chat.submit("Build a shop");
  await chat.cancel();
  await chat.completionOf(stopped);

  const turn = await chat.submit("Build a shop");
  await Promise.race([chat.completionOf(turn), setTimeout(1000)]);
  expect(model.requests).toEqual([]);
  released.resolve();
  await creation;
  await chat.completionOf(turn);
  expect(JSON.stringify(model.requests[0])).toContain("# Neon Project Info");
});

const unchanged = { isDevelopment: true, canPush: true, hasOrders: true };

test("the database follows a preview, the return and a restore", async () => {
  const { app, first, development, connection, preview } = await setUp();
  const production = found([...neon.branches.values()].findLast((branch) => branch.default)).id;
  const request = { appId: app.id, branchId: production };
  await host.window.request(neonContracts.setActiveBranch, request);
  const shown = await preview.run({ type: "SELECT_VERSION", versionId: first });
  expect(shown.message).toContain("What you enter in it is not kept");
  expect(await connection()).toEqual({ isDevelopment: false, canPush: false, hasOrders: false });
  const closed = await preview.run({ type: "CLOSE" });
  expect(closed.message).toContain("development branch of the database is active now");
  expect(await connection()).toEqual(unchanged);
  expect(loadApp(app.id).neonActiveBranchId).toBe(development);
  const env = readFileSync(join(app.folder, ".env.local"), "utf8");
  expect(env).toContain(`NEON_AUTH_BASE_URL=https://${development}.`);

  const { message } = await preview.run({
    type: "RESTORE",
    versionId: first,
    toldLoss: orders,
  });
  expect(message).toBe("Successfully restored to version (including database)");
  expect(await connection()).toEqual({ ...unchanged, hasOrders: false });

  const { project_id } = found(neon.branches.get(development));
  const branchNames = () =>
    [...neon.branches.values()]
      .filter((branch) => branch.project_id === project_id)
      .map(({ name }) => name);
  await vi.waitFor(() => expect(branchNames()).toEqual(["main", "development"]));
  await markCurrentVersion(loadApp(app.id));
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  expect(await connection()).toEqual({ isDevelopment: false, canPush: false, hasOrders: false });
  expect(branchNames()).toEqual(["main", "development", "preview"]);

  // From there to the newest version, whose data are the present ones.
  const versionId = app.git("rev-parse", "main");
  const newest = await preview.run({ type: "SELECT_VERSION", versionId });
  expect(newest.message).toContain("What you enter in it is kept");
  expect(await connection()).toEqual({ isDevelopment: true, canPush: false, hasOrders: false });
});

test("an undo takes back the SQL of its answer, a redo runs it again, and other data stay", async () => {
  const { app, development, preview } = await setUp();
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  const answer = async (...tags: string[]) => {
    model.reply(tags.join("\n"));
    await chat.send("Go", { requestedChatMode: "build" });
  };
  const undo = async () => {
    const { messages } = await chat.load();
    const messageId = messages.at(-1)!.id;
    await preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  };
  const state = async () => [
    readFileSync(join(app.folder, "page.ts"), "utf8"),
    ...(
      await neon.query(
        development,
        "SELECT tablename FROM pg_tables WHERE schemaname = 'public' ORDER BY 1",
      )
    ).map(({ tablename }) => tablename),
  ];
  const page = formatResponseTag("write", { path: "page.ts" }, "3");
  await answer(page, sqlTag("CREATE TABLE notes (id int)"));
  expect(await state()).toEqual(["3", "notes", "orders"]);
  await undo();
  expect(await state()).toEqual(["2", "orders"]);
  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  expect(await state()).toEqual(["3", "notes", "orders"]);
  const to = { versionId: app.git("rev-parse", "HEAD") };
  await undo();
  expect(await state()).toEqual(["2", "orders"]);
  // The data from before the redo are not those of its version.
  const request = { appId: app.id, to, branch: null };
  const redone = await host.window.request(versionContracts.describeRestoredData, request);
  expect(redone.isMissing).toBe(true);

  // Without a version of its own, and with other data by the time of the redo.
  await answer(sqlTag("CREATE TABLE notes (id int)"));
  await undo();
  expect(await state()).toEqual(["2", "orders"]);
  await neon.query(development, "CREATE TABLE later (id int)");
  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  expect(await state()).toEqual(["2", "later", "notes", "orders"]);
  await undo();
  expect(await state()).toEqual(["2", "later", "orders"]);

  await answer(page);
  expect(lastRequest()).not.toContain("No undo reaches");
  await neon.query(development, "CREATE TABLE since (id int)");
  await undo();
  expect(await state()).toEqual(["2", "later", "orders", "since"]);
});

test("a restore takes back the SQL of the later answers, and its redo runs it again", async () => {
  const { app, development, preview } = await setUp();
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  for (const [page, table] of ["3", "4", "5"].entries()) {
    const tags = [formatResponseTag("write", { path: "page.ts" }, table)];
    if (page > 0) tags.push(sqlTag(`CREATE TABLE page_${table} (id int)`));
    model.reply(tags.join("\n"));
    await chat.send("Go", { requestedChatMode: "build" });
  }
  const tables = "SELECT FROM pg_tables WHERE tablename LIKE 'page%'";
  const [, answer] = (await chat.load()).messages;
  const toldLoss = { rows: 0, objects: ["page_5"] };
  await preview.run({ type: "RESTORE", versionId: answer!.commitHash!, toldLoss });
  expect(await neon.query(development, tables)).toHaveLength(0);
  const undone = await host.window.request(versionContracts.getUndoneTurn, { chatId: chat.id });
  expect(undone?.isDatabaseBehind).toBe(false);
  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  expect(await neon.query(development, tables)).toHaveLength(2);
});

test("an undo names the rows that came since its SQL, and can leave the database alone", async () => {
  const { app, development, preview } = await setUp();
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  model.reply(sqlTag("CREATE TABLE notes (id int); INSERT INTO notes VALUES (1), (2)"));
  await chat.send("Go", { requestedChatMode: "build" });
  const undo = { chatId: chat.id, messageId: (await chat.load()).messages.at(-1)!.id };
  const findRows = async () =>
    (await host.window.request(versionContracts.findLaterChanges, { appId: app.id, ...undo }))?.data
      .lost?.rows;
  expect(await findRows()).toBe(0);
  await neon.query(
    development,
    "INSERT INTO notes VALUES (3); UPDATE notes SET id = 4 WHERE id = 1",
  );
  expect(await findRows()).toBe(2);
  await preview.run({ type: "UNDO", ...undo, overwrite: true, leavesData: true });
  expect(await neon.query(development, "SELECT id FROM notes ORDER BY id")).toHaveLength(3);
});

test("an undo takes back SQL that has run although its answer was lost", async () => {
  const { app, development, preview } = await setUp();
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  const respond = neon.respond.bind(neon);
  const spy = vi.spyOn(neon, "respond").mockImplementation(async (request, path) => {
    const isLost = (await request.clone().text()).includes("CREATE TABLE notes");
    const response = await respond(request, path);
    return isLost ? new Response("Gateway timeout", { status: 504 }) : response;
  });
  model.reply(sqlTag("CREATE TABLE notes (id int)"));
  await chat.send("Go", { requestedChatMode: "build" });
  spy.mockRestore();
  const find = "SELECT to_regclass('notes')::text AS found";
  expect(await neon.query(development, find)).toEqual([{ found: "notes" }]);
  const undo = { chatId: chat.id, messageId: (await chat.load()).messages.at(-1)!.id };
  const asked = await host.window.request(versionContracts.findLaterChanges, {
    appId: app.id,
    ...undo,
  });
  const toldLoss = asked?.data.lost ?? null;
  await preview.run({ type: "UNDO", ...undo, overwrite: true, toldLoss });
  expect(await neon.query(development, find)).toEqual([{ found: null }]);

  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  expect(await neon.query(development, find)).toEqual([{ found: "notes" }]);
  expect(await chat.answer()).not.toContain("The connection was lost");
});

test("until the database has followed an undo or a redo, the chat says so", async () => {
  const { app, preview } = await setUp();
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  model.reply(sqlTag("CREATE TABLE notes (id int)"));
  await chat.send("Go", { requestedChatMode: "build" });
  const texts = await chat.texts();
  const messageId = (await chat.load()).messages.at(-1)!.id;
  const readUndone = () => host.window.request(versionContracts.getUndoneTurn, { chatId: chat.id });

  // What a kill would leave at that moment.
  let whileItRuns: string[] = [];
  let isBehind: boolean | undefined;
  const respond = neon.respond.bind(neon);
  vi.spyOn(neon, "respond").mockImplementation(async (request, path) => {
    if (path === "/sql") whileItRuns = await chat.texts();
    if (path.endsWith("/restore")) isBehind = (await readUndone())?.isDatabaseBehind;
    return respond(request, path);
  });
  await preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  expect([isBehind, (await readUndone())?.isDatabaseBehind]).toEqual([true, false]);

  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  expect(whileItRuns.at(-1)).toContain("The database is without the SQL of this answer");
  expect(await chat.texts()).toEqual(texts);

  await preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  const { currentEpoch } = queryInvalidationBus.synchronize(0);
  server.script(/ \/neon\/sql/, () => Response.json({}, { status: 503 }), { times: Infinity });
  const { kind } = await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  server.reset();
  expect(kind).toBe("error");
  // The answer is back without its SQL.
  const { invalidations } = queryInvalidationBus.synchronize(currentEpoch);
  const outdated = { family: "chat", chatId: chat.id };
  expect(invalidations.flatMap(({ scopes }) => scopes)).toContainEqual(outdated);
});

test("undo and redo leave production as it is", async () => {
  const { app, development, preview } = await setUp();
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, host.addChat(app.id));
  const production = found([...neon.branches.values()].findLast((branch) => branch.default)).id;
  const select = (branchId: string) =>
    host.window.request(neonContracts.setActiveBranch, { appId: app.id, branchId });
  const answer = async (query: string) => {
    model.reply(sqlTag(query));
    await chat.send("Go", { requestedChatMode: "build" });
  };
  const undo = async () => {
    const messageId = (await chat.load()).messages.at(-1)!.id;
    return preview.run({ type: "UNDO", chatId: chat.id, messageId, overwrite: false });
  };

  await answer("CREATE TABLE notes (id int)");
  await undo();
  await select(production);
  await preview.run({ type: "REDO", chatId: chat.id, overwrite: false });
  await neon.query(development, "SELECT FROM notes");
  await expect(neon.query(production, "SELECT FROM notes")).rejects.toThrow("does not exist");

  await answer("CREATE TABLE live (id int)");
  const { id: messageId } = (await chat.load()).messages.at(-1)!;
  await host.window.request(proposalContracts.approveProposal, { chatId: chat.id, messageId });
  expect((await undo()).message).toContain("database of production stays as it is");
  await neon.query(production, "SELECT FROM live");
  expect(loadApp(app.id).neonActiveBranchId).toBe(production);
});

/** A chat that sends SQL, and what is asked and done about it. */
async function openSqlChat(
  { id: appId }: TestApp,
  preview: Preview,
  openedId = host.addChat(appId),
) {
  writeSettings({ autoApproveChanges: true });
  const chat = await TestChat.open(host.window, openedId);
  const { id: chatId } = chat;
  const idOf = async (index: number) => (await chat.load()).messages.at(index)!.id;
  return {
    chat,
    async answer(...tags: string[]) {
      model.reply(tags.join("\n"));
      await chat.send("Go", { requestedChatMode: "build" });
    },
    async asked() {
      const request = { appId, chatId, messageId: await idOf(-1) };
      return (await host.window.request(versionContracts.findLaterChanges, request))?.data;
    },
    undo: async (toldLoss?: LostData) =>
      preview.run({ type: "UNDO", chatId, messageId: await idOf(-1), overwrite: true, toldLoss }),
    redo: () => preview.run({ type: "REDO", chatId, overwrite: false }),
    async restoreTo(index: number, restoreCodebase = true) {
      const point = { chatId, messageId: await idOf(index) };
      const to = { appId, to: point, branch: null };
      const asked = await host.window.request(versionContracts.describeRestoredData, to);
      const intent = { type: "RESTORE_TO_MESSAGE", ...point, restoreCodebase } as const;
      return { asked, ...(await preview.run({ ...intent, toldLoss: asked.lost })) };
    },
  };
}

const tablesOf = async (branch: string) => {
  const query = "SELECT tablename FROM pg_tables WHERE schemaname = 'public' ORDER BY 1";
  return (await neon.query(branch, query)).map(({ tablename }) => tablename);
};

test("an undo names what another chat has made since, whose answer can then be carried out again", async () => {
  const { app, development, preview } = await setUp();
  const first = await openSqlChat(app, preview);
  const second = await openSqlChat(app, preview);
  await first.answer(sqlTag("CREATE TABLE notes (id int)"));
  await second.answer(sqlTag("CREATE TABLE tides (id int); CREATE TYPE size AS ENUM ('s')"));
  const ours = "CREATE SCHEMA morvint_studio; CREATE TABLE morvint_studio.a ()";
  await neon.query(development, `CREATE EXTENSION citext; ${ours}`);
  const lost = { rows: 0, objects: ["citext", "size", "tides"] };
  const laterChats = [(await second.chat.load()).title];
  expect(await first.asked()).toEqual({ lost, staying: [], isMissing: false, laterChats });

  expect((await first.undo()).message).toContain("The database was changed a moment ago");
  const { currentEpoch } = queryInvalidationBus.synchronize(0);
  await first.undo(lost);
  expect(await tablesOf(development)).toEqual(["orders"]);
  expect(await second.chat.answer()).toContain("The database is without the SQL of this answer");
  // A window may show that chat, too.
  const { invalidations } = queryInvalidationBus.synchronize(currentEpoch);
  const outdated = { family: "chat", chatId: second.chat.id };
  expect(invalidations.flatMap(({ scopes }) => scopes)).toContainEqual(outdated);
  await second.undo();
  await second.redo();
  expect(await tablesOf(development)).toEqual(["orders", "tides"]);
  expect(await second.chat.answer()).not.toContain("is without the SQL");
  await first.redo();
  expect(await tablesOf(development)).toEqual(["notes", "orders", "tides"]);
});

test("the SQL of an answer that a fork has, too, runs once", async () => {
  const { app, development, preview } = await setUp();
  const first = await openSqlChat(app, preview);
  await first.answer(sqlTag("INSERT INTO orders VALUES (7)"));
  await first.answer("You're welcome.");
  const { createdChatId } = await first.restoreTo(2, false);
  const fork = await openSqlChat(app, preview, createdChatId!);
  const missing = "The database is without the SQL of this answer";
  const kept = () => neon.query(development, "TABLE orders");

  await first.undo();
  expect((await first.asked())?.laterChats).toEqual([]);
  await first.undo();
  expect(await fork.chat.answer()).toContain(missing);
  await first.redo();
  expect(await fork.chat.answer()).not.toContain(missing);
  await fork.undo();
  expect(await kept()).toEqual([]);
  await fork.redo();
  expect(await kept()).toEqual([{ id: 7 }]);

  // Also where one of the two is undone.
  await first.undo();
  await fork.undo();
  await fork.redo();
  await first.redo();
  expect(await kept()).toEqual([{ id: 7 }]);

  // What a restore has taken back, the fork lacks, though it is newer.
  await first.answer(sqlTag("INSERT INTO orders VALUES (8)"));
  for (const undone of [1, 2]) {
    await first.restoreTo(2);
    expect(await kept()).toEqual([{ id: 7 }]);
    for (let left = undone; left > 0; left--) await first.undo();
    for (let left = undone; left > 0; left--) await first.redo();
    expect(await kept()).toEqual([{ id: 7 }, { id: 8 }]);
  }
});

test("SQL that waits for its approval in a chat and its fork runs once", async () => {
  const { app, development, preview } = await setUp();
  const first = await openSqlChat(app, preview);
  writeSettings({ autoApproveChanges: false });
  await first.answer(sqlTag("INSERT INTO orders VALUES (7)"));
  await first.answer("It is order 7.");
  const { createdChatId } = await first.restoreTo(2, false);
  for (const chatId of [createdChatId!, first.chat.id]) {
    const chat = await TestChat.open(host.window, chatId);
    const { id: messageId } = (await chat.load()).messages[1]!;
    await host.window.request(proposalContracts.approveProposal, { chatId, messageId });
  }
  expect(await neon.query(development, "TABLE orders")).toEqual([{ id: 7 }]);
  const { chat } = first;
  expect((await chat.load()).messages[1]).toMatchObject({ approvalState: "approved" });
});

test("SQL that a later answer has made up for does not run once more", async () => {
  const { app, development, preview } = await setUp();
  const first = await openSqlChat(app, preview);
  const second = await openSqlChat(app, preview);
  const fill = sqlTag("INSERT INTO orders VALUES (7)");
  await first.answer(sqlTag("CREATE TABLE notes (id int)"));
  await second.answer(fill);
  await first.undo((await first.asked())!.lost!);
  await first.answer(fill);
  await second.undo();
  expect((await second.redo()).message).toContain("did not run again");
  expect(await neon.query(development, "TABLE orders")).toEqual([{ id: 7 }]);
  expect(await second.chat.answer()).toContain("The database is without the SQL of this answer");
});

test("an undo also tells another app on the same database that its data are gone", async () => {
  const { app, development, preview } = await setUp();
  const { neonProjectId } = loadApp(app.id);
  const link = { neonProjectId, neonDevelopmentBranchId: development };
  const copy = host.addApp({ "page.ts": "1" }, { ...link, neonActiveBranchId: development });
  const first = await openSqlChat(app, preview);
  const second = await openSqlChat(copy, await openPreview(host.window, copy.id));
  await first.answer(sqlTag("CREATE TABLE notes (id int)"));
  await second.answer(sqlTag("CREATE TABLE tides (id int)"));
  await first.undo((await first.asked())!.lost!);
  expect(await second.chat.answer()).toContain("The database is without the SQL of this answer");
  const to = { versionId: copy.git("rev-parse", "HEAD") };
  copy.write({ "page.ts": "2" });
  copy.git("commit", "-qam", "Change");
  const request = { appId: copy.id, to, branch: null };
  expect(await host.window.request(versionContracts.describeRestoredData, request)).toMatchObject({
    isMissing: true,
  });
});

test("an undo names the rows that came while its SQL ran, and none of its own", async () => {
  const { app, development, preview } = await setUp();
  const { answer, asked } = await openSqlChat(app, preview);
  const order = () => neon.query(development, "INSERT INTO orders VALUES (7)");
  const runBetweenOrders = async (request: Request) => {
    const isOwn = (await request.clone().text()).includes("CREATE TABLE notes");
    if (isOwn) await order();
    const response = await neon.respond(request, "/sql");
    if (isOwn) await order();
    return response;
  };
  server.script(/ \/neon\/sql$/, runBetweenOrders, { times: Infinity });
  await answer(sqlTag("CREATE TABLE notes (id int); INSERT INTO notes VALUES (1), (2), (3)"));
  server.reset();
  expect((await asked())?.lost).toEqual({ rows: 2, objects: [] });
});

test("new turns and the SQL of others wait until an undo has taken the database back", async () => {
  const { app, preview, development } = await setUp();
  const [first, second] = [await openSqlChat(app, preview), await openSqlChat(app, preview)];
  await first.answer(sqlTag("CREATE TABLE notes (id int)"));
  const other = model.stream();
  const running = await second.chat.submit("Go", { requestedChatMode: "build" });
  await other.requested;
  const third = await openSqlChat(app, preview);
  let later: Promise<void> | undefined;
  server.script(/\/restore$/, async (request) => {
    later = third.answer("Done");
    other.write(sqlTag("CREATE TABLE tides (id int)"));
    other.end();
    await second.chat.shows("tides");
    return neon.respond(request, new URL(request.url).pathname.replace("/neon", ""));
  });
  await first.undo();
  await Promise.all([later, second.chat.completionOf(running)]);
  expect(await tablesOf(development)).toEqual(["orders", "tides"]);
  expect(await second.chat.answer()).not.toContain("is without the SQL");
  expect(lastRequest()).toContain("orders (id integer)");
  expect(lastRequest()).not.toContain("notes (id integer)");
});

test("a restore names the rows that it costs, and later versions come back without data", async () => {
  const { app, first, development, preview } = await setUp();
  const newest = app.git("rev-parse", "HEAD");
  await neon.query(development, "INSERT INTO orders VALUES (1), (2)");
  const ask = (versionId: string) => {
    const request = { appId: app.id, to: { versionId }, branch: null };
    return host.window.request(versionContracts.describeRestoredData, request);
  };
  const lost = { rows: 2, objects: ["orders"] };
  expect(await ask(first)).toEqual({ lost, staying: [], isMissing: false });
  // Neon answers when the data have gone back.
  const isMarking = Promise.withResolvers<void>();
  const isRestored = Promise.withResolvers<void>();
  server.script(/ \/neon\/sql$/, async (request) => {
    isMarking.resolve();
    await isRestored.promise;
    return neon.respond(request, "/sql");
  });
  const marked = markCurrentVersion(loadApp(app.id));
  await isMarking.promise;
  await preview.run({ type: "RESTORE", versionId: first, leavesData: true });
  expect(await tablesOf(development)).toEqual(["orders"]);
  const restore = (toldLoss?: LostData) =>
    preview.run({ type: "RESTORE", versionId: first, toldLoss });
  for (const told of [undefined, { ...lost, rows: 0 }, { ...lost, objects: [] }])
    expect((await restore(told)).message).toContain("The database was changed a moment ago");
  await neon.query(development, "INSERT INTO orders VALUES (3)");
  await restore(lost);
  expect(await tablesOf(development)).toEqual([]);
  isRestored.resolve();
  await marked;

  expect(await ask(newest)).toEqual({ lost: null, staying: [], isMissing: true });
  const { kind, message } = await preview.run({ type: "RESTORE", versionId: newest });
  expect([kind, message]).toEqual(["warning", expect.stringContaining("no data of this version")]);
});

test("a restore to a message takes back the SQL that has run since without a new version", async () => {
  const { app, development, preview } = await setUp();
  const { answer, restoreTo } = await openSqlChat(app, preview);
  for (const name of ["a", "b", "c"]) await answer(sqlTag(`CREATE TABLE ${name} (id int)`));
  const { asked, message, createdChatId } = await restoreTo(2);
  expect(asked.lost?.objects).toEqual(["c"]);
  expect(message).toBe("Successfully restored to version (including database)");
  expect(await tablesOf(development)).toEqual(["a", "orders"]);
  model.reply("I make them again.");
  await (await TestChat.open(host.window, createdChatId!)).send("Go");
  expect(lastRequest()).not.toContain("No undo reaches");
});

test("a preview shows the data that a restore of its version brings back", async () => {
  const { app, development, preview } = await setUp();
  const { answer, chat } = await openSqlChat(app, preview);
  await answer(formatResponseTag("write", { path: "page.ts" }, "3"));
  await answer(sqlTag("CREATE TABLE a (id int)"));
  await answer(formatResponseTag("write", { path: "page.ts" }, "4"));
  const versionId = (await chat.load()).messages[1]!.commitHash!;
  await preview.run({ type: "SELECT_VERSION", versionId });
  expect(await tablesOf(loadApp(app.id).neonPreviewBranchId!)).toEqual(["orders"]);
  await preview.run({ type: "RESTORE", versionId });
  expect(await tablesOf(development)).toEqual(["orders"]);
});

test("a version comes back with its own data, whatever SQL ran for the uncommitted work after it", async () => {
  const { app, development, preview } = await setUp();
  const { answer } = await openSqlChat(app, preview);
  const versionId = app.git("rev-parse", "HEAD");
  await answer(sqlTag("CREATE TABLE notes (id int)"));
  app.write({ "page.ts": "3" });
  await answer(sqlTag("CREATE TABLE sales (id int)"));
  await answer(sqlTag("CREATE TABLE tides (id int)"));
  commit(app, { "page.ts": "4" });

  await preview.run({ type: "SELECT_VERSION", versionId });
  expect(await tablesOf(loadApp(app.id).neonPreviewBranchId!)).toEqual(["notes", "orders"]);
  const toldLoss = { rows: 0, objects: ["sales", "tides"] };
  await preview.run({ type: "RESTORE", versionId, toldLoss });
  expect(await tablesOf(development)).toEqual(["notes", "orders"]);
});

test("a version that was left without any SQL comes back with its data, too", async () => {
  const { app, development, preview } = await setUp();
  const { answer } = await openSqlChat(app, preview);
  const versionId = app.git("rev-parse", "HEAD");
  app.write({ "page.ts": "3" });
  const request = { appId: app.id, message: "Three", isSafeguard: true };
  await host.window.request(gitContracts.commitChanges, request);
  // At once, as after "Save and go back".
  await preview.run({ type: "SELECT_VERSION", versionId });
  expect(await tablesOf(loadApp(app.id).neonPreviewBranchId!)).toEqual(["orders"]);
  await preview.run({ type: "CLOSE" });
  await answer(sqlTag("CREATE TABLE sales (id int)"));
  await preview.run({ type: "RESTORE", versionId, toldLoss: { rows: 0, objects: ["sales"] } });
  expect(await tablesOf(development)).toEqual(["orders"]);
});

test.each(["one chat", "two chats"])(
  "a restore to a message in the middle of uncommitted work of %s keeps the SQL before it",
  async (authors) => {
    const { app, development, preview } = await setUp();
    const a = await openSqlChat(app, preview);
    const b = authors === "one chat" ? a : await openSqlChat(app, preview);
    for (const [page, [table, { answer }]] of Object.entries({ a, b }).entries()) {
      app.write({ "page.ts": `work ${page}` });
      await answer(sqlTag(`CREATE TABLE ${table} (id int)`));
    }
    commit(app, { "page.ts": "3" });
    await b.restoreTo(-2);
    expect(readFileSync(join(app.folder, "page.ts"), "utf8")).toBe("work 1");
    expect(await tablesOf(development)).toEqual(["a", "orders"]);
  },
);

test("what is entered between uncommitted work and its first SQL outlives a restore", async () => {
  const { app, development, preview } = await setUp();
  const { answer, restoreTo } = await openSqlChat(app, preview);
  app.write({ "page.ts": "3" });
  await answer("The files are changed.");
  await neon.query(development, "INSERT INTO orders VALUES (1)");
  await answer(sqlTag("CREATE TABLE a (id int)"));
  await restoreTo(2);
  expect(await tablesOf(development)).toEqual(["orders"]);
  expect(await neon.query(development, "SELECT FROM orders")).toHaveLength(1);
});

test("a version keeps its data when a later answer is undone", async () => {
  const { app, development, preview } = await setUp();
  const { answer, undo } = await openSqlChat(app, preview);
  const versionId = app.git("rev-parse", "HEAD");
  app.write({ "page.ts": "3" });
  await answer(sqlTag("CREATE TABLE a (id int)"));
  await answer(sqlTag("CREATE TABLE b (id int)"));
  await undo();
  await answer(sqlTag("CREATE TABLE c (id int)"));
  commit(app, { "page.ts": "4" });
  await preview.run({ type: "RESTORE", versionId, toldLoss: { rows: 0, objects: ["a", "c"] } });
  expect(await tablesOf(development)).toEqual(["orders"]);
});

test("the newest version keeps the present data when only edits are dropped", async () => {
  const { app, development, preview } = await setUp();
  const { answer } = await openSqlChat(app, preview);
  const versionId = app.git("rev-parse", "HEAD");
  const request = { appId: app.id, to: { versionId }, branch: null };
  const ask = async () =>
    (await host.window.request(versionContracts.describeRestoredData, request)).lost;
  app.write({ "page.ts": "3" });
  await answer(sqlTag("CREATE TABLE a (id int)"));
  expect(await ask()).toEqual({ rows: 0, objects: ["a"] });
  const files = await host.window.request(gitContracts.getUncommittedFiles, { appId: app.id });
  await host.window.request(gitContracts.discardChanges, { appId: app.id, files });
  await vi.waitFor(async () => expect(await ask()).toBeNull());

  await answer(sqlTag("ALTER TABLE orders ADD owner text NOT NULL"));
  app.write({ "page.ts": "3" });
  await answer("More edits follow.");
  await preview.run({ type: "RESTORE", versionId });
  expect(readFileSync(join(app.folder, "page.ts"), "utf8")).toBe("2");
  expect(await tablesOf(development)).toEqual(["a", "orders"]);
  await neon.query(development, "SELECT owner FROM orders");
});

test("an undo says that it leaves Supabase as it is, unless the answer has only read", async () => {
  writeSettings({ supabase: { organizations: { [supabase.organizationSlug]: accountTokens() } } });
  const project = await supabase.addProject("Shop");
  const app = host.addApp({ "page.ts": "1" });
  updateApp(app.id, {
    supabaseProjectId: project.id,
    // As after the choice of another branch and of this one again.
    supabaseParentProjectId: project.id,
    supabaseOrganizationSlug: supabase.organizationSlug,
  });
  const chat = await openSqlChat(app, await openPreview(host.window, app.id));
  const staying = [{ service: "Supabase", database: project.id, isProduction: true }];
  await chat.answer(sqlTag("CREATE TABLE notes (id int)"));
  expect(await chat.asked()).toEqual({ lost: null, staying, isMissing: false });
  expect((await chat.undo()).message).toContain("SQL on Supabase can't be taken back");
  await chat.redo();
  await chat.answer(sqlTag("SELECT count(*) FROM notes"));
  expect(await chat.asked()).toEqual({ lost: null, staying: [], isMissing: false });
  expect((await chat.restoreTo(0)).asked).toMatchObject({ staying });
  // Or the model would run the same SQL again.
  for (let undone = 0; undone < 2; undone++) await chat.undo();
  await chat.answer("Yes.");
  expect(lastRequest()).toMatch(/No undo reaches.*CREATE TABLE notes/);
});

test.each([
  [clientFile, "const SUPABASE_URL = "],
  [".env", "VITE_SUPABASE_URL="],
])("a version tells of another Supabase project in %s", async (file, start) => {
  const app = host.addApp({ [file]: `${start}"${supabaseProjectUrl("former")}"` });
  const versionId = app.git("rev-parse", "HEAD");
  updateApp(app.id, { supabaseProjectId: "present" });
  commit(app, { [file]: "" });
  const preview = await openPreview(host.window, app.id);
  for (const type of ["SELECT_VERSION", "RESTORE"] as const) {
    const { message } = await preview.run({ type, versionId });
    expect(message).toContain("works with the Supabase project former");
  }
});

test("a refused checkout leaves the app on its own database", async () => {
  const { app, first, connection, preview } = await setUp();
  app.write({ "page.ts": "mine" });

  expect((await preview.run({ type: "SELECT_VERSION", versionId: first })).kind).toBe("error");
  expect(await connection()).toEqual(unchanged);
});

test("the code is restored even when its data have expired", async () => {
  const { app, first, development, connection, preview } = await setUp();
  const { history } = found(neon.branches.get(development));
  // Emptied, not removed: the restore's own mark may fall into the same second.
  for (const time of history.keys()) history.set(time, "");

  const { message } = await preview.run({ type: "RESTORE", versionId: first, toldLoss: orders });
  expect(message).toContain("older than your database's restore window (6 hours)");
  expect([app.git("show", "HEAD:page.ts"), await connection()]).toEqual(["1", unchanged]);
});

test("a restore makes room for the branch that it adds", async () => {
  const { first, development, preview } = await setUp();
  const parent = found(neon.branches.get(development));
  const namesOfProject = () =>
    [...neon.branches.values()]
      .filter(({ project_id }) => project_id === parent.project_id)
      .map(({ name }) => name);
  const own = ["main", "development", "own"];
  await neon.addBranch(parent, "own");
  while (namesOfProject().length < 10) await neon.addBranch(parent, "preserve_of-a-kill");

  const { message } = await preview.run({ type: "RESTORE", versionId: first, toldLoss: orders });
  expect(message).toBe("Successfully restored to version (including database)");
  expect(namesOfProject()).toEqual([...own, expect.stringContaining("preserve_")]);

  while (namesOfProject().length < 10) await neon.addBranch(parent, "own");
  const { message: warning } = await preview.run({ type: "SELECT_VERSION", versionId: first });
  expect(warning).toContain("branches limit exceeded. Delete what you no longer need in Neon");
});

test("while Neon fails, only the code goes back, and an old version can be left", async () => {
  const { app, first, connection, preview } = await setUp();
  const fail = () => Response.json({ message: "Down" }, { status: 503 });
  const restore = async (leavesData: boolean) =>
    (await preview.run({ type: "RESTORE", versionId: first, leavesData })).message;
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  server.script(/ \/neon/, fail, { times: Infinity });
  expect(await restore(false)).toContain("Down");
  expect(preview.state.type).toBe("previewing");
  expect(await connection()).toEqual({ isDevelopment: false, canPush: false, hasOrders: false });

  expect((await preview.run({ type: "CLOSE" })).kind).not.toBe("error");
  expect(preview.state.type).toBe("closed");
  expect([app.git("show", "HEAD:page.ts"), await connection()]).toEqual(["2", unchanged]);
  await restore(true);
  server.reset();
  expect([app.git("show", "HEAD:page.ts"), await connection()]).toEqual(["1", unchanged]);
});

test("an old version whose data the app would not reach says so", async () => {
  const { app, first, connection, preview } = await setUp();
  app.write({ ".env.development.local": "DATABASE_URL=postgres://localhost/db" });
  const { message } = await preview.run({ type: "SELECT_VERSION", versionId: first });
  expect(message).toContain("Move DATABASE_URL from there to .env.local");
  expect(await connection()).toEqual({ ...unchanged, canPush: false });
});

test("an app that the user has led to a database of his own stays there", async () => {
  const { app, first, preview } = await setUp();
  const own = "DATABASE_URL=postgres://ann:secret@db.test/shop";
  const readOwn = () =>
    /^DATABASE_URL=.*/m.exec(readFileSync(join(app.folder, ".env.local"), "utf8"))?.[0];
  const { id: branchId } = found([...neon.branches.values()].findLast((branch) => branch.default));
  await host.window.request(neonContracts.setActiveBranch, { appId: app.id, branchId });
  app.write({ ".env.local": `${own}\n` });
  expect((await preview.run({ type: "SELECT_VERSION", versionId: first })).kind).toBeUndefined();
  expect(readOwn()).toBe(own);
  await preview.run({ type: "CLOSE" });
  expect(readOwn()).toBe(own);
  const restored = await preview.run({ type: "RESTORE", versionId: first, toldLoss: orders });
  expect(restored.message).toContain("the database that the app uses stays as it is");
  expect(readOwn()).toBe(own);
});

test("an app leaves an old version even when its branch is gone from Neon", async () => {
  const { app, first, development, preview } = await setUp();
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  neon.branches.delete(development);
  const { kind, message } = await preview.run({ type: "CLOSE" });
  expect([kind, message]).toEqual(["warning", expect.stringContaining("is no longer in Neon")]);
  expect(app.git("show", "HEAD:page.ts")).toBe("2");
});
