/*
 * Holds the SQL checks to PostgreSQL's reading of a text, where a misplaced quote or comment could
 * hide a statement. The first table gives each text to both classifiers, the second looks for
 * deletions behind tricky literals, and the last two cover the stricter question of whether SQL
 * may run unasked. The two sides fail in opposite directions: the deletion classifier flags what
 * it recognises, while the harmless check refuses whatever it does not know.
 */
import { expect, test } from "vitest";
import { classifySqlDataDeletion, sqlDeletesData } from "./data-deletion.ts";
import { isHarmlessSql } from "./harmless.ts";
import { classifySqlSchemaChanges, sqlMutatesSchema } from "./schema-changes.ts";

/**
 * Both classifiers give this reason when the text ends inside a literal, a quoted identifier or a
 * block comment.
 */
const unreadable = "unparseable_or_incomplete";

// Columns are the text, the schema reason and the data reason; null means not flagged. The two are
// independent: DROP VIEW changes the schema but loses no rows, while an upsert overwrites rows and
// leaves the schema alone.
test.each([
  ["drop table if exists users;", "schema_definition", "drop_table"],
  ["DROP VIEW v", "schema_definition", null],
  ["ALTER TABLE t ALTER COLUMN c DROP NOT NULL, DROP CONSTRAINT k", "schema_definition", null],
  ["ALTER TABLE t DROP IF EXISTS c", "schema_definition", "drop_column"],
  ['ALTER TABLE t DROP "first name"', "schema_definition", "drop_column"],
  ["CREATE TABLE t (a int REFERENCES u (id) ON DELETE CASCADE)", "schema_definition", null],
  [String.raw`INSERT INTO t VALUES (E'it\'s; \\')`, null, null],
  ["GRANT DELETE ON t TO anon", "authorization", null],
  ["SECURITY LABEL ON TABLE t IS 'x'", "metadata", null],
  ["DO $$ BEGIN NULL; END $$", "dynamic_execution", "dynamic_execution"],
  ["INSERT INTO t VALUES ($1) ON CONFLICT (id) DO NOTHING", null, null],
  ["INSERT INTO t VALUES (1) ON CONFLICT (id) DO UPDATE SET n = 1", null, "update"],
  ["MERGE INTO t USING s ON true WHEN MATCHED THEN UPDATE SET n = 1", null, "update"],
  ["WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone", null, "data_modifying_cte"],
  ["SELECT (SELECT 1 FROM u) INTO archive FROM t", "select_into", null],
  ["WITH x AS (INSERT INTO t SELECT 1) SELECT 1", null, null],
  ["SELECT cron.schedule('n', '0 3 * * *', $job$DELETE FROM logs;$job$)", "schema_function", null],
  ["SELECT schedule('x')", null, null],
  [`SELECT "dblink_exec"('x')`, "schema_function", "dynamic_execution"],
  [`SELECT "DBLINK_EXEC"('x')`, null, null],
  ["EXPLAIN DELETE FROM t", null, null],
  ["EXPLAIN ANALYZE VERBOSE DELETE FROM t", null, "delete"],
  ["EXPLAIN (ANALYZE off, COSTS) DELETE FROM t", null, null],
  ["EXPLAIN (COSTS off, ANALYZE 1) TRUNCATE t", null, "truncate"],
  [`SELECT 'it''s; DELETE', "a;""b" -- ; DELETE`, null, null],
  ["/* a /* b */ ; */ DELETE FROM t", null, "delete"],
  [String.raw`SELECT 'it\'s'`, unreadable, unreadable],
  ["SELECT $a$ open $b$", unreadable, unreadable],
  ["/* /* */", unreadable, unreadable],
])("classifies %s", (sql, schema, data) => {
  // A list of exactly one reason also proves that the text was not split: the semicolons in
  // 'it''s; DELETE' and in the nested comment must not begin a second statement.
  expect(classifySqlSchemaChanges(sql).statements.map(({ reason }) => reason)).toEqual([schema]);
  expect(classifySqlDataDeletion(sql).statements.map(({ reason }) => reason)).toEqual([data]);
});

// Each text tempts a scanner to take the DELETE for part of something else. In E'\'' the backslash
// escapes the second quote and the third one closes the literal, so the DELETE is code. In name'\'
// the e belongs to a longer word, so the backslash is plain and the literal ends right after it.
test.each([
  String.raw`SELECT E'\''; DELETE FROM t; --'`,
  `SELECT e'a'\n'\\''; DELETE FROM t; --'`,
  String.raw`SELECT DATE'2024-01-01', name'\'; DELETE FROM t; --'`,
  "SELECT 1 AS a$b$; DELETE FROM t; --$b$",
  "SELECT $é$ ' $é$; DELETE FROM t; --'",
  "-- note\rDELETE FROM t",
  "EXPLAIN ANALYSE DELETE FROM t",
  "COPY (DELETE FROM t RETURNING *) TO STDOUT",
  "CREATE TABLE x AS WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone",
])("finds the DELETE that PostgreSQL runs in %j", (sql) => {
  expect(sqlDeletesData(sql)).toBe(true);
});

