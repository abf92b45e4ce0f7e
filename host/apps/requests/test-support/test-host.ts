/*
 * Sets up what tests of the app handlers need: temporary projects, a window, and services that do
 * nothing. The handlers get one `services` object, which tests may alter and which is refilled
 * after each test. The returned helpers add apps to the apps folder and take a picture of the
 * stored apps and files, so that a test can compare before and after.
 */
import { lstatSync, readdirSync } from "node:fs";
import { join, relative } from "node:path";
import { afterEach } from "vitest";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { windowRegistry } from "#bridge/host/window-registry.ts";
import { apps, db } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import type { AppServices } from "../../services.ts";
import { fakeFolderPicker, temporaryProjects } from "../../test-support/test-projects.ts";
import { registerAppHandlers } from "../index.ts";

const nothing = () => {};
const done = async () => {};

/** Subsystems in which nothing runs. */
function idleServices(): Omit<AppServices, "shell" | "applicationVersion" | "restart"> {
  // Each call builds a new object, so that a change one test makes inside `servers`, `turns` or
  // `cloud` doesn't reach the next test.
  return {
    servers: {
      runningAppIds: () => [],
      stop: done,
      endTerminal: nothing,
      // The fence has all of its steps, so code that seals, commits, aborts or releases runs
      // through without effect.
      fence: () => ({ seal: done, commit: nothing, abort: nothing, release: nothing }),
      forget: nothing,
    },
    tellRunningApp: nothing,
    turns: {
      // The hold gives back a function, here one that does nothing, for the caller to end the hold
      // with.
      holdAppStreamStarts: () => nothing,
      holdAppUnavailable: () => nothing,
      holdChatUnavailable: () => nothing,
      waitForChatActorIdle: done,
      settleUserInput: done,
      settleAllChats: done,
      settleChatActorsForDeletion: done,
    },
    backgroundWork: [],
    returnToBranch: done,
    endEverything: done,
    newFileContent: async () => "",
    cloud: {
      deleteTestUser: async () => true,
      deleteTestBranch: async () => true,
      leaveTestBranch: async () => true,
      markDatabaseBeforeChange: done,
      deploySavedFile: async () => undefined,
      lookUpNames: async () => ({ supabaseProjectName: null, vercelTeamSlug: null }),
    },
  };
}

/** Registers the handlers for the tests of one file. A test may replace any of the `services`. */
export function startAppTestHost() {
  const projects = temporaryProjects();
  const opened: string[] = [];
  const services: AppServices = {
    shell: () => ({
      ...fakeFolderPicker().shell(),
      // Replaces the picker's own `openPath`, if it has one, and notes the path in `opened` for
      // the test to check.
      async openPath(path) {
        opened.push(path);
        return "";
      },
    }),
    applicationVersion: () => "1.2.3",
    restart: () => {},
    ...idleServices(),
  };
  // Writes into the same object, because the handlers were given that one; a new object would not
  // reach them. `shell`, `applicationVersion` and `restart` are not part of what is put back.
  afterEach(() => void Object.assign(services, idleServices()));
  registerAppHandlers(services);
  const window = new TestWindow();
  windowRegistry.ensureRegistered(window);
  return {
    ...projects,
    window,
    services,
    opened,
    /** An app as it is made: in the apps folder, with a path that begins there. */
    addToAppsFolder(path: string, files: Record<string, string> = { "a.txt": path }): number {
      // `projects.folder` takes a path from the root of the temporary projects, so the place in
      // the apps folder is first expressed relative to that root.
      projects.folder(relative(projects.folder("."), join(getAppsFolder(), path)), files);
      return db.insert(apps).values({ name: path, path }).returning().get().id;
    },
    /** Everything in the apps folder, hidden folders too. */
    appFolders: () => readdirSync(getAppsFolder()).toSorted(),
    /** All that an operation may change: the stored apps, and every file of theirs. */
    state() {
      // The listing is sorted to make two pictures comparable. `lstatSync` keeps plain files only,
      // so folders and links are left out, as are paths that match the settings and git names in
      // the pattern. The result holds paths, not contents.
      const root = projects.folder(".");
      const paths = readdirSync(root, { recursive: true, encoding: "utf8" }).toSorted();
      const files = paths.filter(
        (path) =>
          !/user-settings|git-(hooks|ignore)/.test(path) && lstatSync(join(root, path)).isFile(),
      );
      return { apps: db.select().from(apps).all(), files };
    },
  };
}
