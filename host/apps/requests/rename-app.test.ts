/*
 * Tests the rename request by sending it through the test window and looking at the real folders
 * and app records afterwards. Where a rename must be refused or fails, host.state() is taken
 * before and compared after, so that a change to either the records or the files would show. Some
 * tests replace the host's server services to act as a running app.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { db } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { commitAll, startRepository } from "#testing/repository.ts";
import { listEveryFile } from "../files/list-files.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
/**
 * Conflicts are refused unless a test asks for their resolution with the last argument.
 */
const rename = (appId: number, appName: string, appPath: string, autoResolveConflicts = false) =>
  host.window.request(appContracts.renameApp, { appId, appName, appPath, autoResolveConflicts });
const inApps = (...path: string[]) => join(getAppsFolder(), ...path);

test("an app moves to its new folder with all that is in it", async () => {
  // The file under .git/refs/heads is what git keeps for a branch called node_modules, so a move
  // that dropped everything of that name would lose a branch.
  const files = { "src/a.ts": "1", "node_modules/x.js": "", ".git/refs/heads/node_modules": "" };
  const appId = host.addToAppsFolder("shop", files);
  // The link leads to nothing, so it can only arrive if the link itself is moved and not what it
  // points to.
  symlinkSync("../elsewhere", inApps("shop", "link"));
  // The name is tidied on the way: outer spaces go and the double space inside becomes one.
  expect(await rename(appId, " My  Store ", "store")).toEqual({ name: "My Store", path: "store" });
  // Polling allows for an old folder that disappears only after the answer has come.
  await expect.poll(() => host.appFolders()).toEqual(["store"]);
  expect(host.state().apps).toMatchObject([{ name: "My Store", path: "store" }]);
  // This listing leaves out .git and node_modules, which is why both are checked on their own
  // below.
  expect(await listEveryFile(inApps())).toEqual(["store/link", "store/src/a.ts"]);
  expect(readFileSync(inApps("store", ".git", "refs", "heads", "node_modules"), "utf8")).toBe("");
  expect(readlinkSync(inApps("store", "link"))).toBe("../elsewhere");
  // Else all packages would be installed again.
  expect(existsSync(inApps("store", "node_modules", "x.js"))).toBe(true);
});

test("a new name alone touches no file", async () => {
  const inAppsFolder = host.addToAppsFolder("shop");
  const elsewhere = host.add("elsewhere/shop");
  const chats = host.add("notes", { "a.md": "" }, { type: "chat" });
  const { files } = host.state();
  // Three kinds of unchanged path follow: a name in the apps folder, an absolute path outside of
  // it and the empty path of a chat project.
  await rename(inAppsFolder, "A", "shop");
  await rename(elsewhere.id, "B", elsewhere.folder);
  await rename(chats.id, "C", "");
  expect(host.state().files).toEqual(files);
  expect(host.state().apps.map(({ name, path }) => [name, path])).toEqual([
    ["A", "shop"],
    ["B", elsewhere.folder],
    ["C", ""],
  ]);
});

test("an app outside of the apps folder stays beside its old place", async () => {
  const { id, folder } = host.add("elsewhere/shop", { "a.txt": "1" });
  const { path } = await rename(id, "Shop", "store");
  // Only the bare name "store" was sent; the answer holds an absolute path, built from the parent
  // of the old folder.
  expect(path).toBe(join(dirname(folder), "store"));
  expect(readFileSync(join(path, "a.txt"), "utf8")).toBe("1");
});

test("a repository and its other working trees find each other after a move", async () => {
  const shop = host.addToAppsFolder("shop");
  const hotfix = host.add("elsewhere/hotfix", {});
  const git = (folder: string, ...args: string[]) =>
    execFileSync("git", args, { cwd: folder, encoding: "utf8" });
  startRepository(inApps("shop"));
  commitAll(inApps("shop"), "First");
  // Git now keeps a path on both sides: the new tree's .git file names the repository, and the
  // repository records where the tree lies. Moving either one makes the other's path stale.
  git(inApps("shop"), "worktree", "add", "--quiet", hotfix.folder);

  await rename(shop, "shop", "store");
  // The repository has moved, so this log only works if the tree's pointer was brought up to date.
  expect(git(hotfix.folder, "log", "--format=%s")).toBe("First\n");
  // Now the tree moves, and the repository's record of it has to follow.
  const { path } = await rename(hotfix.id, "hotfix", "mended");
  expect(git(inApps("store"), "worktree", "list")).toContain(path);
});

test("the case of letters in a folder's name can change", async () => {
  const appId = host.addToAppsFolder("my-app");
  // Where the file system ignores case, "My-App" already seems to exist because it is the app's
  // own folder; that must not count as taken.
  await rename(appId, "My-App", "My-App");
  expect(host.appFolders()).toEqual(["My-App"]);
  expect(readFileSync(inApps("My-App", "a.txt"), "utf8")).toBe("my-app");
});

