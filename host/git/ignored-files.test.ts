/*
 * Checks that checkouts, restores, interrupted restores and discards leave ignored files on disk
 * and out of commits, even where versions disagree about what is ignored. Most tests build a
 * history whose versions have different rules, move between them, and then compare the files on
 * disk and ask git what it sees as changed.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test, vi } from "vitest";
import { gitCheckout } from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import {
  gitCommit,
  gitDiscardAll,
  gitRevertToCommit,
  gitStageAll,
  gitUndoInterruptedRevert,
} from "./working-tree.ts";

const app = temporaryRepository({ ".env": "OLD=1", "node_modules/a.js": "old", "page.txt": "one" });
/**
 * The older versions track `.env` and `node_modules/a.js`, so a plain checkout would overwrite
 * them. The other two are in no version.
 */
const mine = {
  ".env": "MINE=1",
  "data/shop.db": "rows",
  "node_modules/a.js": "new",
  "node_modules/b.js": "new",
};
const readMine = () => Object.fromEntries(Object.keys(mine).map((file) => [file, app.read(file)]));

/** Returns two versions that hold files which the branch ignores by now. */
function ignoreFiles(): string[] {
  const first = app.git("rev-parse", "HEAD");
  const second = app.commit({ ".env": "OLD=2", "page.txt": "two" });
  // Rules don't apply to tracked files, so these leave the index first; `--cached` keeps them on
  // disk.
  app.git("rm", "-r", "--quiet", "--cached", ".env", "node_modules");
  app.write({ ".gitignore": ".env\n*.db\nnode_modules\n", "page.txt": "three" });
  app.git("add", ".");
  app.git("commit", "--quiet", "-m", "Ignore");
  // Written after the commit, so these contents exist on disk alone and git could not bring them
  // back.
  app.write(mine);
  return [first, second];
}

test("ignored files stay as they are, whatever version is checked out", async () => {
  const { path } = app;
  for (const ref of [...ignoreFiles(), "main"]) {
    await gitCheckout({ path, ref });
    expect(readMine()).toEqual(mine);
    // What is committed during a preview holds none of them.
    await gitStageAll({ path });
    // The two older versions have no `.gitignore`. Without further care, `.env` would show as
    // modified and `data/shop.db` as new.
    expect(app.git("status", "--porcelain")).toBe("");
  }
  // Back on `main`, its own rules cover the file, and no entry for it may stay behind.
  expect(app.read(".git/info/exclude")).not.toContain("shop.db");
});

test("a restore leaves them out of the version that it makes", async () => {
  const { path } = app;
  const [targetHash = ""] = ignoreFiles();
  await gitRevertToCommit({ path, targetHash });
  await gitCommit({ path, message: "Restored" });
  await gitStageAll({ path });
  expect([readMine(), app.read("page.txt")]).toEqual([mine, "one"]);
  // The target tracks `.env` and `node_modules`, yet the new version holds only `page.txt`, and
  // what stays on disk doesn't show as a change.
  expect([app.git("status", "--porcelain"), app.git("ls-files")]).toEqual(["", "page.txt"]);
});

test("a restore leaves alone what only later versions do not ignore", async () => {
  const { path } = app;
  const targetHash = app.commit({ ".gitignore": "data\n" });
  // Seen from the target, both files are surplus. Its rules ignore `data`, so the database stays,
  // while `new.txt` has to go.
  app.commit({ ".gitignore": "", "data/shop.db": "rows", "new.txt": "" });
  await gitRevertToCommit({ path, targetHash });
  await gitCommit({ path, message: "Restored" });
  expect(app.read("data/shop.db")).toBe("rows");
  expect([app.git("status", "--porcelain"), app.git("diff", targetHash)]).toEqual(["", ""]);
});

test("edits that git was told to overlook stay, also where versions differ", async () => {
  const { path } = app;
  const targetHash = app.git("rev-parse", "HEAD");
  app.commit({ "page.txt": "two", ".env": "OLD=2" });
  // Both files are marked but only `.env` is edited: it keeps "MINE=1", while `page.txt` still
  // goes back to "one".
  app.git("update-index", "--assume-unchanged", ".env", "page.txt");
  app.write({ ".env": "MINE=1" });
  await gitRevertToCommit({ path, targetHash });
  await gitCommit({ path, message: "Restored" });
  expect([app.read(".env"), app.read("page.txt")]).toEqual(["MINE=1", "one"]);
  await gitDiscardAll({ path });
  expect([app.read(".env"), app.git("status", "--porcelain")]).toEqual(["MINE=1", ""]);
  app.git("update-index", "--no-assume-unchanged", ".env");
  // The edit was merely hidden: without the mark it shows again, as an unstaged change.
  expect(app.git("status", "--porcelain")).toBe("M .env");
});

