/*
 * Two tables of SQL texts pin down the answer of breaksFormerCode: true for the first table, false
 * for the second. Each row goes in as a list with one text, so a row with several statements shows
 * how what one statement does to a column or name carries over to the next.
 */
import { expect, test } from "vitest";
import { breaksFormerCode } from "./former-code.ts";

// The end state decides: DEFAULT 'x' NOT NULL alone would pass, but the later DROP DEFAULT sets
// isFilled back to false while isRequired stays true.
test.each([
  'ALTER TABLE "public"."notes" RENAME TO "tides"',
  'ALTER TABLE "notes" RENAME COLUMN "body" TO "text"',
  "ALTER TABLE notes RENAME body TO text",
  "DROP TABLE IF EXISTS notes",
  "DROP FUNCTION public.total(int)",
  "ALTER TABLE notes DROP body",
  'ALTER TABLE "notes" ALTER COLUMN "price" SET DATA TYPE integer USING "price"::integer',
  "ALTER TYPE size RENAME VALUE 's' TO 'small'",
  "ALTER TABLE notes ADD owner text NOT NULL",
  "ALTER TABLE notes ADD owner text DEFAULT 'x' NOT NULL; ALTER TABLE notes ALTER owner DROP DEFAULT",
  "ALTER TABLE notes ADD owner text; UPDATE notes SET owner = 'x'; ALTER TABLE notes ALTER owner SET NOT NULL",
  "ALTER TABLE notes ALTER body SET NOT NULL",
  "ALTER TABLE notes ALTER body DROP DEFAULT",
])("%s breaks code that knows the former schema", async (sql) => {
  expect(await breaksFormerCode([sql])).toBe(true);
});

// A serial primary key is required yet filled by its type, and a view that is dropped and created
// again counts as still there.
test.each([
  "ALTER TABLE notes ADD owner text",
  `ALTER TABLE notes ADD COLUMN "body" text DEFAULT 'DROP TABLE' NOT NULL`,
  "ALTER TABLE notes ADD owner text DEFAULT 'x'; ALTER TABLE notes ALTER owner SET NOT NULL",
  "ALTER TABLE notes ADD number serial PRIMARY KEY",
  "ALTER TABLE notes ADD twice int GENERATED ALWAYS AS (id * 2) VIRTUAL",
  "ALTER TABLE notes ALTER body DROP NOT NULL, ALTER body SET DEFAULT 'x'",
  "ALTER TABLE notes ALTER id DROP DEFAULT; ALTER TABLE notes ALTER id ADD GENERATED ALWAYS AS IDENTITY",
  'ALTER TABLE "notes" RENAME CONSTRAINT "notes_pkey" TO "tides_pkey"',
  "ALTER TYPE size ADD VALUE 'l'; ALTER INDEX a RENAME TO b; DROP INDEX c",
  "CREATE TABLE tides (id int NOT NULL); ALTER TABLE tides DROP id",
  "DROP VIEW totals; ALTER TABLE notes ADD owner text; CREATE VIEW totals AS SELECT owner FROM notes",
  "INSERT INTO notes VALUES (1); DELETE FROM notes",
])("%s leaves code that knows the former schema as it is", async (sql) => {
  expect(await breaksFormerCode([sql])).toBe(false);
});
