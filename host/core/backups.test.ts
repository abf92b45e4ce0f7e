/*
 * Runs `BackupManager` on real files: each test gets a fresh temporary folder with a settings file
 * and an open SQLite database, and the clock stands still so that folder names can be foretold.
 * Managers are built anew for each version, so what one start hands to the next goes through the
 * folder on disk, above all the noted version. An upgrade is thus a second manager with another
 * version over the same folder.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { mkdir, readdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Sqlite from "better-sqlite3";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { BackupManager } from "./backups.ts";

let userData: string;
let database: Sqlite.Database;
const file = (...parts: string[]) => join(userData, ...parts);
const manager = (version: string) =>
  new BackupManager({
    settingsFile: file("user-settings.json"),
    dbFile: file("morvint.db"),
    version,
    userData,
  });
const backupNames = async () =>
  existsSync(file("backups")) ? (await readdir(file("backups"))).toSorted() : [];

beforeEach(() => {
  // Only `Date` is faked. Real timers keep `expect.poll` working while the checksums are written
  // in the background.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2025-03-01T10:20:30.123Z") });
  userData = mkdtempSync(join(tmpdir(), "backups-"));
  writeFileSync(file("user-settings.json"), "{}");
  database = new Sqlite(file("morvint.db"));
  database.pragma("journal_mode = WAL");
  database.exec("CREATE TABLE notes (text); INSERT INTO notes VALUES ('kept')");
});
afterEach(() => {
  vi.useRealTimers();
  database.close();
  rmSync(userData, { recursive: true });
});

test("each upgrade leaves one backup of what the older version worked with", async () => {
  await manager("1.0.0").initialize();
  await manager("1.0.0").initialize();
  expect(await backupNames()).toEqual([]);

  // The noted version is 1.0.0, so the first of these calls backs up; the second finds 1.1.0 noted
  // and does nothing.
  await manager("1.1.0").initialize();
  await manager("1.1.0").initialize();
  const folder = "v1.1.0_2025-03-01_pre-migration";
  expect(await backupNames()).toEqual([folder]);
  expect(readFileSync(file(".last_version"), "utf8")).toBe("1.1.0");

  const copy = new Sqlite(file("backups", folder, "morvint.db"), { readonly: true });
  expect(copy.prepare("SELECT text FROM notes").pluck().all()).toEqual(["kept"]);
  copy.close();
  // The start does not wait for the checksums.
  await expect
    .poll(() => manager("1.1.0").listBackups())
    .toMatchObject([
      {
        name: folder,
        version: "1.1.0",
        reason: "pre-migration",
        files: { settings: true, database: true },
        checksums: { settings: "44136fa355b3678a1146ad16f7e8649e94fb4fc21fe77e8310c060f61caaff8a" },
      },
    ]);
});

test("a second backup of the day has the time in its name; what is missing is noted", async () => {
  rmSync(file("user-settings.json"));
  const backups = manager("2.0.0");
  await backups.createBackup("before: import");
  const second = await backups.createBackup("before: import");
  // The timed name sorts first because "T" comes before "_".
  expect(await backupNames()).toEqual([
    "v2.0.0_2025-03-01T10-20-30-123Z_before--import",
    "v2.0.0_2025-03-01_before--import",
  ]);
  expect(JSON.parse(readFileSync(join(second, "manifest.json"), "utf8"))).toMatchObject({
    reason: "before: import",
    files: { settings: false, database: true },
    checksums: { settings: null, database: expect.any(String) },
  });
});

test("a failed backup leaves nothing behind and is tried again", async () => {
  await manager("1.0.0").initialize();
  database.close();
  // The settings are copied before the database fails, so the empty listing below also proves that
  // a half-filled folder is removed.
  writeFileSync(file("morvint.db"), "no database ".repeat(1000));
  const failed = manager("1.1.0").initialize();
  await expect(failed).rejects.toMatchObject({
    kind: "external",
    message: expect.stringContaining("Backup creation failed: "),
  });
  expect(await backupNames()).toEqual([]);
  expect(await manager("1.1.0").getLastRunVersion()).toBe("1.0.0");
});

test("only the five newest backups stay, and what is no backup", async () => {
  const backups = manager("1.0.0");
  // The days are out of order, so that the order of creation can't pass for the order of the
  // timestamps.
  const days = [4, 6, 1, 5, 2, 3];
  for (const day of days) {
    vi.setSystemTime(`2025-03-0${day}`);
    await backups.createBackup();
  }
  await mkdir(file("backups", "my own"));
  await mkdir(file("backups", "older"));
  // With its April date this one is the newest of seven readable backups. Five stay: this one and
  // days 6, 5, 4 and 3. "my own" has no manifest, so it neither counts nor goes.
  const older = { ...(await backups.listBackups())[0], timestamp: "2025-04-01T00:00:00.000Z" };
  writeFileSync(file("backups", "older", "backup.json"), JSON.stringify(older));

  await backups.cleanupOldBackups();
  expect(await backupNames()).toEqual([
    "my own",
    "older",
    ...[3, 4, 5, 6].map((day) => `v1.0.0_2025-03-0${day}_manual`),
  ]);
});
