/*
 * Drives the preview and migrate requests through a test host, against a test Neon service whose
 * branches answer real SQL. The usual path is that addApp gives production one row in "notes" and
 * changes only the development branch, preview plans the difference, migrate applies it by the
 * plan's id, and rows shows what production has become. A preview has to come first, because
 * migrate accepts only an id that a preview has stored. The service and the host are shared by the
 * tests, while addApp makes a project and an app of its own at each call.
 */
import { afterEach, expect, test, vi } from "vitest";
import { migrationContracts } from "#bridge/contracts/migration.ts";
import { neonContracts } from "#bridge/contracts/neon.ts";
import { loadApp, updateApp } from "#host/apps/app-records.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { NeonService } from "#testing/services/neon.ts";
import { accountTokens } from "#testing/services/oauth-relay.ts";
import { ensureNeonAuth } from "../neon/auth.ts";
import { restoreNeonBranch } from "../neon/branches.ts";
import { executeNeonSql } from "../neon/sql.ts";
import { markCurrentVersion } from "../neon/timestamps.ts";
import { withNotedChanges } from "../schema-diff/data-changes.ts";
import { findDestructiveStatements } from "./destructive-statements.ts";
import { takeTables } from "./table-locks.ts";

const neon = new NeonService();
serveForTests(neon);
const host = startTestHost();
// Some tests replace neon.respond or Date.now, which would otherwise stay replaced for the tests
// after them.
afterEach(() => vi.restoreAllMocks());

/**
 * The body is NULL on purpose: tests that make the column required rely on a production row that
 * breaks the rule.
 */
const notes = "CREATE TABLE notes (id int, body text); INSERT INTO notes VALUES (1, NULL);";
/**
 * A plan that was replaced, applied or has become too old is no longer found, so all three cases
 * give this message.
 */
const expired = "Migration plan expired or already applied.";

/**
 * The changes run on development after it has branched off, so they are exactly what a preview has
 * to find. An empty string leaves both branches alike.
 */
async function addApp(changes: string) {
  writeSettings({ neon: accountTokens() });
  const production = await neon.addProject("Notes");
  await neon.query(production.id, notes);
  const development = await neon.addBranch(production, "development");
  await neon.query(development.id, changes);
  const { id: appId } = host.addApp(undefined, {
    neonProjectId: production.project_id,
    neonDevelopmentBranchId: development.id,
  });
  return {
    appId,
    production,
    development,
    // Reads production, so a test sees what a migration did and not what development has.
    rows: () => neon.query(production.id, "TABLE notes"),
    preview: () => host.window.request(migrationContracts.preview, { appId }),
    migrate: ({ migrationId }: { migrationId: string }) =>
      host.window.request(migrationContracts.migrate, { appId, migrationId }),
  };
}

test("applies what was previewed, once, and marks what can lose data", async () => {
  // The semicolon inside 'a;b' must not split a statement. The inserted row is in development only
  // and must not reach production.
  const app = await addApp(`
    ALTER TABLE notes DROP body, ADD title text DEFAULT 'a;b', ALTER id TYPE bigint;
    CREATE INDEX ON notes (id); GRANT SELECT ON notes TO PUBLIC; INSERT INTO notes VALUES (2);`);
  const preview = await app.preview();
  expect(preview.destructiveStatements).toEqual([
    { index: 0, reason: "drop_column" },
    { index: 1, reason: "schema_hazard" },
    { index: 2, reason: "alter_column_type" },
  ]);

  // Both requests are under way at once. The lock on the migration's id lets the second start only
  // after the first has deleted the plan, so it is refused instead of running the statements
  // again. The refusal is turned into a string to compare both outcomes in one go.
  const outcomes = await Promise.all([app.migrate(preview), app.migrate(preview).catch(String)]);
  expect(outcomes).toEqual([{ success: true }, expect.stringContaining(expired)]);
  // The driver returns a bigint as a string, so "1" also proves the new type.
  expect(await app.rows()).toEqual([{ id: "1", title: "a;b" }]);
  // With equal schemas the plan has no transactions, and migrate answers without touching
  // production.
  expect(await app.migrate(await app.preview())).toEqual({ success: true, noChanges: true });
});

test.each([
  ['ALTER TABLE "notes" ALTER COLUMN "type" SET NOT NULL', []],
  [`ALTER TABLE "notes" ALTER COLUMN "kind" SET DEFAULT 'it''s a TYPE'`, []],
  ['ALTER TABLE "notes" ALTER COLUMN "id" TYPE bigint', ["alter_column_type"]],
])("%s is marked as %j", (sql, reasons) => {
  // The type "additive" keeps "schema_hazard" out, so only the patterns can give a reason here.
  const found = findDestructiveStatements([{ sql, type: "additive" }]);
  expect(found.map(({ reason }) => reason)).toEqual(reasons);
});

