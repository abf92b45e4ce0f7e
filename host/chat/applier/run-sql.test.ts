/*
 * Runs answers that hold SQL through `processFullResponseActions` against test services for
 * Supabase and Neon, and checks what the databases and the stored messages hold afterwards. The
 * tests share one host, one server and both services, so a test adds projects, an app and a chat
 * of its own. The account tokens must be in the settings before an answer is applied. Failures of
 * SQL are mostly read from the content of the message, as they end up there instead of being
 * thrown. Two tests script the server to cut off a reply, or to look at the database of the host
 * in the middle of a request.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { db, messages } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { SupabaseService } from "#testing/services/supabase.ts";
import { addAnswer, tag } from "../test-support/answers.ts";
import { readAnswerTags } from "../history/answer-tags.ts";
import { describeLastingCalls } from "../history/sub-agent-calls.ts";
import { findAnswer } from "../records/find-answer.ts";
import { processFullResponseActions } from "./apply-response.ts";
import { reportCutSql } from "./run-sql.ts";

const supabase = new SupabaseService();
const neon = new NeonService();
const server = serveForTests(supabase, neon);
const host = startTestHost();

const sql = (query: string) => tag("execute-sql", {}, query);

/**
 * Adds a project at both services but links the app to only one of them, so that the same test
 * body can run for either.
 */
async function addDatabase(service: string) {
  writeSettings({ supabase: accountTokens(), neon: accountTokens() });
  const project = await supabase.addProject("Shop");
  const { id, project_id } = await neon.addProject("Shop");
  const isNeon = service === "neon";
  return {
    app: host.addApp(
      {},
      isNeon
        ? { neonProjectId: project_id, neonActiveBranchId: id }
        : { supabaseProjectId: project.id },
    ),
    // Asks the service directly and not through the app, so a check neither depends on the code
    // under test nor meets a scripted reply.
    query: (text: string) => (isNeon ? neon.query(id, text) : supabase.query(project, text)),
  };
}

test("a statement runs once, however often its answer is approved", async () => {
  writeSettings({ supabase: accountTokens() });
  const project = await supabase.addProject("Shop");
  const app = host.addApp({ "a.txt": "" }, { supabaseProjectId: project.id });
  const text = [
    sql("create table orders (n int)"),
    sql("insert into orders values (1)"),
    tag("write", { path: "a.txt" }, "new"),
  ].join("\n");
  const answer = addAnswer(host.addChat(app.id), text);
  const approve = () => processFullResponseActions(text, answer.chatId, answer);

  // Git refuses to commit with a cleanup mode that it does not know. The SQL has run by then, so
  // the answer stays half applied.
  app.git("config", "commit.cleanup", "unknown");
  expect((await approve()).error).toContain("Failed to create commit");
  // Its file still waits for the user.
  reportCutSql();
  app.git("config", "--unset", "commit.cleanup");
  expect(await approve()).toEqual({ updatedFiles: true });
  // A second run of the insert would show here as two rows.
  expect(await supabase.query(project, "select n from orders")).toEqual([{ n: 1 }]);
});

// The misspelt column `nmae` makes the copy fail. The DROP after it must then be held back, as it
// would delete the only rows, while the unrelated CREATE still runs.
test("drops no table after the copy of its rows has failed", async () => {
  const { app, query } = await addDatabase("neon");
  await query("CREATE TABLE guests AS SELECT 'Ann' AS name");
  const text = [
    "CREATE TABLE people AS SELECT nmae FROM guests",
    "DROP TABLE guests",
    "CREATE TABLE boats (name text)",
  ]
    .map(sql)
    .join("\n");
  const answer = addAnswer(host.addChat(app.id), text);
  await processFullResponseActions(text, answer.chatId, answer);
  // One query proves both: it would fail if `guests` were dropped, and also if `boats` had not
  // been created.
  expect(await query("SELECT * FROM guests LEFT JOIN boats USING (name)")).toEqual([
    { name: "Ann" },
  ]);
  expect(findAnswer(answer.chatId, answer.messageId)?.content).toMatch(
    /query: DROP TABLE guests.*was not run.*has failed/s,
  );
});

// Rejecting can discard the file, but SQL that has run stays in the database. The outcomes
// therefore have to name it, or a later answer would create the table again.
test("a rejection after a failed approval tells of the SQL that has run", async () => {
  const { app } = await addDatabase("supabase");
  const text = sql("create table orders (n int)") + tag("write", { path: "a.txt" }, "new");
  const answer = addAnswer(host.addChat(app.id), text);
  app.git("config", "commit.cleanup", "unknown");
  await processFullResponseActions(text, answer.chatId, answer);
  await host.window.request(proposalContracts.rejectProposal, answer);
  const { content } = findAnswer(answer.chatId, answer.messageId)!;
  expect(readAnswerTags(content, "rejected", { writesTags: true }).outcomes).toEqual([
    expect.stringContaining("nothing of them was done but the SQL"),
    expect.stringMatching(/had run before.*create table orders/s),
  ]);
});

