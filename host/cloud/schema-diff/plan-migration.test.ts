import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { postgresProgram, TestPostgres } from "#testing/postgres.ts";
import { NotImplementedMigrationError } from "./errors.ts";
import { assertSupportedPostgresVersion } from "./introspection/introspect.ts";
import { planSchemaMigration, type SchemaMigrationRequest } from "./plan-migration.ts";
import { refusedChanges, schemaPairs } from "./test-support/cases.ts";
import { randomSchema } from "./test-support/random-schema.ts";

const postgres = new TestPostgres();
let current: string;
let desired: string;

beforeAll(async () => {
  await postgres.start();
  await postgres.query("postgres", "CREATE ROLE reader; CREATE ROLE writer");
  current = await postgres.createDatabase();
  desired = await postgres.createDatabase();
}, 60_000);
afterAll(() => postgres.stop());

async function setUp(currentSql: string, desiredSql: string) {
  const empty = "DROP SCHEMA IF EXISTS public, extra CASCADE; CREATE SCHEMA public;";
  await Promise.all([
    postgres.query(current, empty + currentSql),
    postgres.query(desired, empty + desiredSql),
  ]);
}

async function plan(options: Partial<SchemaMigrationRequest> = {}) {
  const { statements } = await planSchemaMigration({
    currentDatabaseUrl: postgres.url(current),
    desiredDatabaseUrl: postgres.url(desired),
    noConcurrentIndexOperations: true,
    ...options,
  });
  return statements;
}

async function dump(database: string): Promise<string[]> {
  const { stdout } = await promisify(execFile)(postgresProgram("pg_dump"), [
    "--schema-only",
    postgres.url(database),
  ]);
  const entries = stdout.replaceAll(/^(--|\\).*$/gm, "").split(/;\n/);
  // Grants are dumped in the order in which they were given.
  return entries.map((entry) => entry.trim()).toSorted();
}

/** The oracle is PostgreSQL itself. */
async function expectExactMigration(options: Partial<SchemaMigrationRequest> = {}) {
  const statements = await plan(options);
  await postgres.withClient(current, async (client) => {
    if (options.noConcurrentIndexOperations !== false) await client.query("BEGIN");
    for (const { sql } of statements) await client.query(sql);
    await client.query("COMMIT");
  });
  const [migrated, wanted, secondPlan] = await Promise.all([dump(current), dump(desired), plan()]);
  expect(migrated).toEqual(wanted);
  expect(secondPlan).toEqual([]);
  return statements;
}

describe("the plan turns one schema into the other", { timeout: 60_000 }, () => {
  test.each(Object.entries(schemaPairs))("%s", async (_, { shared = "", a = "", b, oneWay }) => {
    await setUp(shared + a, shared + b);
    await expectExactMigration();
    if (oneWay) return;
    await setUp(shared + b, shared + a);
    await expectExactMigration({ noConcurrentIndexOperations: false });
  });

  const seeds = Array.from({ length: Number(process.env.SCHEMA_DIFF_RUNS ?? 8) }, (_, n) => n);
  test.each(seeds)("random schemas %i, whose rows survive", async (seed) => {
    await setUp(randomSchema(`${seed}a`), randomSchema(`${seed}b`));
    const statements = await expectExactMigration();
    expect(await postgres.query(current, "SELECT id, amount::int FROM first ORDER BY id")).toEqual([
      { id: 1, amount: 10 },
      { id: 2, amount: 20 },
    ]);
    const unmarked = statements.filter(({ type }) => type === "additive").map(({ sql }) => sql);
    expect(unmarked.filter((sql) => /\bDROP\b|SET DATA TYPE/.test(sql))).toEqual([]);
  });
});

test.each(refusedChanges)("refuses %#: %s", async (currentSql, desiredSql, message) => {
  await setUp(currentSql, desiredSql);
  await expect(plan()).rejects.toEqual(new NotImplementedMigrationError(message));
});

test("converts epoch milliseconds to timestamps, and marks the conversion", async () => {
  await setUp(
    "CREATE TABLE t (at bigint); INSERT INTO t VALUES (1700000000123)",
    "CREATE TABLE t (at timestamptz DEFAULT now())",
  );
  const statements = await expectExactMigration();
  expect(statements.map(({ type }) => type)).toEqual(["destructive", "additive", "additive"]);
  expect(await postgres.query(current, "TABLE t")).toEqual([{ at: new Date(1700000000123) }]);
});

test("leaves schemas alone that are not selected", async () => {
  await setUp("CREATE SCHEMA extra; CREATE TABLE extra.t (id serial PRIMARY KEY)", "");
  expect(await plan({ includeSchemas: ["public"] })).toEqual([]);
  expect(await plan({ excludeSchemas: ["extra"] })).toEqual([]);
});

test("names the side that could not be read", async () => {
  await expect(plan({ desiredDatabaseUrl: postgres.url("missing") })).rejects.toMatchObject({
    message: "Failed to introspect desired database schema",
    cause: { message: 'database "missing" does not exist' },
  });
});

test("requires PostgreSQL 14", async () => {
  const check = (version: string) =>
    assertSupportedPostgresVersion({
      query: () => Promise.resolve({ rows: [{ server_version_num: version }] }),
    });
  await check("140000");
  await expect(check("139999")).rejects.toThrow("server version 139999 is not supported");
});
