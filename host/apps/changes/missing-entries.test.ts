/*
 * Builds a former and a later copy of a small store for each case, and checks whether entries
 * count as missing between them. The file name picks the comparison: rows, JSON values or mere
 * size. Ordinary use, such as a sale, must pass; emptied, renamed or refilled data must not.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { expect, onTestFinished, test } from "vitest";
import { missesEntries } from "./missing-entries.ts";

function write(name: string, content: string): string {
  const folder = mkdtempSync(join(tmpdir(), "missing-entries-"));
  // Works only while a test runs, so the table below holds contents, not files.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, name);
  // Closing the last connection writes the log into the database, which stays in WAL mode.
  if (!name.endsWith(".db")) writeFileSync(file, content);
  else new Sqlite(file).exec(`PRAGMA journal_mode = WAL; ${content}`).close();
  return file;
}

const goods = "CREATE TABLE goods (id INTEGER PRIMARY KEY, name TEXT, stock INTEGER);";
const two = `${goods} INSERT INTO goods (name, stock) VALUES ('tea', 5), ('salt', 3);`;
/**
 * Two rows again, with ids 1 and 2: the counts match, so only comparing the values reveals the
 * loss.
 */
const examples = "INSERT INTO goods (name) VALUES ('cup'), ('pot');";
/**
 * Measures 2 at `/goods`; a renamed field leaves `/goods//name` without a place, which counts as
 * -1, below 0.
 */
const list = '{"next": 3, "goods": [{"name": "tea", "note": "old"}, {"name": "salt"}]}';

test.each<[what: string, name: string, former: string, later: string, misses: boolean]>([
  ["a sale", "a.db", two, `${two} CREATE TABLE sales (id); UPDATE goods SET stock = 1;`, false],
  ["new examples", "a.db", two, `${goods.replace(")", ", a)")} ${examples}`, true],
  ["a new column", "a.db", two, `${two} ALTER TABLE goods ADD COLUMN price;`, false],
  ["an empty table", "a.db", two, goods, true],
  ["a table that is gone", "a.db", goods, "CREATE TABLE products (id);", true],
  ["another column", "a.db", two, `${two} ALTER TABLE goods RENAME COLUMN name TO title;`, true],
  ["a new entry", "a.json", list, list.replace("[", '[{"name": ""}, ').replace("3", "4"), false],
  ["an empty list", "a.json", list, '{"next": 3, "goods": []}', true],
  ["another field", "a.json", list, list.replaceAll("name", "title"), true],
  ["a longer text", "a.csv", "tea\n", "tea\nsalt\n", false],
  ["a shorter text", "a.csv", "tea\nsalt\n", "tea\n", true],
  ["a broken file", "a.json", list, "", true],
])("tells whether entries are missing after %s", (_, name, former, later, misses) => {
  expect(missesEntries(name, write(name, former), write(name, later))).toBe(misses);
});