// Postgres reads `c.wipe` as `wipe(c)` when `c` has no such column, so what looks like a plain
// read can call a function that deletes rows.
test.each(["supabase", "neon"])(
  "a function of the app that looks like a column deletes nothing at %s",
  async (service) => {
    const { app, query } = await addDatabase(service);
    const body = "RETURNS int LANGUAGE sql AS 'DELETE FROM customers RETURNING 1'";
    await query(`CREATE TABLE customers AS SELECT 1 AS n; CREATE TABLE notes (n int);
      CREATE FUNCTION wipe(customers) ${body}; CREATE FUNCTION wipe(int) ${body}`);
    const run = async (text: string) => {
      const answer = addAnswer(host.addChat(app.id), sql(text));
      await processFullResponseActions(sql(text), answer.chatId, answer);
      return findAnswer(answer.chatId, answer.messageId)?.content;
    };
    // A SELECT alone is stopped by the database itself, since the DELETE inside the function fails
    // in a read-only transaction. The INSERTs below need to write, so they must be refused by name
    // before they run.
    expect(await run("SELECT c.wipe FROM customers c")).toContain("read-only transaction");
    // The forms differ in what is passed to the function: a whole row, a number from a set, a
    // column in parentheses, and a literal.
    for (const text of [
      "INSERT INTO notes SELECT c.wipe FROM customers c",
      "INSERT INTO notes SELECT c.wipe FROM generate_series(1, 2) c",
      "INSERT INTO notes SELECT (c.n).wipe FROM customers c",
      // A read-only transaction would let it end connections.
      "SELECT (1).pg_terminate_backend",
    ])
      expect(await run(text)).toMatch(/"\w+" is a function, not a column/);
    expect(await query("SELECT * FROM customers")).toHaveLength(1);
    // A real column in the same form must still pass. The single row in `notes` also shows that
    // the refused INSERTs have added none.
    await run("INSERT INTO notes SELECT c.n FROM customers c");
    expect(await query("SELECT n FROM notes")).toEqual([{ n: 1 }]);
  },
);

// Postgres does not let a transaction use an enum value that it has itself added to an existing
// type. Run as one transaction, these three statements would fail, so the new value has to be
// committed before the default and the row use it.
test.each(["supabase", "neon"])("a new value of an enum is used at once at %s", async (service) => {
  const { app, query } = await addDatabase(service);
  await query("CREATE TYPE status AS ENUM ('new'); CREATE TABLE orders (status status)");
  const text = sql(`ALTER TYPE status ADD VALUE 'archived';
    ALTER TABLE orders ALTER status SET DEFAULT 'archived'; INSERT INTO orders DEFAULT VALUES`);
  const answer = addAnswer(host.addChat(app.id), text);
  await processFullResponseActions(text, answer.chatId, answer);
  expect(await query("SELECT status FROM orders")).toEqual([{ status: "archived" }]);
});

test.each(["supabase", "neon"])(
  "SQL whose answer is lost may have run at %s, and is not called failed",
  async (service) => {
    const { app, query } = await addDatabase(service);
    await query("CREATE TABLE orders AS SELECT 100 AS price");
    const cutAnswer = new ReadableStream({ start: (stream) => stream.error(new Error("cut")) });
    // The service carries out the request, but its reply is dropped for a body that breaks off.
    // The host cannot tell this from SQL that never ran.
    server.script(/\/(sql|query)$/, async (request) => {
      const place = service === "neon" ? neon : supabase;
      await place.respond(request, new URL(request.url).pathname.slice(place.path.length));
      return new Response(cutAnswer);
    });
    writeSettings({ enableSupabaseWriteSqlMigration: true });
    const text = sql("UPDATE orders SET price = price * 2; ALTER TABLE orders ADD note text");
    const answer = addAnswer(host.addChat(app.id), text);
    await processFullResponseActions(text, answer.chatId, answer);
    expect(findAnswer(answer.chatId, answer.messageId)?.content).toContain(
      "so this SQL may have run",
    );
    const retry = { isRedo: true, additions: "" };
    expect(describeLastingCalls(answer.chatId, retry)).toMatch(/UPDATE orders.*: may have run/);
    // The price went from 100 to 200 and the column exists, so both statements ran once. Another
    // run of the UPDATE would have made it 400.
    expect(await query("TABLE orders")).toEqual([{ price: 200, note: null }]);
    // It belongs to the history of the schema all the same.
    expect(existsSync(join(app.folder, "supabase/migrations"))).toBe(service === "supabase");
  },
);

test.each(["supabase", "neon"])(
  "SQL during which the application has ended at %s counts as approved, and does not run again",
  async (service) => {
    const { app, query } = await addDatabase(service);
    await query("CREATE TABLE orders AS SELECT 100 AS price");
    const text = sql("UPDATE orders SET price = price * 2");
    const answer = addAnswer(host.addChat(app.id), text);
    const ofAnswer = eq(messages.id, answer.messageId);
    let atItsEnd: typeof messages.$inferSelect | undefined;
    server.script(/\/(sql|query)$/, async (request) => {
      // Keeps the message row as it is while the SQL is under way, which is what a host that ended
      // at this moment would find at its next start.
      atItsEnd = db.select().from(messages).where(ofAnswer).get();
      const place = service === "neon" ? neon : supabase;
      return place.respond(request, new URL(request.url).pathname.slice(place.path.length));
    });
    await processFullResponseActions(text, answer.chatId, answer);
    // Puts that row back after the answer has finished. The database of the service keeps its
    // change, as it would after a real end.
    db.update(messages).set(atItsEnd!).where(ofAnswer).run();
    reportCutSql();
    // The second call must find nothing left to report: splitting the content at the notice gives
    // two pieces only if it occurs once.
    reportCutSql();
    const { content, approvalState } = findAnswer(answer.chatId, answer.messageId)!;
    expect(content.split("so this SQL may have run")).toHaveLength(2);
    expect(approvalState).toBe("approved");
    await processFullResponseActions(text, answer.chatId, answer);
    // Still 200 and not 400, so the approval after the restart has skipped the UPDATE.
    expect(await query("TABLE orders")).toEqual([{ price: 200 }]);
  },
);