test("a migration says when development has changed since its preview", async () => {
  const app = await addApp("ALTER TABLE notes ADD title text");
  const preview = await app.preview();
  await neon.query(app.development.id, "ALTER TABLE notes ADD later text");
  // The stored statements run as previewed, so "later" is not added. The comparison made after the
  // migration finds it missing, and that gives isBehind.
  expect(await app.migrate(preview)).toEqual({ success: true, isBehind: true });
  expect(await app.rows()).toEqual([{ id: 1, body: null, title: null }]);
});

test("a migration ends with the statements that production still needs", async () => {
  // The updates change data only, so comparing schemas can't find them. They have to be noted
  // while they run in development to become advice for production. The last one reads "body",
  // which the migration drops.
  const changes = await withNotedChanges([
    "ALTER TABLE notes ADD length int",
    "UPDATE notes SET id = id * 10",
    "UPDATE notes SET length = (SELECT length(body))",
    "ALTER TABLE notes DROP body",
  ]);
  const app = await addApp(changes.join(";"));
  const preview = await app.preview();
  // One for both, so that the advice is there once.
  const note = expect.stringMatching(/SET id = id \* 10;\nUPDATE .*\n.* drops "body" with/);
  expect(preview.notes).toEqual([note]);
  // Bound before the spy is set, since afterwards neon.respond is the spy itself and would call
  // itself without end.
  const respond = neon.respond.bind(neon);
  vi.spyOn(neon, "respond").mockImplementation(async (...request) => {
    // Even a NULL body appears as a key in the row, so the name is missing only once the column is
    // dropped. From then on Neon answers 503.
    const isMigrated = !JSON.stringify(await app.rows()).includes("body");
    return isMigrated ? new Response(null, { status: 503 }) : respond(...request);
  });
  // The migration still succeeds, because the databases were looked up before its first
  // transaction. The later comparison fails too, but such a failure doesn't count as isBehind.
  expect(await app.migrate(preview)).toEqual({ success: true, notes: [note] });
  vi.restoreAllMocks();
  // The migration has recorded what it told, so the same advice isn't given twice.
  expect((await app.preview()).notes).toEqual([]);
});

test("tells of a column that was dropped and added anew, as long as production has other values", async () => {
  const add = "ALTER TABLE notes ADD body text DEFAULT 'new'";
  // Both databases end with the same columns, so there is no difference in schema that could
  // reveal the lost values.
  const app = await addApp(
    (await withNotedChanges(["ALTER TABLE notes DROP body", add])).join(";"),
  );
  expect((await app.preview()).notes).toEqual([
    expect.stringContaining('dropped "body" of "notes" and added it anew'),
  ]);
  // Production now holds the value that development has, so nothing is left to tell.
  await neon.query(app.production.id, "UPDATE notes SET body = 'new'");
  expect((await app.preview()).notes).toEqual([]);
});

test("tells also of a block that has committed its batches by itself", async () => {
  const app = await addApp("SELECT 1");
  // PostgreSQL refuses COMMIT in a block that runs inside an outer transaction, so this block
  // can't be noted in one transaction with its own changes.
  const block = "DO 'BEGIN UPDATE notes SET id = 5; COMMIT; END'";
  const { id: branchId, project_id: projectId } = app.development;
  // Goes through executeNeonSql and not neon.query, as the note is expected to come from there,
  // without withNotedChanges.
  await executeNeonSql({ projectId, branchId, statements: [block] });
  expect(await neon.query(branchId, "SELECT id FROM notes")).toEqual([{ id: 5 }]);
  expect((await app.preview()).notes).toEqual([expect.stringContaining(block)]);
});

test.each(["DROP TABLE drafts", "ALTER TABLE drafts DROP body"])(
  "%s does not delete what came after the preview had found nothing",
  async (change) => {
    const drafts = "CREATE TABLE drafts (id int, body text)";
    // Development has created and then changed the table, while production gets it in its first
    // form and empty. The preview therefore plans a drop that costs no rows.
    const app = await addApp(`${drafts}; ${change}`);
    await neon.query(app.production.id, drafts);
    const preview = await app.preview();
    expect(preview.effects).toMatchObject([{ kind: "drops", rows: 0 }]);
    // This row makes the previewed count of 0 wrong. The guard runs in the same transaction as the
    // drop and ahead of it, so its failure leaves the row in place.
    await neon.query(app.production.id, "INSERT INTO drafts VALUES (1, 'new')");
    await expect(app.migrate(preview)).rejects.toThrow("was empty, and is no longer");
    expect(await neon.query(app.production.id, "TABLE drafts")).toEqual([{ id: 1, body: "new" }]);

    // With that known, it is the user's decision.
    await app.migrate(await app.preview());
    // The second preview counted the row, so its plan goes through, and nothing is left to
    // migrate.
    expect(await app.preview()).toMatchObject({ statements: [] });
  },
);

