/*
 * The verdicts of judgeSql are checked from three sides: the effect with its two flags, the split
 * into statements, and the guard. The large table goes through summaryOf, which folds a verdict
 * into a few words, so that a row can hold the expected words followed by the texts that should
 * get them. No SQL is executed here, so the tables and functions that the texts name need not
 * exist.
 */
import { expect, test } from "vitest";
import { judgeSql } from "./judge-sql.ts";

async function summaryOf(sql: string): Promise<string> {
  const { effect, changesSchema, deletesData } = await judgeSql(sql);
  // A flag that is false drops out, and the order is fixed: effect "unknown" with only deletesData
  // set becomes "unknown deletes".
  return [effect, changesSchema && "schema", deletesData && "deletes"].filter(Boolean).join(" ");
}

// Texts in one row are judged apart, while statements within one text share the set of new
// columns. After ADD a, RENAME a TO b and RENAME c TO a, the name a belongs to an older column, so
// the renames must empty that set and the UPDATE counts as overwriting. With IF NOT EXISTS the
// column may already hold values, so it never enters the set.
test.each([
  ["reads", "-- nothing", " ; "],
  ["reads", "SELECT count(*), lower(u.name) FROM users u WHERE id IN (1, 2) UNION VALUES (1, 'a')"],
  ["reads", "WITH t AS (SELECT 1 AS n) SELECT extract(year FROM now()) FROM t AS v (m)"],
  ["reads", "EXPLAIN DELETE FROM notes", "EXPLAIN (ANALYZE off, COSTS) DELETE FROM t"],
  ["reads", "SELECT c.wipe FROM customers c"],
  ["reads", "SELECT date(at), jsonb_array_elements_text(tags) FROM notes"],
  [
    "adds",
    "INSERT INTO public.notes VALUES (gen_random_uuid(), (SELECT id FROM a)) ON CONFLICT DO NOTHING",
  ],
  ["adds", "SELECT id FROM notes FOR UPDATE", "SELECT nextval('numbers')"],
  ["adds schema", "SELECT 1 INTO archive UNION SELECT 2", "COMMENT ON TABLE t IS 'x'"],
  [
    "adds schema",
    `CREATE TABLE IF NOT EXISTS public.notes (
       id bigint GENERATED ALWAYS AS IDENTITY PRIMARY KEY, "order" character varying(9),
       owner uuid DEFAULT auth.uid() REFERENCES auth.users (id) ON DELETE CASCADE,
       at timestamptz DEFAULT timezone('utc', now()), price numeric(8, 2) CHECK (price > 0));
     CREATE UNIQUE INDEX i ON notes USING btree (lower(body), at);
     ALTER TABLE notes ENABLE ROW LEVEL SECURITY;
     CREATE POLICY own ON notes FOR DELETE USING (is_admin() OR auth.uid() = notes.owner);
     GRANT SELECT ON ALL TABLES IN SCHEMA public TO authenticated;
     CREATE VIEW v AS SELECT o.id, lower(c.name) FROM orders o JOIN customers c ON c.id = o.customer`,
  ],
  [
    "adds schema",
    "ALTER TABLE t ADD slug text, ADD n int; UPDATE t SET slug = lower(title), n = 1",
  ],
  ["unknown schema deletes", "ALTER TABLE t ADD slug text; UPDATE t SET slug = '', title = ''"],
  ["unknown schema deletes", "ALTER TABLE t ADD COLUMN IF NOT EXISTS a int; UPDATE t SET a = 0"],
  [
    "unknown schema deletes",
    "ALTER TABLE t ADD a int; ALTER TABLE t RENAME a TO b; ALTER TABLE t RENAME c TO a; UPDATE t SET a = 0",
  ],
  ["unknown deletes", "UPDATE t SET deleted_at = now() WHERE deleted_at IS NULL"],
  ["unknown deletes", `EXPLAIN ("analyze") DELETE FROM customers`, "EXPLAIN ANALYSE DELETE FROM t"],
  ["unknown deletes", "SELECT 1 AS \u00a0$$; DELETE FROM customers; SELECT 1 AS \u00a0$$"],
  ["unknown deletes", String.raw`SELECT E'\''; DELETE FROM t; --'`, "-- note\rDELETE FROM t"],
  ["unknown deletes", "WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone"],
  ["unknown deletes", "INSERT INTO t VALUES (1) ON CONFLICT (id) DO UPDATE SET n = 1"],
  ["unknown deletes", "MERGE INTO t USING s ON true WHEN MATCHED THEN UPDATE SET n = 1"],
  ["unknown deletes", "COPY (DELETE FROM t RETURNING *) TO STDOUT"],
  ["unknown schema deletes", "DROP TABLE IF EXISTS t", 'ALTER TABLE t DROP "first name"'],
  ["unknown schema deletes", `SELECT "dblink_exec"('x')`, "DO $$ BEGIN NULL; END $$"],
  ["unknown schema deletes", "SELECT 'open", "SELEC 1", String.raw`SELECT 'it\'s'`],
  ["unknown schema deletes", "DROP TYPE mood CASCADE", "DROP EXTENSION IF EXISTS citext CASCADE"],
  [
    "unknown schema deletes",
    "ALTER TABLE t ALTER litres TYPE integer",
    "ALTER TABLE t ALTER price TYPE numeric(10, 2) USING price / 100.0",
  ],
  [
    "unknown schema",
    "ALTER TABLE t ALTER n TYPE bigint, ALTER state TYPE mood USING state::text::mood",
    "DROP TYPE mood",
    "DROP VIEW v CASCADE",
    "ALTER TABLE t ALTER c DROP NOT NULL, DROP CONSTRAINT k",
  ],
  ["unknown schema", "GRANT admin TO anon", "CREATE OR REPLACE VIEW v AS SELECT 1"],
  ["unknown schema", "CREATE TRIGGER g AFTER INSERT ON t EXECUTE FUNCTION wipe()"],
  ["unknown schema", "CREATE FUNCTION f() RETURNS int LANGUAGE sql AS 'DELETE FROM t RETURNING 1'"],
  ["unknown schema", "SELECT cron.schedule('n', '0 3 * * *', $job$DELETE FROM logs;$job$)"],
  ["unknown schema", "CREATE INDEX ON t ((wipe(id)))", "ALTER TABLE t ADD a int DEFAULT wipe()"],
  ["unknown", "SELECT wipe()", 'SELECT "Count"()', "SELECT public.count()", "SELECT * FROM wipe()"],
  ["unknown", "SET standard_conforming_strings = off", "SELECT schedule('x')"],
  ["unknown", "SET CONSTRAINTS ALL DEFERRED; INSERT INTO t VALUES (1)"],
  ["unknown", "INSERT INTO cron.job (schedule, command) VALUES ('* * * * *', 'DELETE FROM t')"],
])("%s: %s", async (summary, ...texts) => {
  // The text stands on both sides of the comparison so that a failure shows which one of the row
  // got another summary.
  for (const sql of texts) expect([sql, await summaryOf(sql)]).toEqual([sql, summary]);
});

