/*
 * Tests how the host's database is opened, migrated, copied and closed, on real files and with the
 * real migrations. `migrationsUpTo` plays an older version: a test opens a file with a shortened
 * journal, closes it, and opens the same path again with the full one. Connections from
 * `openDatabase` are closed by the tests themselves, while the shared handle of
 * `initializeDatabase` is also closed after each test.
 */
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { afterEach, beforeEach, expect, test } from "vitest";
import { closeDatabase, db, getDatabasePath, initializeDatabase } from "./index.ts";
import { openDatabase } from "./open.ts";

const migrations = join(import.meta.dirname, "../../../migrations");

interface Journal {
  entries: { idx: number; when: number; tag: string }[];
}
const journal: Journal = JSON.parse(readFileSync(join(migrations, "meta/_journal.json"), "utf8"));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "database-"));
});
afterEach(() => {
  // Closing comes first: the shared handle would otherwise live on into the next test, and Windows
  // deletes no file that is open. Without a handle it does nothing.
  closeDatabase();
  rmSync(folder, { recursive: true });
});

/** The migrations up to `last`, as an older version of the application shipped them. */
function migrationsUpTo(last: number, change: (folder: string) => void = () => {}): string {
  const older = join(folder, `migrations-${last}`);
  cpSync(migrations, older, { recursive: true });
  // `last` itself is included. The SQL files of later migrations stay in the copy, but the journal
  // decides which are read.
  const entries = journal.entries.filter(({ idx }) => idx <= last);
  writeFileSync(join(older, "meta/_journal.json"), JSON.stringify({ ...journal, entries }));
  change(older);
  return older;
}

test("the handle exists between opening and closing only", () => {
  const unopened = "Database not initialized. Call initializeDatabase() first.";
  expect(() => db.$client).toThrow(unopened);
  // The folder `new` doesn't exist yet, so opening has to create it. The second call names no path
  // and must get the same handle.
  expect(initializeDatabase(join(folder, "new", "morvint.db"))).toBe(initializeDatabase());
  expect(db.query.apps.findMany().sync()).toEqual([]);
  expect(db.$client.pragma("foreign_keys", { simple: true })).toBe(1);
  closeDatabase();
  expect(() => db.$client).toThrow(unopened);
});

test("a change that returns its row fails when it could not be committed", () => {
  const { $client } = initializeDatabase(join(folder, "morvint.db"));
  // A deferred key is checked by the commit, which can also fail for want of space.
  $client.exec(
    "CREATE TABLE notes (app_id INTEGER REFERENCES apps (id) DEFERRABLE INITIALLY DEFERRED)",
  );
  const add = "INSERT INTO notes VALUES (?) RETURNING app_id";
  // App 1 doesn't exist yet. `get` must report the failed commit instead of returning the row as
  // if it were stored.
  expect(() => $client.prepare(add).get(1)).toThrow("FOREIGN KEY constraint failed");
  $client.exec("INSERT INTO apps (id, name, path) VALUES (1, 'Shop', 'shop')");
  expect($client.prepare(add).get(1)).toEqual({ app_id: 1 });
});

test("every migration runs once, in the order of its creation", () => {
  const times = journal.entries.map(({ when }) => when);
  // A repeated or misplaced time makes the lists differ: 1, 3, 2 is sorted to 1, 2, 3, and 1, 1
  // shrinks to 1.
  expect(times).toEqual([...new Set(times)].toSorted((a, b) => a - b));

  const path = join(folder, "morvint.db");
  const applied = () => {
    const { $client } = openDatabase(path);
    const rows = $client.prepare("SELECT created_at FROM __drizzle_migrations").pluck().all();
    $client.close();
    return rows;
  };
  expect(applied()).toEqual(times);
  expect(applied()).toEqual(times);
});

test("a migration that fails halfway leaves the database as it was", () => {
  const path = join(folder, "morvint.db");
  openDatabase(path, migrationsUpTo(10)).$client.close();
  // Reads through a bare connection, since `openDatabase` would migrate the file that is to be
  // looked at.
  const dump = () => {
    const file = new Sqlite(path, { readonly: true });
    const content = [
      file.prepare("SELECT sql FROM sqlite_schema").all(),
      file.prepare("SELECT * FROM __drizzle_migrations").all(),
    ];
    file.close();
    return content;
  };
  const before = dump();
  // Migration 11 is intact, and the statements of 12 come before the one that fails. An equal dump
  // thus shows that both were undone, tables and notes alike.
  const broken = migrationsUpTo(12, (copy) => {
    const file = join(copy, `${journal.entries[12]?.tag}.sql`);
    writeFileSync(file, `${readFileSync(file, "utf8")}--> statement-breakpoint\nCREATE nonsense;`);
  });
  expect(() => openDatabase(path, broken)).toThrow();
  expect(dump()).toEqual(before);
  expect(() => openDatabase(path, join(folder, "none"))).toThrow("Migrations folder not found");
});