test("does not convert what somebody has converted since the preview", async () => {
  // Running this twice would do harm without any error: id 1 becomes 100, and then 10000.
  const convert = "ALTER TABLE notes ALTER id TYPE bigint USING id * 100";
  const app = await addApp((await withNotedChanges([convert])).join(";"));
  const preview = await app.preview();
  await neon.query(app.production.id, convert);
  await expect(app.migrate(preview)).rejects.toThrow(
    '"id" of "notes" was integer, and is no longer',
  );
  // Still "100", so the conversion ran only once.
  expect(await app.rows()).toEqual([{ id: "100", body: null }]);
});

test("customers go on reading while a migration waits for a busy table", async () => {
  const app = await addApp("ALTER TABLE notes ADD title text");
  const preview = await app.preview();
  const { database } = neon.branches.get(app.production.id)!;
  await neon.postgres.withClient(database, async (busy) => {
    // Reading in an open transaction holds a lock on the table until COMMIT, and that is enough to
    // keep ALTER TABLE waiting.
    await busy.query("BEGIN; TABLE notes");
    // Not awaited here, since it can't succeed before the COMMIT below.
    const migration = app.migrate(preview);
    // The empty select list still returns one row for each lock that somebody waits for, so a
    // result that isn't empty means the migration has reached the table.
    const waiting = "SELECT FROM pg_locks WHERE NOT granted";
    await vi.waitFor(async () =>
      expect(await neon.query(app.production.id, waiting)).not.toEqual([]),
    );
    // A new reader queues behind the waiting migration. He gets through because the migration soon
    // gives up its place and pauses before it tries again.
    expect(await app.rows()).toHaveLength(1);
    await busy.query("COMMIT");
    expect(await migration).toEqual({ success: true });
  });
});

test("a migration never fails a customer who wants its tables in another order", async () => {
  const others = "CREATE TABLE owners (id int PRIMARY KEY); CREATE TABLE visits (id int)";
  // The foreign key ties "visits" to "owners", so the migration needs locks on several tables at
  // once.
  const app = await addApp(`${others}; ALTER TABLE owners ADD name text; ALTER TABLE visits
    ADD place text, ADD owner int REFERENCES owners; ALTER TABLE notes ADD title text`);
  await neon.query(app.production.id, others);
  const preview = await app.preview();
  const { database } = neon.branches.get(app.production.id)!;
  const waiting = "SELECT FROM pg_locks WHERE NOT granted";
  const tables = ["owners", "visits", "notes"];
  await neon.postgres.withClient(database, async (customer) => {
    // Whichever the migration has taken, the customer wants it as well, and has what it lacks.
    await customer.query("BEGIN; INSERT INTO visits VALUES (1)");
    const migration = app.migrate(preview);
    await vi.waitFor(async () =>
      expect(await neon.query(app.production.id, waiting)).not.toEqual([]),
    );
    // If the migration kept one table while waiting for "visits", one of these inserts would wait
    // for it in turn, and PostgreSQL would end one of the two with a deadlock error. No insert may
    // fail.
    for (const table of tables) await customer.query(`INSERT INTO ${table} VALUES (2)`);
    await customer.query("COMMIT");
    expect(await migration).toEqual({ success: true });
  });
  // The rows 1 and 2 of the customer are both there, so his transaction was not rolled back.
  expect(await neon.query(app.production.id, "SELECT id FROM visits")).toHaveLength(2);
});

