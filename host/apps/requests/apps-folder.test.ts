/*
 * Drives the handlers for the folder of new apps through a test window, against real temporary
 * folders and a database. A request changes the folder, then the tests read back the stored app
 * paths, the settings and the folder in use. The picker is a fake whose choice a test sets before
 * it asks. The window and the handlers are shared by the tests, which is why both tests that set a
 * folder successfully end up with null again.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { apps, db } from "#host/core/database/index.ts";
import { getAppsFolder, getDefaultAppsFolder } from "#host/core/folders.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { toAppView } from "../app-records.ts";
import { fakeFolderPicker, temporaryProjects } from "../test-support/test-projects.ts";
import { registerCustomAppsFolderHandlers } from "./apps-folder.ts";

const projects = temporaryProjects();
const picker = fakeFolderPicker();
registerCustomAppsFolderHandlers(picker.shell);
const window = new TestWindow();
const { getCustomAppsFolder, selectCustomAppsFolder, setCustomAppsFolder } = systemContracts;

test("apps stay where they are when new ones go elsewhere", async () => {
  const elsewhere = projects.add("elsewhere");
  // The row "older" is relative like "shop", but its folder exists here and not in the standard
  // folder, so the two must resolve to different places.
  const older = projects.folder("home/velkrinstudio-projects/apps/older");
  db.insert(apps)
    .values([
      { name: "Shop", path: "shop" },
      { name: "Older", path: "older" },
      { name: "Chats", path: "", type: "chat" },
    ])
    .run();
  const standard = getAppsFolder();
  const custom = projects.folder("custom");
  // The detour through ".." must be gone from the stored value, since the next check compares with
  // the plain path.
  await window.request(setCustomAppsFolder, `${custom}/../custom`);

  expect(getAppsFolder()).toBe(custom);
  const paths = () =>
    db.query.apps
      .findMany()
      .sync()
      .map(({ path }) => path);
  // Relative paths turn absolute at the change, otherwise "shop" would be looked for in the custom
  // folder from now on. The empty path of the chat stays empty.
  const expected = [elsewhere.folder, join(standard, "shop"), older, ""];
  expect(paths()).toEqual(expected);
  const inPlace = db.query.apps.findMany().sync().map(toAppView);
  // By now "shop" and "older" are stored as absolute paths too, yet only the app that was added
  // from elsewhere counts as used in place.
  expect(inPlace.map(({ isUsedInPlace }) => isUsedInPlace)).toEqual([true, false, false, false]);
  expect(await window.request(getCustomAppsFolder, undefined)).toEqual({
    path: custom,
    isPathAvailable: true,
    isPathDefault: false,
  });
  expect(elsewhere.git("config", "--global", "safe.directory")).toBe(`${custom}/*`);

  // A relative row that is added while the custom folder is in use belongs to that folder, so
  // going back to the default must pin it to custom/new.
  db.insert(apps).values({ name: "New", path: "new" }).run();
  await window.request(setCustomAppsFolder, null);
  expect(paths()).toEqual([...expected, join(custom, "new")]);
  expect(readSettings().customAppsFolder).toBeNull();
  expect(getAppsFolder()).toBe(getDefaultAppsFolder());
  expect(existsSync(getDefaultAppsFolder())).toBe(true);
});

test("apps that the user has moved by himself are found in the folder that he chooses", async () => {
  const pathOf = (id: number) =>
    db.query.apps
      .findMany()
      .sync()
      .find((app) => app.id === id)?.path;
  const add = (path: string) => db.insert(apps).values({ name: path, path }).returning().get().id;
  const gone = projects.folder("gone");
  const chosen = projects.folder("chosen");
  // There is no folder for "lost", so that app has nothing to be found by.
  for (const name of ["宿", "own", "twice"]) projects.folder(`chosen/${name}`);
  const moved = add("宿");
  const owner = add(join(chosen, "own"));
  // chosen/own already belongs to another app, so this one keeps its path although the name fits.
  const [other, lost] = [add(join(gone, "own")), add(join(gone, "lost"))];
  // Both apps end in "twice" and only one such folder exists. Nothing tells whose it is, so
  // neither app gets it.
  const twins = [add(join(gone, "twice")), add(join(gone, "older", "twice"))];

  await window.request(setCustomAppsFolder, chosen);
  expect([moved, owner, other, lost, ...twins].map(pathOf)).toEqual([
    join(chosen, "宿"),
    join(chosen, "own"),
    join(gone, "own"),
    join(gone, "lost"),
    join(gone, "twice"),
    join(gone, "older", "twice"),
  ]);
  await window.request(setCustomAppsFolder, null);
});

test.each([
  ["apps", "Directory path is not absolute"],
  [import.meta.filename, "Path is not a directory"],
])("%s can't become the folder of new apps", async (path, message) => {
  // The second path is absolute and exists, but it is this test file, so it passes the first check
  // and fails at the second.
  await expect(window.request(setCustomAppsFolder, path)).rejects.toThrow(message);
});

test.each([
  ["velkrin-studio-apps", "an earlier version"],
  ["C# apps", "Apps do not run"],
])("the folder %s is of no use to new apps", async (name, message) => {
  const folder = projects.folder(name);
  await expect(window.request(setCustomAppsFolder, folder)).rejects.toThrow(message);
  // A refused folder leaves the setting absent. Going back to the default would have stored null
  // instead.
  expect(readSettings().customAppsFolder).toBeUndefined();
});

test("the user chooses a folder that can hold apps, or none", async () => {
  const select = () => window.request(selectCustomAppsFolder, undefined);
  const folder = projects.folder("custom");
  picker.choice = folder;
  expect(await select()).toEqual({ path: folder, canceled: false });
  // The picker does return a path here, so the answer has no path but is not a cancellation.
  picker.choice = join(folder, "missing");
  expect(await select()).toEqual({ path: null, canceled: false });
  picker.choice = null;
  expect(await select()).toEqual({ path: null, canceled: true });
});
