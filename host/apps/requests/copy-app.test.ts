/*
 * Duplicates apps through the copyApp request and compares the copy's files, Git repository and
 * database rows with the original. One host with its window and services serves all tests, and
 * copies get the name "Copy" and so the folder "copy" unless a test asks for another. The last
 * tests cover copies that must be refused because of a failure, a test run or a recording.
 */
import { execFileSync } from "node:child_process";
import { renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { apps, db, versions } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { updateApp } from "../app-records.ts";
import { listEveryFile } from "../files/list-files.ts";
import { appOperationCoordinator } from "../operation-coordinator.ts";
import { beginRecordingAdmission } from "../recording-holds.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
const copy = (appId: number, withHistory = true, newAppName = "Copy") =>
  host.window.request(appContracts.copyApp, { appId, newAppName, withHistory });
const gitOfCopy = (...args: string[]) =>
  execFileSync("git", args, { cwd: join(getAppsFolder(), "copy"), encoding: "utf8" }).trim();

/**
 * Git ignores .env.local, yet a copy needs it, so the ignore rules can't decide what is copied.
 * Packages occur at two depths and must be left out at both.
 */
const files = {
  "src/a.ts": "1",
  ".env.local": "KEY=1",
  ".gitignore": ".env.local\nnode_modules\n",
  "node_modules/x/index.js": "",
  "packages/b/node_modules/y/index.js": "",
  "packages/b/b.ts": "2",
};

test("a copy has the files, the history and the settings, but neither packages nor outside services", async () => {
  const shop = host.add("shop", files, { withGit: true });
  // Git may keep this branch as a file named node_modules inside .git, so leaving out that name
  // everywhere would lose the branch.
  shop.git("branch", "node_modules");
  shop.git("remote", "add", "origin", "https://example.com/shop.git");
  shop.git("update-ref", "refs/remotes/origin/HEAD", "HEAD");
  shop.git("config", "branch.main.remote", "origin");
  // Opening a pipe for reading waits for a writer, so a copy that treated it as a file would never
  // end.
  execFileSync("mkfifo", [join(shop.folder, "src", "pipe")]);
  const settings = {
    startCommand: "go",
    installCommand: "in",
    themeId: "custom:1",
    chatContext: {
      contextPaths: [],
      smartContextAutoIncludes: [],
      excludePaths: [{ globPath: "customers/**" }],
    },
  };
  db.update(apps)
    .set({ ...settings, githubOrg: "me", supabaseProjectId: "s" })
    .run();
  const commitHash = shop.git("rev-parse", "HEAD");
  // Three cases: a note, a favorite without a note, and an empty note without a favorite. The last
  // says nothing about its version and is not copied.
  const marks = [
    { commitHash, note: "good" },
    { commitHash: "x", isFavorite: true },
    { commitHash: "y", note: "" },
  ];
  for (const mark of marks)
    db.insert(versions)
      .values({ appId: shop.id, ...mark })
      .run();

  const { app } = await copy(shop.id);
  expect(app).toMatchObject({
    name: "Copy",
    path: "copy",
    githubOrg: null,
    supabaseProjectId: null,
  });
  expect(db.select().from(apps).where(eq(apps.id, app.id)).get()).toMatchObject(settings);
  const folder = join(getAppsFolder(), "copy");
  expect(await listEveryFile(folder)).toEqual([
    ".env.local",
    ".gitignore",
    "packages/b/b.ts",
    "src/a.ts",
  ]);
  // The remote-tracking reference of "origin" is found under "original" in the copy, where it
  // survives without a remote of that name.
  const heads = gitOfCopy("rev-parse", "HEAD", "node_modules", "refs/remotes/original/HEAD");
  expect(heads.split("\n")).toEqual([commitHash, commitHash, commitHash]);
  expect(gitOfCopy("remote")).toBe("");
  // The branch's own setting has to go too, since it would name a remote that the copy lacks.
  expect(gitOfCopy("config", "--local", "--list")).not.toContain("remote");
  const copied = db
    .select()
    .from(versions)
    .all()
    .filter(({ appId }) => appId === app.id);
  expect(copied.map((mark) => [mark.commitHash, mark.note, mark.isFavorite])).toEqual([
    [commitHash, "good", false],
    ["x", null, true],
  ]);
});

test("a copy without history begins with one commit, which has the files as they are", async () => {
  // The Windows line ending must reach the commit unchanged, although Git can be configured to
  // convert it.
  const shop = host.add("shop", { ...files, "form.txt": "1\r\n2" }, { withGit: true });
  // With a second commit in the original, a single one in the copy can't simply be inherited.
  shop.git("commit", "--allow-empty", "-m", "Second");
  writeFileSync(join(shop.folder, "customers.csv"), "Ali");
  // This exclusion lives inside .git and is not a file of the project. A fresh repository that
  // ignored it would commit the customers' data.
  writeFileSync(join(shop.folder, ".git/info/exclude"), "customers.csv");
  await copy(shop.id, false);
  expect(gitOfCopy("log", "--format=%s")).toBe("Init Morvint Studio app");
  expect(gitOfCopy("show", "HEAD:form.txt")).toBe("1\r\n2");
  expect(gitOfCopy("ls-files")).not.toContain("customers.csv");
  expect(shop.git("rev-list", "--count", "HEAD")).toBe("2");
});

test("a copy has the pictures of the original in their order", async () => {
  // Names in no sorted order, so that only the file times can give the expected sequence.
  const hashes = ["7", "c", "2", "f", "0", "a", "5"].map((digit) => digit.repeat(40));
  const paths = hashes.map((hash) => `.velkrinStudio/screenshot/${hash}.png`);
  const shop = host.add("shop", Object.fromEntries(paths.map((path) => [path, "picture"])));
  // The times are 0 to 6 seconds after the start of 1970. The list has the newest first, hence the
  // reversed hashes below, and a copy that gave its files new times would lose this order.
  for (const [index, path] of paths.entries()) utimesSync(join(shop.folder, path), index, index);
  const { app } = await copy(shop.id);
  const { screenshots } = await host.window.request(appContracts.listAppScreenshots, {
    appId: app.id,
  });
  expect(screenshots.map(({ commitHash }) => commitHash)).toEqual(hashes.toReversed());
});

test("the copy of an app behind a link has files of its own", async () => {
  const shop = host.add("shop", files, { withGit: true });
  const elsewhere = host.folder("elsewhere");
  renameSync(shop.folder, join(elsewhere, "shop"));
  symlinkSync(join(elsewhere, "shop"), shop.folder);
  await copy(shop.id);
  writeFileSync(join(getAppsFolder(), "copy", "src", "a.ts"), "changed");
  // Had only the link been copied, the change above would have reached the original and would show
  // up in its status.
  expect(shop.git("status", "--porcelain")).toBe("");
});

test("a copy that fails or may not be leaves nothing behind", async () => {
  const shop = host.add("shop", files);
  const notes = host.add("notes", { "a.md": "" }, { type: "chat" });
  await expect(copy(shop.id, true, "shop")).rejects.toThrow('An app named "shop" already exists.');
  await expect(copy(99)).rejects.toThrow("Original app not found.");
  await expect(copy(notes.id)).rejects.toThrow("A chat project can't be duplicated.");
  // Without its folder the original still has a row, so the request passes the first checks and
  // fails at the copying itself.
  rmSync(shop.folder, { recursive: true });
  await expect(copy(shop.id)).rejects.toThrow("Failed to copy app directory.");
  expect(host.appFolders()).toEqual([]);
  // Just the two originals are left; no refused or failed copy has kept a row.
  expect(db.select().from(apps).all()).toHaveLength(2);
});

test("no copy gets the temporary database of a test that fails to clean up", async () => {
  const { id: appId } = host.add("shop", files);
  const testEnd = Promise.withResolvers<void>();
  // Stands in for a running test: it holds the runtime configuration until testEnd is resolved.
  const operation = { appId, operation: "run-app-tests", resources: ["runtime-config" as const] };
  const testing = appOperationCoordinator.run(operation, () => testEnd.promise);
  const copying = copy(appId);
  // The test run holds no app-path, so a busy path shows that the copy has begun and is waiting.
  await expect.poll(() => appOperationCoordinator.isBusy(appId, ["app-path"])).toBe(true);
  // Set only now, so the copy must look for the test branch after its wait. A look at the start
  // would have found none.
  updateApp(appId, { neonTestBranchId: "br-test" });
  testEnd.resolve();
  await testing;
  await expect(copying).rejects.toThrow("couldn't restore this app's real database settings");
  expect(host.appFolders()).toEqual([]);
});

test("a copy does not wait for a recording", async () => {
  const { id: appId } = host.add("shop", files);
  updateApp(appId, { neonTestBranchId: "br-test" });
  // Never settles, so a copy that tried to leave the test branch before looking for a recording
  // would hang here.
  host.services.cloud.leaveTestBranch = () => new Promise(() => {});
  const recording = beginRecordingAdmission(appId);
  await expect(copy(appId)).rejects.toThrow("Stop the recording session before you duplicate");
  recording?.release();
});