// Dropping a foreign key, or the column that carries it, also locks the table it refers to,
// although the statement doesn't name that table. The doubled quotes and the "ñ" test how names
// are read from the statement.
test.each([
  `ALTER TABLE "My ""año""" DROP CONSTRAINT "a ""key"""`,
  `ALTER TABLE "My ""año""" DROP "its ""owner"""`,
])("%s takes the tables at both ends of a foreign key at once", async (change) => {
  const others = `CREATE TABLE owners (id int PRIMARY KEY);
    CREATE TABLE "My ""año""" ("its ""owner""" int CONSTRAINT "a ""key""" REFERENCES owners)`;
  const app = await addApp(`${others}; ${change}`);
  await neon.query(app.production.id, others);
  const { statements } = await app.preview();
  const { database } = neon.branches.get(app.production.id)!;
  await neon.postgres.withClient(database, async (client) => {
    // The transaction stays open, because its locks would be gone at its end, before the next
    // query could count them.
    await client.query(`BEGIN; ${takeTables(statements)}`);
    const { rows } = await client.query(
      `SELECT FROM pg_locks JOIN pg_class ON oid = relation
       WHERE relkind = 'r' AND relnamespace = 'public'::regnamespace AND mode = 'AccessExclusiveLock'`,
    );
    // One is the altered table, the other is "owners".
    expect(rows).toHaveLength(2);
  });
});

test("renamed columns keep their values, also after development went back in time", async () => {
  const app = await addApp("");
  await neon.query(app.production.id, "UPDATE notes SET body = 'text'");
  // Changes development, migrates at once, and returns the rows of production.
  const develop = async (sql: string) => {
    await neon.query(app.development.id, sql);
    await app.migrate(await app.preview());
    return app.rows();
  };
  // Gives the old name to a new, empty column. By names alone this looks as if only the new name
  // had been added, and the values would stay under the old one.
  const reuse = (from: string, to: string) =>
    `ALTER TABLE notes RENAME ${from} TO ${to}; ALTER TABLE notes ADD ${from} text`;
  expect(await develop(reuse("body", "title"))).toEqual([{ id: 1, title: "text", body: null }]);

  // Marks the state with "title" and "body", to which development returns after the second rename.
  const { time: timestamp } = await markCurrentVersion(loadApp(app.appId));
  expect(await develop(reuse("title", "name"))).toMatchObject([{ name: "text", title: null }]);
  const branch = { projectId: app.development.project_id, branchId: app.development.id };
  // Development has "title" again, while production already calls the same column "name".
  await restoreNeonBranch({
    ...branch,
    sourceBranchId: branch.branchId,
    timestamp,
    preserveUnderName: "before",
  });
  // The statement changes nothing, so the migration only has to follow the restore. "text" moves
  // back from "name" to "title" instead of being dropped with it.
  expect(await develop("SELECT 1")).toEqual([{ id: 1, title: "text", body: null }]);
});

test("the first migration of a linked project knows what was renamed", async () => {
  const { appId, production, development, rows, ...app } = await addApp("");
  await neon.query(production.id, "UPDATE notes SET body = 'text'");
  // Undoes the link that addApp has written directly, so that the request below links the project
  // as a user would.
  updateApp(appId, { neonProjectId: null, neonDevelopmentBranchId: null });
  await host.window.request(neonContracts.setAppProject, {
    appId,
    projectId: production.project_id,
  });
  // The names are recorded in the background after linking. The query fails until the table
  // exists, and renaming before that would leave nothing to compare with.
  await vi.waitFor(() => neon.query(development.id, "TABLE morvint_studio.last_migration"));
  // By names alone, "id" would have changed its type and "body" would be gone, with its text.
  await neon.query(
    development.id,
    "ALTER TABLE notes DROP id; ALTER TABLE notes RENAME body TO id",
  );
  await app.migrate(await app.preview());
  expect(await rows()).toEqual([{ id: "text" }]);
});

test("says which statement failed and why, and goes on after what is committed", async () => {
  const mood = "CREATE TYPE mood AS ENUM ('good');";
  const app = await addApp(`${mood} ALTER TYPE mood ADD VALUE 'bad'`);
  await neon.query(app.production.id, `${mood} UPDATE notes SET body = 'text'`);
  // Runs apart from the script above, since PostgreSQL doesn't let a new enum value be used in the
  // transaction that adds it. For the same reason the plan commits one statement first.
  await neon.query(
    app.development.id,
    "ALTER TABLE notes ADD mood mood DEFAULT 'bad'; UPDATE notes SET body = ''; ALTER TABLE notes ALTER body SET NOT NULL",
  );
  const preview = await app.preview();
  expect(preview.committedFirst).toBe(1);

  // The preview has seen no NULL, so only the second transaction fails, after the enum value has
  // been committed.
  await neon.query(app.production.id, "UPDATE notes SET body = NULL");
  const failure = await app.migrate(preview).catch((error: Error) => error.message);
  expect(failure).toContain('column "body" of relation "notes" contains null values');
  expect(failure).toContain('ALTER COLUMN "body" SET NOT NULL\nChange the rows in production');
  expect(await app.rows()).toEqual([{ id: 1, body: null }]);

  await neon.query(app.production.id, "UPDATE notes SET body = 'text'");
  // The same plan goes on with what is left. Adding 'bad' again would fail, and the plan's own
  // first transaction must not count as a change of production.
  await app.migrate(preview);
  expect(await app.rows()).toEqual([{ id: 1, body: "text", mood: "bad" }]);
});

