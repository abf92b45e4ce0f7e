/*
 * Checks which apps are offered Capacitor, which commands adding it runs, and what its commit
 * holds. The tests share one recorder, whose toolchain notes commands as lines of text. They
 * compare its list as a whole, so each case counts on finding it empty.
 */
import { expect, test } from "vitest";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { addCapacitorToApp, needsCapacitorUpgrade } from "./capacitor.ts";
import { recordingToolchain } from "./test-support/test-toolchain.ts";
import type { AppCommand } from "./toolchain.ts";

const projects = temporaryProjects();
const recorder = recordingToolchain();
const { toolchain } = recorder;

// A Vite configuration is required, and any Capacitor configuration beside it rules the upgrade
// out.
test.each([
  [["vite.config.js"], true],
  [["vite.config.ts", "capacitor.config.json"], false],
  [["next.config.js"], false],
])("an app with %j needs it: %s", (files, isNeeded) => {
  const { folder } = projects.add("shop", Object.fromEntries(files.map((file) => [file, ""])));
  expect(needsCapacitorUpgrade(folder)).toBe(isNeeded);
});

// "2048" begins with a digit and so gets "app" in front. "茶舍" keeps no letter, so its code points
// 8336 and 820d are joined, which again begins with a digit: app8336820d.
test.each([
  ["My App!", "com.example.myapp"],
  ["2048", "com.example.app2048"],
  ["茶舍", "com.example.app8336820d"],
  ['"; rm -rf /', "com.example.rmrf"],
])("an app named %s becomes %s on phones", async (appName, id) => {
  const { folder: appPath, git } = projects.add("shop", { a: "" }, { withGit: true });
  // The android folder exists already, so no "cap add android" is expected below. "my notes" must
  // stay out of the commit, which takes named files and platforms only.
  projects.folder("shop", { "package.json": "{}", "android/app/a": "", "my notes": "" });
  await addCapacitorToApp({ appName, appPath, toolchain });
  const packages = ["core", "cli", "ios", "android"].map((name) => `@capacitor/${name}@7.4.4`);
  expect(recorder.commands).toEqual([
    `pnpm --config.pm-on-fail=ignore add --ignore-workspace-root-check ${packages.join(" ")}`,
    `npx cap init ${appName} ${id} --web-dir=dist`,
    "pnpm --config.pm-on-fail=ignore install --prod=false",
    "npx cap add ios",
  ]);
  const commit = git("show", "--name-only", "--format=%s");
  expect(commit).toBe("add Capacitor for mobile app support\n\nandroid/app/a\npackage.json");
});

test("a platform that can not be synced is added all the same, and another try adds only what is missing", async () => {
  const { folder: appPath, git } = projects.add("shop", { a: "" }, { withGit: true });
  projects.folder("shop", { "capacitor.config.ts": "" });
  // Makes the folder of one platform before it throws, as when only the sync after adding fails.
  // For the other platform, nothing is there after the failure.
  const addedBy = (platform: string) => async (command: AppCommand) => {
    await toolchain.runLoggedCommand(command);
    if (!command.args.includes("add")) return;
    if (command.args.includes(platform)) projects.folder("shop/" + platform, { a: "" });
    throw new Error("Xcode is missing");
  };
  const add = (platform: string) =>
    addCapacitorToApp({
      appName: "Shop",
      appPath,
      toolchain: { ...toolchain, runLoggedCommand: addedBy(platform) },
    });
  // The first try gets past ios, whose folder exists by then, and stops at android. The second
  // skips ios, so android alone is run twice.
  await expect(add("ios")).rejects.toThrow("Xcode is missing");
  await add("android");
  expect(recorder.commands.filter((command) => command.startsWith("npx"))).toEqual([
    "npx cap add ios",
    "npx cap add android",
    "npx cap add android",
  ]);
  expect(git("log", "-1", "--format=%s")).toBe("add Capacitor for mobile app support");
});

test("changes that can't be committed are left to the user", async () => {
  // Without `withGit` the commit fails, after all the commands have run.
  const { folder: appPath } = projects.add("shop");
  const added = addCapacitorToApp({ appName: "Shop", appPath, toolchain });
  await expect(added).rejects.toThrow(
    "Failed to commit Capacitor changes. Please commit them manually. Error: ",
  );
});
