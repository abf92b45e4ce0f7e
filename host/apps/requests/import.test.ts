/*
 * Tests the import of folders as apps against real folders, real git repositories and the
 * database. An import either copies the folder into the apps folder or, with skipCopy, uses it
 * where it lies, and the tests check the files, the records and what git says of the result. The
 * handlers are registered once with a fake folder picker, whose choice a test sets before it asks.
 * The git function of a project runs in that project's folder unless -C names another.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { importContracts } from "#bridge/contracts/import.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { apps, chats, db } from "#host/core/database/index.ts";
import { getAppsFolder } from "#host/core/folders.ts";
import { toAppView } from "../app-records.ts";
import { moveProject } from "../folders/move-project.ts";
import { fakeFolderPicker, temporaryProjects } from "../test-support/test-projects.ts";
import { registerImportHandlers } from "./import.ts";

const projects = temporaryProjects();
const picker = fakeFolderPicker();
registerImportHandlers(picker.shell);
const window = new TestWindow();
const { importApp, checkAppName, checkAiRules } = importContracts;

const allApps = () => db.select().from(apps).all();
const allChats = () => db.select().from(chats).all();

test("a project is copied with its history, and without what it ignores", async () => {
  const shop = projects.add(
    "shop",
    { ".gitignore": "dist\n", "a.txt": "a", "dist/b.js": "b" },
    { withGit: true },
  );
  // projects.add also records the folder as an app, and an app's own folder is refused for import,
  // so the record has to go first.
  db.delete(apps).run();
  // Git refuses to change an index while its lock file exists, so locks that were copied along
  // would block the new repository.
  const locks = [".git/index.lock", ".git/modules/part/index.lock"];
  // .gitignore names only dist, yet the listing below has to lack node_modules too.
  projects.folder("shop", { "node_modules/c/d.js": "d", [locks[0]!]: "", [locks[1]!]: "" });
  const { appId, chatId } = await window.request(importApp, {
    path: shop.folder,
    appName: " My  Shop ",
    installCommand: "make",
    startCommand: "make start",
  });
  const app = allApps().at(-1)!;
  // Spaces around and between the words are reduced for the name, " My  Shop " to "My Shop", and
  // the folder is named after that in lower case with a hyphen.
  const folder = join(getAppsFolder(), "my-shop");
  expect(app).toMatchObject({
    id: appId,
    name: "My Shop",
    path: folder,
    installCommand: "make",
    startCommand: "make start",
  });
  expect(toAppView(app).isUsedInPlace).toBe(false);
  expect(readdirSync(folder)).toEqual([".git", ".gitignore", "a.txt"]);
  // The chat starts from the commit of the original, so the import of a clean repository adds none
  // of its own.
  const initialCommitHash = shop.git("rev-parse", "HEAD");
  expect(allChats()).toMatchObject([{ id: chatId, appId, chatMode: null, initialCommitHash }]);
  expect(shop.git("-C", folder, "status", "--porcelain")).toBe("");
  expect(locks.filter((lock) => existsSync(join(folder, lock)))).toEqual([]);
});

test("the user learns what git ignores, chooses what the copy takes along, and of a repository around", async () => {
  // These are committed before .gitignore exists. Git goes on tracking them although *.log and
  // *.db* match, so they must not be listed as ignored.
  const kept = { "kept.log": "", "data/kept.db": "" };
  const shop = projects.add("shop", { a: "", "web/a": "", ...kept }, { withGit: true });
  db.delete(apps).run();
  projects.folder("shop", {
    ".gitignore": ".env*\n*.db*\ndist\n*.log\n.next\nnode_modules\n.yarn/*\n!.yarn/patches",
    ".yarn/install-state.gz": "",
    ".env": "KEY=1",
    "web/.env.local": "",
    "web/.next/a.js": "",
    "npm.log": "",
    "data/shop.db": "rows",
    "data/shop.db-wal": "more rows",
    "packages/shared/dist/lib/a.js": "12345",
    "packages/shared/dist/node_modules/b.js": "",
  });
  const check = (path: string) => window.request(importContracts.checkFolder, { path });
  const { ignored, repositoryAround } = await check(shop.folder);
  // Caches, logs and installed packages are ignored by git too but are not offered. The sizes are
  // in bytes: "KEY=1" has 5, and dist counts its 5 without node_modules.
  expect(Object.fromEntries(ignored.map(({ path, bytes }) => [path, bytes]))).toEqual({
    ".env": 5,
    "web/.env.local": 0,
    "data/shop.db": 4,
    "packages/shared/dist": 5,
  });
  expect(repositoryAround).toBeNull();
  // The root of the repository has none around it, while the folder web inside it reports the
  // root.
  expect(await check(join(shop.folder, "web"))).toMatchObject({ repositoryAround: shop.folder });

  const withIgnored = [".env", "data/shop.db", "packages/shared/dist"];
  await window.request(importApp, { path: shop.folder, appName: "Copy", withIgnored });
  const copy = join(getAppsFolder(), "copy");
  // Lists the files in the copy that are untracked and ignored, which are just those that came
  // along by choice.
  const added = shop.git("-C", copy, "ls-files", "--others", "--ignored", "--exclude-standard");
  // web/.env.local was not chosen and is absent. The -wal file comes along with its database
  // unasked, since it may hold rows that the database file lacks, and node_modules stays out even
  // of a chosen folder.
  expect(added.split("\n")).toEqual([
    ".env",
    "data/shop.db",
    "data/shop.db-wal",
    "packages/shared/dist/lib/a.js",
  ]);
});

test("a part of a repository keeps ignoring what the repository ignores there", async () => {
  // The rules lie at the root of the repository, while the import takes only apps/shop. Patterns
  // anchored at the root therefore have to be carried over to a folder two levels down.
  const rules = "dist\n*.p12\n/apps/*/uploads/\napps/shop/*.json\n!apps/shop/package.json\nlib/";
  const { folder, git } = projects.add(
    "client",
    {
      ".gitignore": `${rules}\n/site\napps/other/src\n**/data/rows.csv\n/apps/**/cache\n**/shop/*.pem`,
      "apps/.gitignore": "/shop/notes.txt\n",
      "apps/shop/package.json": "{}",
      "apps/shop/.gitignore": "!open.p12\n",
      "apps/shop/src/lib/tracked.js": "",
    },
    { withGit: true },
  );
  // With --force git also adds src/lib/tracked.js, which the rule lib/ would leave out. A tracked
  // file has to stay in the versions although a rule matches it.
  git("add", "--force", ".");
  git("commit", "--quiet", "-m", "Also what is ignored");
  // Rules may also stand in this file, which git reads in addition to each .gitignore.
  writeFileSync(join(folder, ".git/info/exclude"), "/apps/shop/private\n");
  db.delete(apps).run();
  const ignored = ["dist/a.js", "key.p12", "uploads/a.jpg", "key.json", "data/rows.csv"];
  ignored.push("src/cache/a", "tls.pem", "notes.txt", "private", "src/lib/new.js");
  const kept = ["open.p12", "src/a.js", "src/key.json", "site/a", "src/uploads/a.jpg"];
  const files = Object.fromEntries([...ignored, ...kept].map((file) => [file, ""]));
  const path = projects.folder("client/apps/shop", files);
  // Git itself confirms the two lists in the outer repository, before the import is measured by
  // them.
  const inOuter = ["ls-files", "--others", "--exclude-standard", "--", path];
  expect(git(...inOuter).split("\n")).toEqual(kept.map((file) => `apps/shop/${file}`).toSorted());

  const committed = [".gitignore", "package.json", "src/lib/tracked.js", ...kept].toSorted();
  const listed = await window.request(importContracts.checkFolder, { path });
  expect(listed.ignored.map((entry) => entry.path)).toContain("uploads");
  await window.request(importApp, { path, appName: "Copy", withIgnored: ["uploads", "key.json"] });
  const copy = join(getAppsFolder(), "copy");
  await window.request(importApp, { path, appName: "In place", skipCopy: true });
  // Copied or in place, the project has a repository of its own with the same files committed and
  // nothing left over.
  for (const place of [copy, path]) {
    expect(git("-C", place, "ls-files").split("\n")).toEqual(committed);
    expect(git("-C", place, "status", "--porcelain")).toBe("");
  }
  // uploads was chosen and is there, though not committed; key.p12 is ignored and was not chosen.
  expect(existsSync(join(copy, "uploads/a.jpg"))).toBe(true);
  expect(existsSync(join(copy, "key.p12"))).toBe(false);
  // The import in place must not have changed a file that the outer repository tracks.
  expect(git("diff", "--name-only")).toBe("");
  // Chats that are stored in the project later must not turn up as new files in the outer
  // repository.
  projects.folder("client/apps/shop/.velkrinStudio/chats", { "1.md": "What we have said" });
  expect(git("ls-files", "--others", "--exclude-standard")).not.toContain("1.md");
});

test.each([
  ["npm", { "package.json": '{ "workspaces": ["desk", "mailer"] }' }],
  [
    "pnpm",
    {
      "package.json": "{}",
      "pnpm-workspace.yaml": 'packages:\n  # all\n  - "{desk,mailer}" # of them\n',
    },
  ],
])("a part of a workspace of %s goes nowhere without its packages", async (_, workspace) => {
  // desk depends on mailer, which is found only through the workspace around both. The lock file
  // in desk doesn't make it independent.
  const folder = projects.folder("lodge", {
    ...workspace,
    "mailer/package.json": '{ "name": "mailer" }',
    "desk/package.json": '{ "name": "desk", "dependencies": { "mailer": "*" } }',
    "desk/package-lock.json": "{}",
  });
  const path = join(folder, "desk");
  const refusal = `uses packages of ${folder}: mailer.`;
  const imported = window.request(importApp, { path, appName: "Desk" });
  await expect(imported).rejects.toThrow(refusal);
  // In place desk still has the workspace around it, so the same folder is accepted.
  const desk = await window.request(importApp, { path, appName: "Desk", skipCopy: true });
  const mailer = { path: join(folder, "mailer"), appName: "Mailer" };
  // mailer uses no other package and can be copied alone, and the whole workspace takes its
  // packages along.
  await window.request(importApp, mailer);
  await window.request(importApp, { path: folder, appName: "Lodge" });
  expect(allApps().map(({ name }) => name)).toEqual(["Desk", "Mailer", "Lodge"]);

  const stop = vi.fn(async () => {});
  const move = (appId: number, from: string, to: string) =>
    moveProject({ appId, from: join(folder, from), to: join(folder, to), stop, store: () => {} });
  // The workspace names its folders.
  await expect(move(desk.appId, "desk", "front")).rejects.toThrow(refusal);
  // mailer needs nothing itself, but desk needs it, so the refusal comes from the other side.
  await expect(move(0, "mailer", "post")).rejects.toThrow("use this one as a package: desk.");
  // The refusal has to come before the app is stopped for the move.
  expect(stop).not.toHaveBeenCalled();
});

test("a copy is refused where it would lack a package of a folder outside of it", async () => {
  projects.folder("ledger", { "package.json": '{ "name": "ledger" }' });
  // Only ledger stands in the way: own lies inside the folder and is copied with it, and gone
  // doesn't exist in the original either.
  const dependencies = { ledger: "file:../ledger", own: "file:./own", gone: "link:../gone" };
  const manifest = JSON.stringify({ name: "shop", dependencies });
  const path = projects.folder("shop", { "package.json": manifest, "own/package.json": "{}" });
  // Here the package outside is the parent folder, which a copy of the example alone would leave
  // behind.
  const example = projects.folder("shop/example", {
    "package.json": '{ "dependencies": { "shop": "file:.." } }',
  });
  const copied = window.request(importApp, { path: example, appName: "Example" });
  await expect(copied).rejects.toThrow("uses packages that lie outside of it: shop.");
  const imported = window.request(importApp, { path, appName: "Shop" });
  await expect(imported).rejects.toThrow("uses packages that lie outside of it: ledger.");
  // There, too, the one then lies beside the other.
  await window.request(importApp, { path: join(path, "../ledger"), appName: "ledger" });
  await window.request(importApp, { path, appName: "Shop" });
});

test.each([
  ["where it lies, when the user wants that", () => projects.folder("own", { a: "" }), true],
  [
    "in place, when it lies among the apps already",
    () => {
      // This folder lies in the apps folder but has no record yet.
      const folder = join(getAppsFolder(), "found");
      mkdirSync(folder, { recursive: true });
      writeFileSync(join(folder, "a"), "");
      return folder;
    },
    false,
  ],
])("a project becomes an app %s", async (_case, makeFolder, skipCopy) => {
  const path = makeFolder();
  await window.request(importApp, { path, appName: "Shop", skipCopy });
  // In both cases the path is unchanged. The second folder stays where it is without skipCopy,
  // because it is in the apps folder already.
  expect(allApps()).toMatchObject([{ path, installCommand: null }]);
  // Only a folder outside the apps folder counts as used in place.
  expect(toAppView(allApps()[0]!).isUsedInPlace).toBe(skipCopy);
  // Neither folder had a repository, so the import has made one along with a first commit, whose
  // hash the chat records.
  expect(existsSync(join(path, ".git"))).toBe(true);
  expect(allChats()[0]?.initialCommitHash).toMatch(/^[0-9a-f]{40}$/);
});

test("a version of an imported project brings its files back byte for byte", async () => {
  // One file has CRLF line ends and the other LF, so a conversion in either direction would show.
  const files = { "a.html": "one\r\ntwo\r\n", "b.css": "one\ntwo\n" };
  const path = projects.folder("site", files);
  // This project is here only for its git function, which -C then points at the site.
  const { git } = projects.add("other", {}, { withGit: true });
  await window.request(importApp, { path, appName: "Site", skipCopy: true });
  // The files are emptied, so that what is compared below can only come from the commit.
  for (const name of Object.keys(files)) writeFileSync(join(path, name), "");
  git("-C", path, "checkout", "--quiet", ".");
  const now = readdirSync(path).filter((name) => name !== ".git");
  expect(
    Object.fromEntries(now.map((name) => [name, readFileSync(join(path, name), "utf8")])),
  ).toEqual(files);
});

test("versions hold the files of a repository inside the project", async () => {
  const path = projects.folder("shop", { "server.js": "" });
  // The outer folder is no repository, but client inside it is one. Git would normally record such
  // a folder as a link to a commit, without its files.
  const { git } = projects.add("shop/client", { "src/a.js": "" }, { withGit: true });
  db.delete(apps).run();
  // The copy has to come first: once the folder itself is an app, it can't be imported again.
  for (const skipCopy of [false, true]) {
    await window.request(importApp, { path, appName: `Shop ${skipCopy}`, skipCopy });
    const app = allApps().at(-1)!.path;
    const inApp = (...args: string[]) => git("-C", app, ...args);
    expect(inApp("ls-files")).toBe("client/src/a.js\nserver.js");
    writeFileSync(join(app, "client/b.js"), "");
    inApp("add", ".");
    // A new file in the inner folder is staged like one of the project's own.
    expect(inApp("status", "--porcelain")).toBe("A  client/b.js");
  }
  // The inner repository still works and sees only the file that was written in place, as
  // untracked.
  expect(git("status", "--porcelain")).toBe("?? b.js");
});

test("a project that stands on no branch gets one", async () => {
  const { folder, git } = projects.add("detached", { a: "" }, { withGit: true });
  db.delete(apps).run();
  // From here on HEAD names a commit and no branch.
  git("checkout", "--quiet", "--detach");
  const importAs = async (appName: string) => {
    await window.request(importApp, { path: folder, appName });
    return git("-C", join(getAppsFolder(), appName), "branch", "--show-current");
  };
  // The commit is still the tip of main, so the copy can stand on main.
  expect(await importAs("latest")).toBe("main");
  // This commit belongs to no branch. The copy therefore gets a new one, named after the first
  // seven digits of the hash.
  git("commit", "--allow-empty", "--quiet", "-m", "Later");
  expect(await importAs("later")).toBe(`imported-${git("rev-parse", "HEAD").slice(0, 7)}`);
});

test("the copy of a worktree has its history in a repository of its own", async () => {
  const shop = projects.add("shop", { a: "1" }, { withGit: true });
  // In a worktree .git is a file that points to the repository of the first one, so a plain copy
  // would go on using the original's.
  const worktree = join(dirname(shop.folder), "worktree");
  shop.git("worktree", "add", "--quiet", "-b", "next", worktree);
  writeFileSync(join(worktree, "a"), "later");
  // The stash puts the file back to "1" and is a ref that all worktrees share, so it should reach
  // the copy.
  shop.git("-C", worktree, "stash");
  // The first worktree is in the middle of something else, and there may be none.
  shop.git("config", "core.bare", "true");
  // A merge under way belongs to the first worktree alone and must not appear in the copy.
  writeFileSync(join(shop.folder, ".git/MERGE_HEAD"), shop.git("rev-parse", "HEAD"));
  // Git LFS keeps large files here, outside of git's own objects. Without them former versions in
  // the copy would lack their content.
  mkdirSync(join(shop.folder, ".git/lfs/objects"), { recursive: true });
  writeFileSync(join(shop.folder, ".git/lfs/objects/large"), "of a former version");
  // This change is staged but not committed, to see that the copy takes over the worktree's own
  // index.
  writeFileSync(join(worktree, "a"), "2");
  shop.git("-C", worktree, "add", "a");
  const refs = shop.git("for-each-ref");
  await window.request(importApp, { path: worktree, appName: "Copy" });
  const copy = allApps().at(-1)!.path;
  const inCopy = (...args: string[]) => shop.git("-C", copy, ...args);
  expect(inCopy("rev-parse", "--path-format=absolute", "--git-common-dir")).toBe(
    join(copy, ".git"),
  );
  expect(inCopy("for-each-ref")).toBe(refs);
  // The M in the first column says that the change is still staged, on the branch next.
  expect(inCopy("status", "--short", "--branch")).toBe("## next\nM  a");
  expect(inCopy("stash", "list")).toContain("on next");
  expect(existsSync(join(copy, ".git/MERGE_HEAD"))).toBe(false);
  expect(existsSync(join(copy, ".git/lfs/objects/large"))).toBe(true);
  // A commit in the copy must move no branch of the original.
  inCopy("commit", "--quiet", "-m", "Mine");
  expect(shop.git("for-each-ref")).toBe(refs);
});

test("git changes no other folder from the copy of a repository that names its own", async () => {
  const { folder, git } = projects.add("shop", { a: "1" }, { withGit: true });
  // The setting holds the full path of the original. Copied unchanged, it would make git in the
  // copy work on the original's files.
  git("config", "core.worktree", folder);
  const worktree = join(dirname(folder), "worktree");
  git("worktree", "add", "--quiet", worktree);
  db.delete(apps).run();
  for (const path of [folder, worktree]) {
    await window.request(importApp, { path, appName: `Copy of ${basename(path)}` });
    const copy = allApps().at(-1)!.path;
    expect(git("-C", copy, "rev-parse", "--show-toplevel")).toBe(copy);
  }
});

test("a copy with working trees in it uses no repository of the original", async () => {
  const { folder, git } = projects.add("shop", { a: "1" }, { withGit: true });
  // Git also creates a branch named next for this worktree, which lies inside the repository's own
  // folder.
  git("worktree", "add", "--quiet", "trees/next");
  db.delete(apps).run();
  const importAs = async (path: string, appName: string) => {
    await window.request(importApp, { path, appName });
    const copy = join(getAppsFolder(), appName);
    return (...args: string[]) => git("-C", copy, ...args);
  };
  const inCopy = await importAs(folder, "copy");
  // In the copy the inner worktree is a plain folder, so its file shows up as untracked.
  expect(inCopy("status", "--porcelain", "-uall")).toBe("?? trees/next/a");
  // Git refuses to check out a branch that another worktree uses, so this passes only if the copy
  // knows of none.
  inCopy("checkout", "--quiet", "next");
  // Imported by itself, the folder trees gets a repository that tracks the worktree's file as its
  // own.
  expect((await importAs(join(folder, "trees"), "trees"))("ls-files")).toBe("next/a");
});

test("an app's folder is not imported again, and one inside it only as a copy", async () => {
  const path = join(getAppsFolder(), "blog");
  mkdirSync(join(path, "src"), { recursive: true });
  await window.request(importApp, { path, appName: "Blog" });
  // Neither the folder itself nor a part of it used in place is accepted, since two apps would
  // then share files.
  for (const request of [{ path }, { path: join(path, "src"), skipCopy: true }])
    await expect(window.request(importApp, { ...request, appName: "Part" })).rejects.toThrow(
      'belongs to the app "Blog"',
    );
  await window.request(importApp, { path: join(path, "src"), appName: "Part" });
  expect(allApps().at(-1)?.path).toBe(join(getAppsFolder(), "part"));
});

test("an import that can't be leaves nothing behind", async () => {
  const folder = projects.folder("shop", { "a.txt": "a" });
  await window.request(importApp, { path: folder, appName: "My App" });
  // Each case fails for a reason of its own. In the first "My  App" is reduced to "My App", which
  // is taken; the second is a file, and the third holds the apps folder itself.
  for (const [path, message] of [
    [folder, "An app with this name already exists"],
    [join(folder, "a.txt"), "Source folder does not exist"],
    [dirname(folder), "A folder that holds the folder of all apps can't be imported"],
  ] as const) {
    const imported = window.request(importApp, { path, appName: "My  App" });
    await expect(imported).rejects.toThrow(message);
  }
  // Only the app of the first import is there, on the disk as in the database.
  expect(readdirSync(getAppsFolder())).toEqual(["my-app"]);
  expect(allApps()).toHaveLength(1);
});

test("a name is checked as it would be stored", async () => {
  projects.add("My App");
  // Two contracts offer this check, and both have to agree.
  for (const contract of [checkAppName, appContracts.checkAppName]) {
    const exists = (appName: string) => window.request(contract, { appName });
    // The line break and the spaces are reduced to "My App", which is taken, while a difference in
    // case makes another name.
    expect(await exists(" My \n App")).toEqual({ exists: true });
    expect(await exists("my app")).toEqual({ exists: false });
  }
});

test("the user chooses the folder, and learns whether it has rules for the model", async () => {
  const folder = projects.folder("shop", { "AI_RULES.md": "" });
  const select = () => window.request(systemContracts.selectAppFolder, undefined);
  // Without a choice the picker counts as cancelled, which gives nulls and no error.
  expect(await select()).toEqual({ path: null, name: null });
  // A user who picks the .git folder gets the project that holds it.
  for (const choice of [folder, join(folder, ".git")]) {
    picker.choice = choice;
    expect(await select()).toEqual({ path: folder, name: basename(folder) });
  }
  expect(await window.request(checkAiRules, { path: folder })).toEqual({ exists: true });
  const other = { path: dirname(folder) };
  expect(await window.request(checkAiRules, other)).toEqual({ exists: false });
});

test("the host goes on answering while a large project is imported", async () => {
  const path = projects.folder("large");
  // Ten folders with 1,000 empty files each, so the time goes into the number of files and not
  // into their content.
  for (let folder = 0; folder < 10; folder++) {
    mkdirSync(join(path, `${folder}`));
    for (let file = 0; file < 1_000; file++) writeFileSync(join(path, `${folder}`, `${file}`), "");
  }
  // Other programs lengthen a pause by the clock, but not by the processor's time that it takes.
  const looks = [process.threadCpuUsage()];
  const look = () => looks.push(process.threadCpuUsage());
  // The timer can run only when the import lets go of the thread, so the time between two looks
  // shows how long it held on.
  const timer = setInterval(look, 10);
  await window.request(importApp, { path, appName: "Large" });
  clearInterval(timer);
  // The last look closes the stretch after the last tick, which would otherwise go unmeasured.
  look();
  const times = looks.map(({ user, system }) => user + system);
  const pauses = times.slice(1).map((time, index) => time - times[index]!);
  // No single stretch may take a third of all the processor's time used. The limit is a share, so
  // it holds on slow and fast machines alike.
  expect(Math.max(...pauses)).toBeLessThan((times.at(-1)! - times[0]!) / 3);
  expect(readdirSync(join(allApps()[0]!.path, "9"))).toHaveLength(1_000);
});