test("splits a text as PostgreSQL does, without comments between its statements", async () => {
  // In UTF-8, é and ü take two bytes each, so a split that confused byte offsets with character
  // offsets would cut the second statement in the wrong place. The empty statement between the
  // semicolons yields no entry, and the comment after the last statement stays with it.
  const { statements } = await judgeSql("SELECT 'é;';; /* ü; */ SELECT 2 -- end");
  expect(statements).toEqual(["SELECT 'é;'", "SELECT 2 -- end"]);
});

test("what runs without a question first makes sure that its columns are no functions", async () => {
  const guardOf = async (sql: string) => (await judgeSql(sql)).guard;
  // A text that only reads, and has a row name before the point, needs no guard.
  expect(await guardOf("SELECT c.wipe FROM customers c")).toBeUndefined();
  // This one adds, but id has no qualifier and the star is no name, so nothing is left to look up.
  expect(await guardOf("INSERT INTO t SELECT id, c.* FROM customers c")).toBeUndefined();
  // The INSERT makes the whole text one that adds, and the guard covers names from every statement
  // in it.
  expect(await guardOf("SELECT (c).it FROM c; INSERT INTO t VALUES (1)")).toContain("IN ('it')");
  // Even a text that only reads gets a guard here, because s may be a plain value from a function
  // in FROM rather than a row.
  expect(await guardOf("SELECT s.it FROM unnest(ARRAY['a']) s")).toContain("IN ('it')");
  expect(await guardOf("SELECT ('a').it")).toContain("IN ('it')");
});
