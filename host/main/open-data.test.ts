/*
 * Runs openData against real SQLite files in a temporary folder and judges it by its return value,
 * the errors it shows and the rows it finds. The tests put a start's surroundings together by
 * hand: a lost or emptied file, or a database beside the write-ahead log of another one. Such a
 * log has to be copied while its database is open, because closing writes it back.
 */
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { afterEach, beforeEach, expect, test } from "vitest";
import { copyLiveDatabase } from "#host/core/database/copy.ts";
import { apps, closeDatabase, db } from "#host/core/database/index.ts";
import { setShellUserData } from "#host/core/folders.ts";
import { notePreviewOrigins } from "#host/core/preview-origins.ts";
import { openData } from "./open-data.ts";

let userData: string;
let file: string;
let shown: string[];
/**
 * Only errors are recorded. The notice of a slow start goes through message, so it can't upset
 * what a test expects in shown.
 */
const dialogs = {
  message: async () => 0,
  error: async (title: string, text: string) => void shown.push(`${title}: ${text}`),
};

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), "open-data-"));
  file = join(userData, "morvint.db");
  shown = [];
  setShellUserData(userData);
});
// The database is closed before its folder is removed, as some systems remove no file that is
// open.
afterEach(() => {
  closeDatabase();
  setShellUserData(null);
  rmSync(userData, { recursive: true });
});

test("a database that was emptied or lost is replaced, and the user is told", async () => {
  // On the first start they come from the older product, and no database was there to be lost.
  writeFileSync(join(userData, "user-settings.json"), '{"hasRunBefore":true}');
  expect(await openData(dialogs)).toBe(true);
  expect(shown).toEqual([]);

  // The first pass leaves a file of zero bytes, which counts as empty. The second leaves none, and
  // because a version has run by now and the settings say hasRunBefore, that counts as missing.
  for (const lose of [() => writeFileSync(file, ""), () => rmSync(file)]) {
    closeDatabase();
    lose();
    expect(await openData(dialogs)).toBe(true);
    expect(db.select().from(apps).all()).toEqual([]);
  }
  expect(shown).toEqual([
    expect.stringMatching(/^The database was empty: .*no earlier copy.*apps are untouched/s),
    expect.stringMatching(/^The database was missing: /),
  ]);
});

test("a new app finds no entries of one that only a lost database, or a newer copy of it, has known", async () => {
  const addApp = () => db.insert(apps).values({ name: "Shop", path: "" }).returning().get().id;
  await openData(dialogs);
  addApp();
  notePreviewOrigins(7, "http://localhost:1", []);
  // The first pass keeps the database, where the only app has number 1, and the next number still
  // skips the noted 7. The second starts with a new database and gets 8 again, since only 7 was
  // noted.
  for (const lose of [() => {}, () => rmSync(file)]) {
    closeDatabase();
    lose();
    await openData(dialogs);
    expect(addApp()).toBe(8);
  }
});

/**
 * All rows of a call share one name, so the distinct names tell later whose data was opened.
 */
const addApps = (name: string) =>
  db.transaction(() => {
    for (let i = 0; i < 500; i++) db.insert(apps).values({ name, path: name }).run();
  });

/** As those of earlier versions do. */
function expectLog(database: string): void {
  // SQLite keeps this mode in the file itself, so it outlasts the connection.
  const former = new Sqlite(database);
  former.pragma("journal_mode = WAL");
  former.close();
}

test.each([
  ["a backup", copyLiveDatabase],
  ["the database of another machine", async (from: string, to: string) => cpSync(from, to)],
  [
    "one of an earlier version, which expects a log,",
    async (from: string, to: string) => {
      cpSync(from, to);
      expectLog(to);
    },
  ],
])("%s in place of a killed run's database is opened as it is", async (_name, copy) => {
  const backup = join(userData, "backup.db");
  await openData(dialogs);
  addApps("Old");
  closeDatabase();
  await copy(file, backup);

  await openData(dialogs);
  addApps("Newer");
  closeDatabase();
  await openData(dialogs);
  addApps("New");
  // Saves the log of the run that added "New" before closing removes it. Put back beside the copy
  // that knows only "Old", it looks like what a killed run leaves.
  cpSync(`${file}-wal`, `${backup}-wal`);
  closeDatabase();
  cpSync(`${backup}-wal`, `${file}-wal`);
  cpSync(backup, file);

  writeFileSync(join(userData, ".last_version"), "0.0.1");
  expect(await openData(dialogs)).toBe(true);
  // Pages of the wrong log would show here as damage, or below as names other than "Old".
  expect(db.$client.pragma("integrity_check", { simple: true })).toBe("ok");
  expect(db.selectDistinct({ name: apps.name }).from(apps).all()).toEqual([{ name: "Old" }]);
});

test.each([
  ["smaller", []],
  ["larger", ["New", "Newer"]],
])("a former machine's database is not replaced by a %s new one", async (_size, names) => {
  // The former database holds 500 rows. The new one gets none or 1,000, so neither a shorter nor a
  // longer log may win over the file it lies beside.
  const [former, log] = [join(userData, "former.db"), join(userData, "log")];
  await openData(dialogs);
  addApps("Old");
  closeDatabase();
  renameSync(file, former);
  expectLog(former);
  await openData(dialogs);
  for (const name of names) addApps(name);
  // Its run was killed.
  cpSync(`${file}-wal`, log);
  closeDatabase();
  renameSync(log, `${file}-wal`);
  renameSync(former, file);
  await openData(dialogs);
  expect(db.selectDistinct({ name: apps.name }).from(apps).all()).toEqual([{ name: "Old" }]);
});

test("a database that can't be read is named, also when the log of a killed run is beside it", async () => {
  // A folder in the database's place can't be opened as a file on any system.
  mkdirSync(file);
  writeFileSync(`${file}-wal`, "log");
  expect(await openData(dialogs)).toBe(false);
  expect(shown).toEqual([expect.stringContaining(`The file is ${file}`)]);
});
