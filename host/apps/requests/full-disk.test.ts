/*
 * Checks that requests which run out of space fail without a trace. Before each test a tmpfs of 1
 * MiB is mounted over the apps folder, and it is unmounted afterwards only if that worked;
 * otherwise the test is skipped.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();

/** Gives the apps folder a disk of its own, which takes a right that not everyone has. */
const mountDisk = () =>
  spawnSync("mount", ["-t", "tmpfs", "-o", "size=1m", "tmpfs", getAppsFolder()]).status === 0;
let hasDisk = false;
beforeEach(() => void (hasDisk = mountDisk()));
afterEach(() => {
  if (hasDisk) execFileSync("umount", [getAppsFolder()]);
});

test("on a full disk nothing is lost and nothing half-made stays", async ({ skip }) => {
  skip(!hasDisk, "needs the right to mount a disk");
  // Of 1,048,576 bytes this file takes 900,000, so fewer than 148,576 remain. The copy would need
  // 900,000 more and the edit 300,000.
  const appId = host.addToAppsFolder("shop", { "a.txt": "old", "large.bin": "x".repeat(900_000) });
  const before = host.state();
  const { window } = host;
  const requests = [
    () => window.request(appContracts.createApp, { name: "Blog" }),
    () => window.request(appContracts.copyApp, { appId, newAppName: "Copy", withHistory: true }),
    () =>
      window.request(appContracts.editAppFile, {
        appId,
        filePath: "a.txt",
        content: "new".repeat(100_000),
      }),
  ];
  // The state is compared after each request, so that one can't hide what another has left.
  for (const request of requests) {
    await expect(request()).rejects.toThrow();
    expect(host.state()).toEqual(before);
  }
  // The failed edit must not have cut short or emptied the old file.
  expect(readFileSync(join(getAppsFolder(), "shop", "a.txt"), "utf8")).toBe("old");

  // A move on one disk takes no space.
  await window.request(appContracts.renameApp, { appId, appName: "Store", appPath: "store" });
  expect(host.appFolders()).toEqual(["store"]);
});