test("on request, a taken name and its folder get a number", async () => {
  host.addToAppsFolder("notes");
  const appId = host.addToAppsFolder("shop");
  // Name and folder are numbered in their own styles, with a space in "notes 2" and a hyphen in
  // "notes-2".
  expect(await rename(appId, "notes", "notes", true)).toEqual({ name: "notes 2", path: "notes-2" });
  expect(host.appFolders()).toEqual(["notes", "notes-2"]);
});

test("whatever stands against a new name or folder, everything stays as it was", async () => {
  const shop = host.addToAppsFolder("shop", { "a.txt": "1", "inner/b.txt": "2" });
  host.addToAppsFolder("blog");
  // This folder belongs to no app, so only a look at the disk can find that it is taken.
  mkdirSync(inApps("taken"));
  const chats = host.add("notes", { "a.md": "" }, { type: "chat" });
  // The app goes on running, too.
  const stop = () => Promise.reject(new Error("Stopped in vain"));
  // Stopping fails here, so a refusal that came only after an attempt to stop the app would carry
  // another message than the expected one.
  host.services.servers = { ...host.services.servers, runningAppIds: () => [shop], stop };
  const before = host.state();
  // Each message needs to be only a part of the error's text. "BLOG" against the existing "blog"
  // shows that paths are compared without regard to case.
  const refusals: [appId: number, name: string, folder: string, message: string][] = [
    [shop, "blog", "shop", "An app with the name 'blog' already exists"],
    [shop, "shop", "BLOG", `An app with the path '${inApps("BLOG")}' already exists`],
    [shop, "shop", "taken", `Destination path '${inApps("taken")}' already exists`],
    [shop, "shop", "con", "is a reserved name on Windows"],
    [shop, "shop", "../../shop", "contains characters that are not allowed"],
    [shop, "shop", "", "Folder name cannot be empty."],
    [shop, "shop", "/tmp/shop", "Absolute paths are not allowed"],
    [chats.id, "notes", "shop-2", "A chat project can't be given another folder."],
    [99, "x", "x", "App not found"],
  ];
  for (const [appId, name, folder, message] of refusals) {
    // The second argument of expect names the failing case in the test report.
    await expect(rename(appId, name, folder), message).rejects.toThrow(message);
    expect(host.state()).toEqual(before);
  }
});

test("nothing is made in the place of a drive that is not connected", async () => {
  const { id, folder } = host.add("drive/shop");
  // Removing the parent along with the app's folder looks like a drive that was unplugged.
  rmSync(dirname(folder), { recursive: true });
  await expect(rename(id, "Shop", "store")).rejects.toThrow("folder is missing");
  // Creating the missing parent would leave a stray folder where the drive belongs.
  expect(existsSync(dirname(folder))).toBe(false);
});

test("a rename that fails half-way leaves the app in its old folder", async () => {
  const shop = host.addToAppsFolder("shop");
  // The trigger aborts each update of an app's row, so the rename fails at the database whatever
  // happened on disk.
  db.$client.exec(
    "CREATE TRIGGER full BEFORE UPDATE ON apps BEGIN SELECT RAISE(ABORT, 'disk full'); END",
  );
  const before = host.state();
  await expect(rename(shop, "Store", "store")).rejects.toThrow(
    "Failed to update app in database: disk full",
  );
  expect(host.state()).toEqual(before);
});

test("a folder that holds another project stays where it is", async () => {
  const shop = host.add("shop", { "a.txt": "1" });
  // The second project lies inside the first one's folder, and moving that would take it away from
  // its recorded path.
  host.add("shop/packages/blog", { "b.txt": "2" });
  const before = host.state();
  await expect(rename(shop.id, "Shop", "store")).rejects.toThrow("which is still needed");
  expect(host.state()).toEqual(before);
});

test("a running app is stopped before its folder changes", async () => {
  const shop = host.addToAppsFolder("shop");
  const stop = vi.fn<(appId: number) => Promise<void>>(async () => {
    // This runs at the moment of the call, when the folder must still have its old name; a failed
    // check rejects and so fails the rename.
    expect(host.appFolders()).toEqual(["shop"]);
  });
  host.services.servers = { ...host.services.servers, runningAppIds: () => [shop], stop };
  await rename(shop, "Store", "store");
  expect(stop).toHaveBeenCalledWith(shop);
  // From here on stopping fails, and the app has to stay in "store", where the first rename put
  // it.
  stop.mockRejectedValue(new Error("stuck"));
  await expect(rename(shop, "Shop", "shop")).rejects.toThrow(
    "Failed to stop app before renaming: stuck",
  );
  expect(host.appFolders()).toEqual(["store"]);
});
