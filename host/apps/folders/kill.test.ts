/*
 * Kills a host process at random moments while it renames, moves and refills an app, then recovers
 * and checks that the app is whole where the database says it is. The worker is source text run in
 * a child process on the same user data as the test. A first run without a second folder only
 * creates the app; each later run loops until it is killed. The test keeps its own database closed
 * while a child runs and opens it just for recovery and checks.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { closeDatabase, initializeDatabase } from "#host/core/database/index.ts";
import { getAppsFolder, getUserDataPath } from "#host/core/folders.ts";
import { killAlone } from "#testing/processes.ts";
import { findApp } from "../app-records.ts";
import { resolveAppDirectory } from "../names.ts";
import { temporaryProjects } from "../test-support/test-projects.ts";
import { recoverProjectFolders } from "./recover.ts";

/**
 * Each round goes on with the app as the last one left it, so damage that recovery overlooks can
 * still show later.
 */
const rounds = 5;

/** Renames, moves and refills one app again and again. */
const worker = `
  import { writeFileSync, writeSync } from "node:fs";
  import { join } from "node:path";
  import { loadApp } from "#host/apps/app-records.ts";
  import { createApp } from "#host/apps/create-app.ts";
  import { moveApp } from "#host/apps/move-app.ts";
  import { resolveAppDirectory } from "#host/apps/names.ts";
  import { renameApp } from "#host/apps/rename-app.ts";
  import { applyAppTemplate } from "#host/apps/templates/apply-template.ts";
  import { initializeDatabase } from "#host/core/database/index.ts";
  import { setShellUserData } from "#host/core/folders.ts";
  import { gitService } from "#host/git/git-service.ts";
  const [userData, elsewhere] = process.argv.slice(1);
  setShellUserData(userData);
  initializeDatabase();
  const appId = 1;
  const services = { servers: { runningAppIds: () => [], endTerminal() {} } };
  if (elsewhere === undefined) {
    await createApp({ name: "Shop" });
    process.exit();
  }
  writeSync(1, "ready");
  for (let turn = 0; ; turn++) {
    const folder = "shop-" + process.pid + "-" + turn;
    await renameApp(services, { appId, appName: "Shop", appPath: folder });
    if (turn % 3 === 0) await moveApp(services, { appId, parentDirectory: elsewhere });
    const path = resolveAppDirectory(loadApp(appId));
    writeFileSync(join(path, "extra.txt"), "");
    await gitService.stageAllAndCommitIfChanged({ path, message: "Change" });
    await applyAppTemplate(services, { appId, templateId: "react" });
  }
`;

const projects = temporaryProjects();

test("whenever the host is killed, an app is whole in the folder that is stored", async () => {
  closeDatabase();
  // With `-e` there is no script path in `process.argv`, so the worker's `slice(1)` begins with
  // the user data. The working folder decides where the `#host` imports of inline code are looked
  // up.
  const start = (...args: string[]) =>
    spawn(process.execPath, ["--input-type=module", "-e", worker, getUserDataPath(), ...args], {
      cwd: join(import.meta.dirname, "../../.."),
      stdio: ["ignore", "pipe", "inherit"],
    });
  await once(start(), "close");

  for (let round = 0; round < rounds; round++) {
    const child = start(projects.folder("elsewhere"));
    // The worker writes this after opening the database and right before its loop, so the kill
    // hits the loop and not the start.
    const output = await child.stdout.setEncoding("utf8").iterator().next();
    expect(output.value).toBe("ready");
    await wait(Math.random() * 1_000);
    await killAlone(child);

    initializeDatabase();
    await recoverProjectFolders();
    const folder = resolveAppDirectory(findApp(1)!);
    closeDatabase();
    const git = (...args: string[]) =>
      execFileSync("git", args, { cwd: folder, encoding: "utf8" }).trim();
    // Objects that nothing refers to are normal after an interrupted commit, hence
    // `--no-dangling`.
    expect(git("fsck", "--no-progress", "--no-dangling")).toBe("");
    // Only the last change may be missing from the history.
    expect(git("status", "--porcelain").replace(/^(\?\?|A ) extra.txt$/, "")).toBe("");
    // A repository with hardly any files would be clean, too; the count shows that the template's
    // files are there.
    expect(git("ls-files").split("\n").length).toBeGreaterThan(60);
    expect(readdirSync(getAppsFolder()).filter((name) => name.startsWith("."))).toEqual([]);
  }
});
