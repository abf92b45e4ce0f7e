/*
 * Moves apps between real temporary folders by request and checks the stored path, the files on
 * disk and the links between Git working trees. Some tests let other work run during a move, to
 * show that nothing is lost or left behind. Others move folders by hand first, so that the request
 * only has to find the app again. One host with its window, database and folders serves them all.
 */
import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { commitAll, startRepository } from "#testing/repository.ts";
import { folderOfApp, loadApp } from "../app-records.ts";
import { appOperationCoordinator, readResourceClaim } from "../operation-coordinator.ts";
import { workInFolder } from "../work-in-folder.ts";
import { startAppTestHost } from "./test-support/test-host.ts";

const host = startAppTestHost();
/**
 * Takes the folder to move into, not the new folder of the app, and returns the path that the app
 * ended up at.
 */
const move = async (appId: number, parentDirectory: string) => {
  const input = { appId, parentDirectory };
  return (await host.window.request(appContracts.changeAppLocation, input)).resolvedPath;
};

test("an app moves into another folder, which is made if need be", async () => {
  const appId = host.addToAppsFolder("shop");
  await expect(move(appId, host.folder("C#"))).rejects.toThrow("Apps do not run in");
  // The folder "new" does not exist yet, so the move has to make it.
  const target = join(host.folder("elsewhere"), "new", "shop");
  expect(await move(appId, join(target, ".."))).toBe(target);
  expect(loadApp(appId).path).toBe(target);
  expect(readFileSync(join(target, "a.txt"), "utf8")).toBe("shop");
  expect(host.appFolders()).toEqual([]);
});

test("a file that is saved while its app moves is saved in the new place", async () => {
  const appId = host.addToAppsFolder("shop");
  // Not awaited, so the edit is requested while the move is still under way. Whichever goes first,
  // the edit has to end up in the new folder.
  const moved = move(appId, host.folder("elsewhere"));
  const edit = { appId, filePath: "a.txt", content: "edited" };
  await host.window.request(appContracts.editAppFile, edit);
  expect(readFileSync(join(await moved, "a.txt"), "utf8")).toBe("edited");
});

test("a mission's ledger that is written while its app moves goes along", async () => {
  const appId = host.addToAppsFolder("shop", { ".morvint/missions/launch/consensus.md": "0" });
  // Worked out anew at each call, because the folder changes in the middle of the test.
  const ledger = () => join(folderOfApp(appId), ".morvint/missions/launch/consensus.md");
  const moved = move(appId, host.folder("elsewhere"));
  let count = 0;
  // Writes until the stored path changes, and setImmediate gives the move a turn between two
  // writes. Each write is synchronous, so it is whole before the move goes on. After 40 writes the
  // moved file must hold "40", and a lower number would mean that a write went to the old place
  // after the copy.
  for (; loadApp(appId).path === "shop"; await setImmediate())
    writeWholeFileSync(ledger(), String(++count));
  await moved;
  expect(readFileSync(ledger(), "utf8")).toBe(String(count));
});

test("an app moves only when nobody works in its folder any more", async () => {
  const appId = host.addToAppsFolder("shop");
  const parent = host.folder("elsewhere");
  const begun = Promise.withResolvers<void>();
  const mayEnd = Promise.withResolvers<void>();
  const work = workInFolder(appId, "test", async (folder) => {
    begun.resolve();
    await mayEnd.promise;
    writeFileSync(join(folder, "late.txt"), "late");
  });
  // Without this wait the move could get in line before the work has begun.
  await begun.promise;
  const moved = move(appId, parent);
  const isMoveInLine = () => appOperationCoordinator.isBusy(appId, [readResourceClaim("app-path")]);
  // The work may end only once the move is waiting for it. Otherwise late.txt could be written
  // before the move starts, and the test would pass without any waiting.
  await expect.poll(isMoveInLine).toBe(true);
  mayEnd.resolve();
  await work;
  expect(readFileSync(join(await moved, "late.txt"), "utf8")).toBe("late");
});

test("a place is stored without moving anything when the folder is there or gone", async () => {
  const appId = host.addToAppsFolder("shop");
  const { files } = host.state();
  // The app is already in this folder, so only its stored path changes, from "shop" to the
  // absolute one.
  expect(await move(appId, getAppsFolder())).toBe(join(getAppsFolder(), "shop"));
  expect(loadApp(appId).path).toBe(join(getAppsFolder(), "shop"));
  expect(host.state().files).toEqual(files);

  // With the folder gone there is nothing to move, and the new place is stored although no folder
  // exists there either.
  rmSync(join(getAppsFolder(), "shop"), { recursive: true });
  const target = join(host.folder("elsewhere"), "shop");
  expect(await move(appId, join(target, ".."))).toBe(target);
  expect(loadApp(appId).path).toBe(target);

  // The stored folder is still missing, but the chosen one holds a "shop", which is taken as the
  // app with its files untouched.
  const moved = host.folder("moved by the user/shop", { "a.txt": "shop" });
  expect(await move(appId, join(moved, ".."))).toBe(moved);
  expect(readFileSync(join(moved, "a.txt"), "utf8")).toBe("shop");

  rmSync(moved, { recursive: true });
  // Here the user chooses the app's own folder under a new name. It holds a repository and no
  // "shop", so it becomes the app itself and the path does not turn into "new shop/shop".
  const renamed = host.folder("moved by the user/new shop", { ".git/HEAD": "" });
  expect(await move(appId, renamed)).toBe(renamed);
});