test("data of older versions goes through all later migrations", () => {
  const path = join(folder, "morvint.db");
  const first = openDatabase(path, migrationsUpTo(39)).$client;
  first.exec(`
    INSERT INTO apps (id, name, path) VALUES (1, 'Shop', 'shop');
    INSERT INTO chats (id, app_id, title) VALUES (1, 1, 'Cart');
    INSERT INTO messages (id, chat_id, role, content) VALUES (7, 1, 'user', 'Hello');
  `);
  first.close();
  // A stop on the way: the planner task goes through the migrations after 61, the chat through all
  // those after 39.
  const second = openDatabase(path, migrationsUpTo(61)).$client;
  second.exec("INSERT INTO planner_tasks (id, app_id, title) VALUES (3, 1, 'Ship it')");
  second.close();

  const now = openDatabase(path);
  expect(now.query.chats.findFirst({ with: { app: true, messages: true } }).sync()).toMatchObject({
    title: "Cart",
    app: { name: "Shop", type: "app" },
    messages: [{ content: "Hello" }],
  });
  expect(now.query.plannerTasks.findMany().sync()).toMatchObject([{ id: 3, appId: 1 }]);
  // The test never inserts this row; it shows that the old message is waiting to be indexed for
  // the search.
  expect(now.query.chatSearchDirtyMessages.findMany().sync()).toEqual([{ messageId: 7 }]);
  now.$client.close();
});

// The time 1 lies before our first migration and the largest safe integer after our last, so the
// times can't tell which steps were taken. The first case also lacks `skills` and has a table and
// a column that no migration of ours makes; neither may keep the steps from being recognised.
test.each([
  [
    "before ours",
    1,
    66,
    "DROP TABLE skills; CREATE TABLE of_a_tool (id); ALTER TABLE apps ADD newer",
  ],
  ["after ours", Number.MAX_SAFE_INTEGER, 62, ""],
])(
  "the older product's database, with times %s, is brought up to date",
  (_case, time, last, sql) => {
    const path = join(folder, "sqlite.db");
    const older = openDatabase(path, migrationsUpTo(last)).$client;
    older.exec(`UPDATE __drizzle_migrations SET created_at = ${time}; ${sql}`);
    older.exec("INSERT INTO planner_tasks (title) VALUES ('Ship it')");
    older.close();

    const now = openDatabase(path);
    expect(now.query.plannerTasks.findMany().sync()).toMatchObject([{ title: "Ship it" }]);
    expect(now.query.apps.findMany().sync()).toEqual([]);
    now.$client.close();
  },
);

test("a file too short for a database gives way to a new one", () => {
  const path = join(folder, "morvint.db");
  // SQLite's header alone takes 100 bytes, so these 50 can't hold a table.
  writeFileSync(path, "x".repeat(50));
  const database = openDatabase(path);
  expect(database.query.apps.findMany().sync()).toEqual([]);
  database.$client.close();
});

test("a database under an older name is copied, with what is still in its log", () => {
  const older = new Sqlite(join(folder, "database.sqlite"));
  older.pragma("journal_mode = WAL");
  older.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')");

  // Left over from an attempt that was interrupted.
  writeFileSync(join(folder, "morvint.db-wal"), "of another day");
  // Called while `older` is still open: closing the last connection would move the log into the
  // file, and the test would no longer show that changes in the log reach the copy.
  const path = getDatabasePath(folder);
  older.close();
  expect(path).toBe(join(folder, "morvint.db"));
  const copy = new Sqlite(path);
  expect(copy.prepare("SELECT text FROM notes").pluck().all()).toEqual(["kept"]);
  copy.close();
  expect(existsSync(join(folder, "database.sqlite"))).toBe(true);
});

test("an older database that can't be copied is used in its place", () => {
  const older = join(folder, "sqlite.db");
  writeFileSync(older, "content");
  // A folder of that name stops the copy halfway.
  cpSync(migrations, `${older}-wal`, { recursive: true });
  // The fallback is the old path itself, and what was copied so far must not stay under the new
  // name.
  expect(getDatabasePath(folder)).toBe(older);
  expect(existsSync(join(folder, "morvint.db"))).toBe(false);
});