test("discarding changed rules deletes no file that the old or the new ones ignore", async () => {
  const { path } = app;
  app.commit({ ".gitignore": "*.log\n" });
  app.write({ "run.log": "log", "data/shop.db": "rows", "new.txt": "", ".gitignore": "data\n" });
  // The edited rules cover `data/` and the committed ones `*.log`. Once the latter are back, only
  // `data/` has no rule, and it is what the call returns.
  expect(await gitDiscardAll({ path })).toEqual(["data/"]);
  expect([app.read("run.log"), app.read("data/shop.db"), app.read(".gitignore")]).toEqual([
    "log",
    "rows",
    "*.log\n",
  ]);
  // `data/` must not show although no rule in `.gitignore` covers it any more, nor may `new.txt`,
  // which neither set of rules spared.
  expect(app.git("status", "--porcelain")).toBe("");
});

test("what only an earlier version ignores is in the next commits again", async () => {
  const { path } = app;
  const targetHash = app.commit({ ".gitignore": "data\n" });
  app.commit({ ".gitignore": "", "data/shop.db": "rows" });
  const visits = [
    async () => {
      // The way leads from the version that ignores `data` through one without any rules to
      // `main`, which tracks the database.
      await gitCheckout({ path, ref: targetHash });
      app.write({ "data/shop.db": "visited" });
      await gitCheckout({ path, ref: `${targetHash}^` });
      await gitCheckout({ path, ref: "main" });
    },
    async () => {
      const preRestoreHead = app.git("rev-parse", "HEAD");
      // The second progress report is rejected, which breaks off the restore between two of its
      // steps.
      const onProgress = vi.fn().mockResolvedValueOnce(null).mockRejectedValueOnce("killed");
      await expect(gitRevertToCommit({ path, targetHash, onProgress })).rejects.toBe("killed");
      await gitUndoInterruptedRevert({ path, preRestoreHead, targetHead: targetHash });
    },
  ];
  for (const [index, visit] of visits.entries()) {
    await visit();
    app.write({ "data/shop.db": `sold ${index}`, [`data/${index}.txt`]: "new" });
    // Both the tracked file and a new one beside it must show, so nothing that spared `data`
    // during the visit may still be in force. The second round starts from the commit of the
    // first.
    expect(app.git("status", "--porcelain")).toBe(`M data/shop.db\n?? data/${index}.txt`);
    await gitStageAll({ path });
    await gitCommit({ path, message: "Sold" });
  }
});

test("they also survive a restore that is taken back", async () => {
  const { path } = app;
  const [targetHash = ""] = ignoreFiles();
  const preRestoreHead = app.git("rev-parse", "HEAD");
  await gitRevertToCommit({ path, targetHash });
  await gitUndoInterruptedRevert({ path, preRestoreHead, targetHead: targetHash });
  // `page.txt` went to "one" and is back at "three", while the ignored files kept their contents
  // throughout.
  expect([readMine(), app.read("page.txt")]).toEqual([mine, "three"]);
  expect(app.git("status", "--porcelain")).toBe("");
});

test("linked working trees spare their ignored files independently", async () => {
  // With an empty `.gitignore` committed, the discard takes the `*.db` rule away again but leaves
  // the file.
  app.commit({ ".gitignore": "" });
  const trees = ["one", "two"].map((name) => join(app.home, name));
  for (const path of trees) {
    app.git("worktree", "add", "--quiet", path);
    writeFileSync(join(path, ".gitignore"), "*.db\n");
    writeFileSync(join(path, `${basename(path)}.db`), "rows");
    await gitDiscardAll({ path });
  }
  // Linked trees share one `info/exclude`. This loop runs after both first discards, so what
  // spares `two.db` must not have displaced what spares `one.db`, which no rule covers by now.
  for (const path of trees) {
    await gitDiscardAll({ path });
    expect(readFileSync(join(path, `${basename(path)}.db`), "utf8")).toBe("rows");
  }
});