/** Two apps: a repository, and another working tree of it. */
function addWorkingTrees() {
  const shop = host.add("work/shop");
  const hotfix = host.add("work/hotfix");
  startRepository(shop.folder);
  commitAll(shop.folder, "First");
  // No branch is named, so Git creates one called "hotfix" after the folder.
  shop.git("worktree", "add", "--quiet", hotfix.folder);
  return { shop, hotfix };
}

const git = (folder: string, ...args: string[]) =>
  execFileSync("git", args, { cwd: folder, encoding: "utf8" });

test("a repository and its other working trees find each other after the user has moved them", async () => {
  const { shop, hotfix } = addWorkingTrees();
  const moveByHand = ({ id, folder }: { id: number; folder: string }) => {
    // The folder is renamed behind the host's back, as in "shop" to "shop 2", and the request then
    // names that very folder.
    renameSync(folder, `${folder} 2`);
    return move(id, `${folder} 2`);
  };

  const moved = await moveByHand(shop);
  // A working tree keeps the path of its repository, and the repository keeps the path of each
  // tree. This checks the first link after the repository has moved, and the list below checks the
  // second after the tree has.
  expect(git(hotfix.folder, "log", "--format=%s")).toBe("First\n");
  const movedTree = await moveByHand(hotfix);
  expect(git(moved, "worktree", "list")).toContain(movedTree);
});

test.each(["shop", "hotfix"] as const)(
  "they do so after he has moved the folder around both, too, once he has told where %s is",
  async (told) => {
    const trees = addWorkingTrees();
    const around = `${host.folder("work")} 2`;
    // One rename breaks the links in both directions, and the host is told about only one of the
    // two apps. Both links must work again, whichever app that is.
    renameSync(host.folder("work"), around);
    await move(trees[told].id, around);
    expect(git(join(around, "hotfix"), "log", "--format=%s")).toBe("First\n");
    expect(git(join(around, "shop"), "worktree", "list")).toContain(join(around, "hotfix"));
  },
);

test("the folder that a running server makes at an app's old place is not the app", async () => {
  // The folder exists but holds nothing except what the server put there, so it has to count as
  // missing.
  const { id: appId } = host.add("shop", { ".vite/deps/package.json": "{}" });
  const edit = { appId, filePath: "a.txt", content: "edited" };
  const edited = host.window.request(appContracts.editAppFile, edit);
  await expect(edited).rejects.toThrow("folder is missing");
  const renamed = host.folder("new shop", { ".git/HEAD": "" });
  // If the leftover folder counted as the app, this would be an ordinary move and end in "new
  // shop/shop".
  expect(await move(appId, renamed)).toBe(renamed);
});

test("an app behind a link moves its link", async () => {
  const folder = host.folder("data/shop", { "a.txt": "1" });
  const appId = host.addToAppsFolder("blog");
  rmSync(join(getAppsFolder(), "blog"), { recursive: true });
  // A relative link is resolved from the folder it lies in, so the same text would lead somewhere
  // else after the move. The link has to reach data/shop from its new place too.
  symlinkSync("../../../../data/shop", join(getAppsFolder(), "blog"));
  expect(realpathSync(await move(appId, host.folder("elsewhere")))).toBe(folder);
  expect(host.appFolders()).toEqual([]);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("1");
});

test("whatever stands against a place, everything stays as it was", async () => {
  const shop = host.addToAppsFolder("shop", { "a.txt": "1", "inner/b.txt": "2" });
  const chats = host.add("notes", { "a.md": "" }, { type: "chat" });
  const elsewhere = host.folder("elsewhere");
  host.add("other/shop");
  // An empty folder of the app's name is enough to refuse the move, as the app's present folder
  // still exists.
  mkdirSync(join(elsewhere, "shop"));
  const before = host.state();
  const refusals: [appId: number, parent: string, message: string][] = [
    [shop, "", "No destination folder provided."],
    [shop, "elsewhere", "Please select an absolute destination folder."],
    [shop, elsewhere, "already exists. Please choose an empty folder."],
    [shop, host.folder("other"), "Another app already exists at"],
    [shop, join(getAppsFolder(), "shop", "inner"), "A folder can't be moved into itself."],
    [chats.id, elsewhere, "A chat project can't be moved."],
  ];
  for (const [appId, parent, message] of refusals) {
    await expect(move(appId, parent), message).rejects.toThrow(message);
    // Compared after each refusal and not once at the end, so a change can be traced to the case
    // that made it.
    expect(host.state()).toEqual(before);
  }
});
