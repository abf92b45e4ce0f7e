/*
 * Checks how names and folder names are judged, allocated and resolved, with a database in memory
 * and real folders on disk. Each test gets a fresh temporary directory that stands in for the home
 * and user data folders. The apps folder is cached, so it is reset both after these are set and
 * after they are taken back; otherwise a test could use the directory of the one before. `addApp`
 * fills both places that allocation looks at, the table and the disk.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { apps, closeDatabase, db, initializeDatabase } from "#host/core/database/index.ts";
import { getAppsFolder, resetAppsFolderCache, setShellUserData } from "#host/core/folders.ts";
import {
  allocateAppFolderName,
  allocateAppName,
  resolveAppDirectory,
  uniqueWorkspaceFolderName,
  validateFolderName,
} from "./names.ts";
import { generateRandomName } from "#bridge/shared/random-name.ts";
import { registerPreviewAppFolderName } from "./requests/preview-app-folder-name.ts";

registerPreviewAppFolderName();
const window = new TestWindow();

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "names-"));
  vi.stubEnv("HOME", root);
  setShellUserData(root);
  resetAppsFolderCache();
  initializeDatabase(":memory:");
});
afterEach(() => {
  closeDatabase();
  setShellUserData(null);
  resetAppsFolderCache();
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

function addApp(name: string, path: string, type: "app" | "chat" = "app") {
  const app = db.insert(apps).values({ name, path, type }).returning().get();
  // A chat project is added with an empty path and gets no folder here.
  if (path) mkdirSync(resolveAppDirectory(app), { recursive: true });
  return app;
}

// The first broken rule gives the message, so the order of the rules shows: a lone space also
// breaks the rule on outer whitespace, and ".." also ends with a period, but both meet an earlier
// rule. Null means that the name is fine.
test.each([
  [" ", "Folder name cannot be empty."],
  ["..", '".." is not a valid folder name.'],
  ["a/b", expect.stringContaining("contains characters that are not allowed")],
  ["a\u0000", expect.stringContaining("or control characters.")],
  [" a", "Folder name cannot start or end with whitespace."],
  ["a.", "Folder name cannot end with a period."],
  ["LPT1 .md", expect.stringContaining("is a reserved name on Windows")],
  ["x".repeat(81), "Folder name is too long (maximum 80 characters)."],
  ["Shop #1", "Folder name cannot contain # or %: the app would no longer run."],
  ["x".repeat(80), null],
  ["My App.v2", null],
])("the folder name %j is judged", (name, message) => {
  // `toEqual` honours the `stringContaining` matchers in the table, which `toBe` would not.
  expect(validateFolderName(name)).toEqual(message);
});

test("a name that another app has gets a number", () => {
  const notes = addApp("Notes", "notes");
  addApp("Notes 2", "other");
  addApp("Notes 3", "", "chat");
  // "Notes" and "Notes 2" belong to apps. "Notes 3" belongs to a chat project, which doesn't
  // count, so it is free.
  expect(allocateAppName("Notes")).toBe("Notes 3");
  // Names are compared with their case, unlike folders below.
  expect(allocateAppName("notes")).toBe("notes");
  expect(allocateAppName("Notes", { excludeAppId: notes.id })).toBe("Notes");
});

test("a folder name is free when neither an app nor the disk has it", () => {
  const notes = addApp("Notes", "Notes");
  addApp("Chats", "", "chat");
  mkdirSync(join(getAppsFolder(), "notes-2"));
  symlinkSync("nowhere", join(getAppsFolder(), "notes-3"));
  // `notes` meets the app's `Notes` in lower case, `notes-2` is a folder, and `notes-3` is a link
  // to nowhere, which still occupies its name.
  expect(allocateAppFolderName("notes")).toBe("notes-4");
  expect(allocateAppFolderName("Notes", { excludeAppId: notes.id })).toBe("Notes");
  // A folder of no app, which only looks like the app's own.
  mkdirSync(join(getAppsFolder(), "notes"), { recursive: true });
  // Excluding an app frees only the folder with the inode and device of its own, not one that
  // merely has a similar name.
  expect(allocateAppFolderName("notes", { excludeAppId: notes.id })).toBe("notes-4");

  const long = "x".repeat(80);
  addApp("Long", long);
  // The suffix takes two of the 80 characters, so the name is cut to 78 before it is added.
  expect(allocateAppFolderName(long)).toBe(`${"x".repeat(78)}-2`);
});

test("windows see which folder a name would give", async () => {
  const { previewAppFolderName } = appContracts;
  const moved = addApp("Shop", join(root, "elsewhere/shop"));
  addApp("Blog", "blog");
  mkdirSync(join(root, "elsewhere/cart"));
  expect(await window.request(previewAppFolderName, { name: "Blog" })).toEqual({
    folderName: "blog-2",
  });
  const preview = (name: string) => window.request(previewAppFolderName, { name, appId: moved.id });
  // The app's own folder doesn't stand in its way.
  expect(await preview("Shop")).toEqual({ folderName: "shop" });
  expect(await preview("Cart")).toEqual({ folderName: "cart-2" });
  // `blog` is taken in the apps folder, but free beside `elsewhere/shop`, where a moved app stays.
  expect(await preview("Blog")).toEqual({ folderName: "blog" });
});

test("the folder of a chat project is never that of all apps", () => {
  const chat = addApp("Chats", "", "chat");
  expect(resolveAppDirectory(chat)).not.toBe(getAppsFolder());
  expect(resolveAppDirectory({ ...chat, directory: root })).toBe(root);
  expect(resolveAppDirectory(addApp("Shop", "shop"))).toBe(join(getAppsFolder(), "shop"));
});

test("a chat project gets a folder of its own", () => {
  expect(uniqueWorkspaceFolderName(root, "notes")).toBe("notes");
  // With `notes` itself, this uses up all 100 attempts, so the name falls back to the time in
  // milliseconds, which has 13 digits.
  for (let n = 2; n <= 100; n++) mkdirSync(join(root, `notes-${n}`));
  mkdirSync(join(root, "notes"));
  expect(uniqueWorkspaceFolderName(root, "notes")).toMatch(/^notes-\d{13}$/);
});

test("random names have three words", () => {
  expect(generateRandomName()).toMatch(/^[a-z]+-[a-z]+-[a-z]+$/);
});
