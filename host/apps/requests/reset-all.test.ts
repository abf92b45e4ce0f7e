/*
 * Tests the full reset against projects in every kind of place: the custom and default apps
 * folders, the workspaces folder and folders elsewhere. After one request it checks which files
 * are left, that the database is closed and gone, and that the settings are back to their
 * defaults.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { apps, closeDatabase, db, initializeDatabase } from "#host/core/database/index.ts";
import {
  getAppsFolder,
  getDefaultAppsFolder,
  getUserDataPath,
  getWorkspacesFolder,
  resetAppsFolderCache,
} from "#host/core/folders.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

// Only discardFolder is replaced, and it fails just for paths ending in "read-only"; this shows
// how a reset deals with a folder it can't delete.
vi.mock(import("../folders/staging.ts"), async (original) => {
  const staging = await original();
  return {
    ...staging,
    async discardFolder(folder) {
      if (folder.endsWith("read-only")) throw new Error("EROFS");
      await staging.discardFolder(folder);
    },
  };
});

const host = startAppTestHost();

test("a reset takes the apps, the database and the settings, and nothing else", async () => {
  closeDatabase();
  initializeDatabase();
  const customAppsFolder = host.folder("mine", { "letter.txt": "" });
  writeSettings({ customAppsFolder });
  // The apps folder is cached, so without this the new setting might not apply to the apps added
  // next.
  resetAppsFolderCache();
  host.addToAppsFolder("read-only");
  host.addToAppsFolder("shop");
  const notes = { name: "Notes" };
  await host.window.request(appContracts.createChatProject, notes);
  const imported = host.add("elsewhere/blog", { "a.txt": "" });
  const documents = host.add("documents", { "b.txt": "" }, { type: "chat" });
  host.add("user-data/Morvint Studio/Projects/Apps/before-the-move", { "d.txt": "" });
  // Its app was deleted before, and the user wanted to keep the files.
  host.folder("user-data/Morvint Studio/Projects/Apps/kept", { "c.txt": "" });
  // Joined to the apps folder, an empty path gives that folder itself; deleting it would take
  // letter.txt along.
  db.insert(apps).values({ name: "broken", path: "" }).run();

  // The answer lists the folders that could not be removed.
  expect(await host.window.request(systemContracts.resetAll, undefined)).toEqual([
    join(customAppsFolder, "read-only"),
  ]);
  expect(readdirSync(customAppsFolder)).toEqual(["letter.txt", "read-only"]);
  expect(readdirSync(getWorkspacesFolder())).toEqual([]);
  // Folders that the user has chosen stay.
  expect(existsSync(join(imported.folder, "a.txt"))).toBe(true);
  expect(existsSync(join(documents.folder, "b.txt"))).toBe(true);
  // "before-the-move" had a record and goes, though it lies outside the custom folder; "kept" has
  // none and stays.
  expect(readdirSync(getDefaultAppsFolder())).toEqual(["kept"]);
  expect(() => db.select().from(apps).all()).toThrow("Database not initialized");
  // Matching a part of the name also catches SQLite's side files, such as those ending in -wal.
  expect(readdirSync(getUserDataPath()).filter((name) => name.includes("morvint.db"))).toEqual([]);
  expect(readSettings().customAppsFolder).toBeUndefined();
  expect(getAppsFolder()).toBe(getDefaultAppsFolder());
});