test("says that the connection was lost, not that something has to change", async () => {
  const app = await addApp("ALTER TABLE notes ADD title text");
  const preview = await app.preview();
  // The first schema command ends its own session. The trigger is added after the preview, so it
  // is no part of the plan.
  await neon.query(
    app.production.id,
    `CREATE FUNCTION quit() RETURNS event_trigger LANGUAGE plpgsql AS $$
      BEGIN PERFORM pg_terminate_backend(pg_backend_pid()); END $$;
    CREATE EVENT TRIGGER quit ON ddl_command_start EXECUTE FUNCTION quit()`,
  );
  await expect(app.migrate(preview)).rejects.toThrow(
    "The server ended the connection. Migrate again.",
  );
});

test("activates sign-in on production before tables refer to its users", async () => {
  const app = await addApp("");
  const branch = { projectId: app.development.project_id, branchId: app.development.id };
  await ensureNeonAuth(branch);
  await neon.query(
    branch.branchId,
    'CREATE TABLE orders (id int, buyer uuid REFERENCES neon_auth."user" (id))',
  );
  const preview = await app.preview();
  // The preview only announces the activation; production has no sign-in until migrate runs.
  expect([preview.activatesSignIn, app.production.auth]).toEqual([true, undefined]);
  await app.migrate(preview);
  // An empty result instead of an error shows that the table exists, and so that the users it
  // refers to were there before it.
  expect(await neon.query(app.production.id, "TABLE orders")).toEqual([]);
  expect(await app.preview()).toMatchObject({ activatesSignIn: false, statements: [] });
});

test("refuses a plan that is replaced, foreign, overtaken or old", async () => {
  const app = await addApp("ALTER TABLE notes DROP body");
  const replaced = await app.preview();
  // An app has one plan at a time, so this preview makes the id of the one before it useless.
  const preview = await app.preview();
  await expect(app.migrate(replaced)).rejects.toThrow(expired);

  const foreign = { appId: host.addApp().id, migrationId: preview.migrationId };
  await expect(host.window.request(migrationContracts.migrate, foreign)).rejects.toThrow(
    "does not belong to this app",
  );

  // Any difference between the target at preview and the target now is enough to refuse.
  app.production.updated_at = "later";
  await expect(app.migrate(preview)).rejects.toThrow("The production database changed");

  // A plan lives 30 minutes, so 31 are too many. Age is checked before the target, which is why
  // the message is no longer the one about production.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 31 * 60_000);
  await expect(app.migrate(preview)).rejects.toThrow(expired);
  expect(await app.rows()).toEqual([{ id: 1, body: null }]);
});

test.each([
  ["DROP TABLE notes", "Development database has no tables."],
  [
    "CREATE AGGREGATE total(int) (SFUNC = int4pl, STYPE = int)",
    "Unsupported schema change: Development has the aggregate public.total(integer)",
  ],
  [
    "UPDATE notes SET body = ''; ALTER TABLE notes ALTER body SET NOT NULL",
    'Column "body" of "notes" is required in development, but empty in 1 row in production.',
  ],
])("plans nothing after %s", async (changes, message) => {
  // The preview itself fails, so no id is handed out that could be migrated. In the last case the
  // empty string satisfies development, while production's row is still NULL.
  await expect((await addApp(changes)).preview()).rejects.toThrow(message);
});

test("plans nothing for an app that works on production, or on a branch that is gone", async () => {
  const app = await addApp("");
  neon.branches.delete(app.development.id);
  await expect(app.preview()).rejects.toThrow("is no longer in Neon. Disconnect the project");
  // The deleted branch no longer matters here, as the app now works on production itself.
  updateApp(app.appId, { neonActiveBranchId: app.production.id });
  await expect(app.preview()).rejects.toThrow("Active branch is the production branch.");
});

test("says why a database cannot be read, without its password", async () => {
  const app = await addApp("");
  app.production.database = "gone";
  // The whole message is compared, so a connection string in it would fail the test.
  expect(await app.preview().catch((error: Error) => error.message)).toBe(
    'Failed to compute migration plan: Failed to introspect current database schema: error: database "gone" does not exist',
  );
});