test("one statement decides for the whole text", () => {
  expect(sqlDeletesData("SELECT 1; DELETE FROM t; SELECT 2")).toBe(true);
  expect(sqlMutatesSchema("SELECT 1; CREATE TABLE t ()")).toBe(true);
  // Blank pieces between semicolons are dropped, so no statement is left to flag.
  expect([sqlDeletesData(" ; "), sqlMutatesSchema("")]).toEqual([false, false]);
});

// Words that look dangerous but change no rows must pass: FOR UPDATE only locks, ON DELETE CASCADE
// and FOR DELETE only define, and EXPLAIN without ANALYZE runs nothing. A text of comments alone
// yields no tokens and passes too.
test.each([
  "-- nothing",
  "SELECT count(*), lower(u.name) FROM users u WHERE id IN (1, 2) FOR UPDATE;",
  "INSERT INTO public.notes (id, at) VALUES (gen_random_uuid(), now()) ON CONFLICT (id) DO NOTHING",
  "WITH t AS (SELECT 1 AS n) SELECT * FROM t AS v (m)",
  "CREATE TABLE notes (id int REFERENCES users (id) ON DELETE CASCADE, price numeric(8, 2))",
  "CREATE TABLE copy AS (SELECT * FROM notes)",
  `CREATE TABLE IF NOT EXISTS public.notes (
     id bigint GENERATED ALWAYS AS IDENTITY (START WITH 5) PRIMARY KEY, "order" character varying(9),
     owner uuid DEFAULT auth.uid() REFERENCES auth.users (id), at timestamptz DEFAULT timezone('utc', now()),
     price numeric(8, 2) CHECK (price > 0), UNIQUE (owner, at), FOREIGN KEY (id) REFERENCES a (id))`,
  "CREATE UNIQUE INDEX i ON notes USING btree (lower(body), at)",
  "ALTER TABLE notes ADD CONSTRAINT positive CHECK (length(body) > 0)",
  'ALTER TABLE IF EXISTS ONLY public."my notes" ADD a varchar(9), ADD COLUMN b int',
  "ALTER TABLE notes ENABLE ROW LEVEL SECURITY; GRANT DELETE ON notes TO authenticated",
  "CREATE POLICY own ON notes FOR DELETE USING (auth.uid() = user_id)",
  "EXPLAIN DELETE FROM notes",
])("runs %s without a question", (sql) => expect(isHarmlessSql(sql)).toBe(true));

// One doubtful part is enough to ask. public.count() is refused although count is on the list,
// because only unqualified or pg_catalog names count as built in. In ADD a int, DROP b the action
// after the comma is checked as well, and GRANT without ON hands out a role instead of a right on
// an object.
test.each([
  String.raw`SET standard_conforming_strings = off; SELECT '\'; DELETE FROM t; --'`,
  "SELECT set_config('standard_conforming_strings', 'off', false)",
  "DROP TYPE status CASCADE",
  "ALTER TABLE t ALTER COLUMN c TYPE text USING ''",
  "ALTER TABLE t ADD a int, DROP b",
  'ALTER TABLE "first name" DROP add',
  "ALTER TABLE t ENABLE TRIGGER wipe",
  "CREATE FUNCTION f() RETURNS int LANGUAGE sql AS 'DELETE FROM t RETURNING 1'",
  "CREATE RULE r AS ON INSERT TO t DO ALSO DELETE FROM u",
  "CREATE TRIGGER g AFTER INSERT ON t EXECUTE FUNCTION wipe()",
  "SELECT wipe()",
  'SELECT "Wipe"(), "all gone"()',
  "SELECT public.count()",
  "INSERT INTO t SELECT * FROM wipe()",
  "CREATE TABLE x AS WITH gone AS (DELETE FROM t RETURNING *) SELECT * FROM gone",
  "EXPLAIN ANALYZE DELETE FROM t",
  "COPY t FROM PROGRAM 'x'",
  "GRANT admin TO anon",
  "SELECT 'open",
  "INSERT INTO cron.job (schedule, command) VALUES ('* * * * *', 'DELETE FROM t')",
  'WITH a AS (INSERT INTO "auth".users VALUES (1)) SELECT 1',
  "ALTER TABLE t ADD a int DEFAULT wipe()",
  "ALTER TABLE t ADD CHECK (id > public.wipe(id))",
  "CREATE TABLE x (a int DEFAULT 1 + wipe())",
  "CREATE INDEX ON t ((wipe(id)))",
])("asks before it runs %s", (sql) => expect(isHarmlessSql(sql)).toBe(false));
