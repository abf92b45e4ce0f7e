/*
 * Checks where the application looks for user data, apps and chat projects, using real folders
 * below a temporary home. The path functions depend on the environment, the shell's folder, the
 * settings and what exists on disk, so the tests change one of these at a time and ask again.
 * Several cases rest on the order in which folders are created, since that shows which candidate
 * wins.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import {
  getAppsFolder,
  getCustomAppsFolderInUse,
  getDefaultAppsFolder,
  getUserDataPath,
  getWorkspacesFolder,
  isInsideAppsFolder,
  isParentWritable,
  isWritableDirectory,
  platformAppDataFolder,
  resetAppsFolderCache,
  resolveAppPath,
  resolveChatProjectDir,
  setShellUserData,
} from "./folders.ts";
import { writeSettings } from "./settings/index.ts";
import { createUserData } from "./user-data.ts";

let home: string;
let userData: string;
// Each test gets a new home, and the data folder inside it is only named here, not created. The
// cache must be reset as well, or the apps folder of the previous test would still be returned.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "home-"));
  userData = join(home, "data");
  vi.stubEnv("HOME", home);
  setShellUserData(userData);
  resetAppsFolderCache();
});
// The shell's folder is module state and outlives a test, so it is cleared together with the
// environment before the home is deleted.
afterEach(() => {
  vi.unstubAllEnvs();
  setShellUserData(null);
  rmSync(home, { recursive: true, force: true });
});

function makeFolder(...path: string[]): string {
  const folder = join(home, ...path);
  mkdirSync(folder, { recursive: true });
  return folder;
}

// The environment is passed as an argument, so these rows do not touch the real one. An override
// that is blank after trimming still counts as set: it leads to `userData` in the working folder
// and does not fall through to the older variable.
test.each<[string, NodeJS.ProcessEnv, string]>([
  ["the shell's folder", {}, "/shell"],
  ["no override outside development", { MORVINT_DEV_USER_DATA_DIR: "/dev-data" }, "/shell"],
  [
    "the override, trimmed",
    {
      NODE_ENV: "development",
      MORVINT_DEV_USER_DATA_DIR: " /dev-data ",
      VELKRIN_STUDIO_DEV_USER_DATA_DIR: "/older",
    },
    "/dev-data",
  ],
  [
    "the older override",
    { NODE_ENV: "development", VELKRIN_STUDIO_DEV_USER_DATA_DIR: "/older" },
    "/older",
  ],
  [
    "the working folder for an empty override",
    {
      NODE_ENV: "development",
      MORVINT_DEV_USER_DATA_DIR: " ",
      VELKRIN_STUDIO_DEV_USER_DATA_DIR: "/older",
    },
    resolve("userData"),
  ],
])("the user data folder is %s", (_, env, expected) => {
  setShellUserData("/shell");
  expect(getUserDataPath(env)).toBe(expected);
});

// Platform, environment and home are all arguments, so one machine can check the results for
// several systems.
test("each platform keeps application data in a place of its own", () => {
  const folderOn = (platform: NodeJS.Platform, env = {}) =>
    platformAppDataFolder(platform, env, "/home/a");
  expect(folderOn("linux")).toBe("/home/a/.config");
  expect(folderOn("linux", { XDG_CONFIG_HOME: "/config" })).toBe("/config");
  expect(folderOn("darwin")).toBe("/home/a/Library/Application Support");
});

describe("apps", () => {
  // The default depends on the kind of build: it lies below the user data here, and below the home
  // when "production" is asked for. Asking for the folder also has to leave it existing on disk.
  test("are in the default folder, which test builds keep out of the user's home", () => {
    expect(getAppsFolder()).toBe(join(userData, "Morvint Studio/Projects/Apps"));
    expect(existsSync(getAppsFolder())).toBe(true);
    expect(getDefaultAppsFolder("production")).toBe(join(home, "Morvint Studio/Projects/Apps"));
  });

  test("are where the user wants them, but not in folders of the product itself", () => {
    const custom = makeFolder("my-apps");
    writeSettings({ customAppsFolder: custom });
    expect([getAppsFolder(), getCustomAppsFolderInUse()]).toEqual([custom, custom]);
    // The new setting has no effect until the cache is reset, which is why the earlier folder is
    // still returned first. After the reset this folder is refused because of its name, and the
    // default takes over.
    writeSettings({ customAppsFolder: makeFolder("velkrin-studio-apps") });
    expect(getAppsFolder()).toBe(custom);
    resetAppsFolderCache();
    expect(getAppsFolder()).toBe(getDefaultAppsFolder());
    expect(getCustomAppsFolderInUse()).toBeUndefined();
  });

  test("are found in the folders of earlier versions too", () => {
    const older = makeFolder("velkrin-studio-projects", "apps", "shop");
    // At first the app exists only in the older folder, so that one is found. A name that exists
    // nowhere resolves to the current folder, and an absolute path is returned unchanged. Once the
    // current folder has a `shop` too, it wins.
    expect(resolveAppPath("shop")).toBe(older);
    expect(resolveAppPath("new")).toBe(join(getAppsFolder(), "new"));
    expect(resolveAppPath("/elsewhere/shop")).toBe("/elsewhere/shop");
    mkdirSync(join(getAppsFolder(), "shop"));
    expect(resolveAppPath("shop")).toBe(join(getAppsFolder(), "shop"));
  });

  // The folder of apps does not count as being inside itself, and join resolves `..`, so the last
  // row names a sibling of that folder.
  test.each([
    ["", false],
    ["shop/src/main.ts", true],
    ["../other", false],
  ])("%j below the folder of apps: %s", (path, expected) => {
    expect(isInsideAppsFolder(join(getAppsFolder(), path))).toBe(expected);
  });
});

// With nothing on disk the answer is the workspace folder, ready for a new project. Then each step
// adds a folder that beats the ones before: the older general folder, the existing workspace, and
// the stored folder. When the stored one is gone, the folder below the user data's `chat-projects`
// wins, though the workspace and the older folder still exist.
test("a chat project is found at its stored folder, then wherever versions have kept it", () => {
  const workspace = join(getWorkspacesFolder(), "workspace-7");
  expect(resolveChatProjectDir(null, 7)).toBe(workspace);
  const older = makeFolder("velkrinstudio-projects", "general", "7");
  expect(resolveChatProjectDir(null, 7)).toBe(older);
  mkdirSync(workspace);
  expect(resolveChatProjectDir(null, 7)).toBe(workspace);
  const own = makeFolder("data", "chat-projects", "7");
  const stored = makeFolder("stored");
  expect(resolveChatProjectDir(stored, 7)).toBe(stored);
  rmSync(stored, { recursive: true });
  expect(resolveChatProjectDir(stored, 7)).toBe(own);
});

// For a path that does not exist yet, its direct parent decides, and a missing parent means no.
// `/dev/null` can be written to but is not a directory, so it is refused.
test("tells where a folder can be written", () => {
  expect(isWritableDirectory(home)).toBe(true);
  expect(isParentWritable(join(home, "new"))).toBe(true);
  expect(isParentWritable(join(home, "missing", "new"))).toBe(false);
  expect(isWritableDirectory("/dev/null")).toBe(false);
});

// The folder is made beforehand with wider rights, because createUserData must tighten one that
// already exists and not only set the mode on creation. The mask removes the file type bits,
// leaving the permissions to compare.
test("other users can't read the data, not even that of an older version", () => {
  mkdirSync(userData, { mode: 0o755 });
  createUserData();
  expect(statSync(userData).mode & 0o777).toBe(0o700);
});
