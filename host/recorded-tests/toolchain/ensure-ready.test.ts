/*
 * Runs the preparation of an app against a fake pnpm script and against folders that already hold
 * Playwright, so that nothing is downloaded. Both cases judge by `installed`, and the first also
 * by the order of the commands that the script has logged.
 */
import { chmodSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { managedPnpmBinDir } from "#host/runner/processes/managed-tools.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { givePlaywright } from "#testing/playwright.ts";
import { browserMarkerFile } from "./browser-marker.ts";
import { ensurePlaywrightReady } from "./ensure-ready.ts";

const host = startTestHost();

test("Playwright is added to packages that another pnpm has installed", async () => {
  const app = host.addApp({ "pnpm-lock.yaml": "" });
  givePlaywright(app.folder);
  // The package is in the folder, but this manifest doesn't name it, so it has to be added all the
  // same.
  app.write({ "package.json": "{}" });
  const log = join(host.home, "commands");
  // Fails with the store error on `add` until the log holds an `install`.
  const pnpm = `#!/bin/sh
for word; do case $word in add|install) echo $word >> "${log}"; last=$word;; esac; done
[ $last = install ] || grep -q install "${log}" || { echo ERR_PNPM_UNEXPECTED_STORE; exit 1; }`;
  writeFiles(managedPnpmBinDir(), { pnpm });
  chmodSync(join(managedPnpmBinDir(), "pnpm"), 0o755);

  const bootstrap = { appPath: app.folder, onOutput() {} };
  expect(await ensurePlaywrightReady(bootstrap)).toEqual({ installed: true });
  // The first `add` fails, `install` goes through, and the second `add` then finds it in the log.
  expect(readFileSync(log, "utf8")).toBe("add\ninstall\nadd\n");
});

test("a part of a workspace takes the Playwright among the packages of that one", async () => {
  const { folder, write } = host.addApp({
    "package.json": '{"workspaces":["apps/*"]}',
    "package-lock.json": "",
  });
  givePlaywright(folder);
  // The marker is copied beside the part's manifest, so only the package has to be found further
  // up.
  write({
    "apps/web/package.json": '{"devDependencies":{"@playwright/test":"1"}}',
    [`apps/web/${browserMarkerFile}`]: readFileSync(join(folder, browserMarkerFile), "utf8"),
  });
  const bootstrap = { appPath: join(folder, "apps/web"), onOutput() {} };
  expect(await ensurePlaywrightReady(bootstrap)).toEqual({ installed: false });
});
