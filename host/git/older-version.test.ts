/*
 * Exercises moving between versions of a repository: showing an older one, going back to main, and
 * giving the branch a new commit with older files. The helpers bind these steps to one temporary
 * repository, `app`, and `kept` receives what had to make way. A test builds its history with real
 * git commands, writes files as a user or another program would, takes a step, then compares the
 * files on disk with what git reports. The tests count on a first commit whose page.txt holds
 * "one".
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitMerge } from "./merges.ts";
import { gitLeaveVersion, gitRestoreVersion, gitShowVersion } from "./older-version.ts";
import { gitKeepStrayCommits } from "./refs.ts";
import { showErrorToasts } from "./test-support/error-toasts.ts";
import { keptFiles } from "./test-support/kept-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { listUncommittedPaths } from "./uncommitted.ts";
import { gitCommit, gitStageAll } from "./working-tree.ts";

const app = temporaryRepository({ ".env": "OLD=1", "node_modules/a.js": "old", "page.txt": "one" });
const kept = keptFiles(app);
/**
 * These contents differ from those in the commits of ignoreFiles, and two of the files are in no
 * commit, so a step that replaced or removed one would show.
 */
const mine = {
  ".env": "MINE=1",
  "data/shop.db": "rows",
  "node_modules/a.js": "new",
  "node_modules/b.js": "new",
};
const readMine = () => Object.fromEntries(Object.keys(mine).map((file) => [file, app.read(file)]));
const restore = (version: string) =>
  gitRestoreVersion({ path: app.path, version, message: "Restored", savedMessage: "Saved" });
const leave = () => gitLeaveVersion({ path: app.path, ref: "main", keepFiles: kept.keep });
const show = (version: string) => gitShowVersion({ path: app.path, version, keepFiles: kept.keep });

/** Returns two versions that hold files which the branch ignores by now. */
function ignoreFiles(): string[] {
  const first = app.git("rev-parse", "HEAD");
  // .env differs between the two versions as well, so going from one to the other would have to
  // touch an ignored file.
  const second = app.commit({ ".env": "OLD=2", "page.txt": "two" });
  // Ignore rules have no effect on tracked files. `--cached` takes these out of the index and
  // leaves them on disk.
  app.git("rm", "-r", "--quiet", "--cached", ".env", "node_modules");
  app.write({ ".gitignore": ".env\n*.db\nnode_modules\n", "page.txt": "three" });
  app.git("add", ".");
  app.git("commit", "--quiet", "-m", "Ignore");
  app.write(mine);
  return [first, second];
}

test("ignored files stay as they are, whatever version is shown", async () => {
  const { path } = app;
  for (const [index, version] of ignoreFiles().entries()) {
    await show(version);
    expect([readMine(), app.read("page.txt")]).toEqual([mine, ["one", "two"][index]]);
    // What is committed meanwhile holds none of them.
    await gitStageAll({ path });
    // Neither old version has a .gitignore. gitShowVersion puts a commit on top that has the
    // present one and lacks the ignored files, so staging everything finds nothing, and that
    // commit is not kept as a stray one.
    expect([app.git("status", "--porcelain"), await gitKeepStrayCommits(path)]).toEqual(["", null]);
  }
  await leave();
  expect([readMine(), app.read("page.txt"), app.git("status", "--porcelain", "-b")]).toEqual([
    mine,
    "three",
    "## main",
  ]);
});

test("a restore leaves them out of the version that it makes", async () => {
  const { path } = app;
  const [first = ""] = ignoreFiles();
  await restore(first);
  await gitStageAll({ path });
  expect([readMine(), app.read("page.txt")]).toEqual([mine, "one"]);
  // The first version has no .gitignore, so page.txt is the only tracked file left. The status is
  // empty all the same: where the rules differ, the restore runs inside keepingIgnored.
  expect([app.git("status", "--porcelain"), app.git("ls-files")]).toEqual(["", "page.txt"]);
});

test("a restore leaves alone what only later versions do not ignore", async () => {
  const version = app.commit({ ".gitignore": "data\n" });
  app.commit({ ".gitignore": "", "data/shop.db": "rows", "new.txt": "" });
  await restore(version);
  expect(app.read("data/shop.db")).toBe("rows");
  // The old rules ignore data, so data/shop.db is carried over into the new commit although that
  // version lacks it. new.txt is not covered by them and is gone, or it would be listed here too.
  expect([app.git("status", "--porcelain"), app.git("diff", "--name-only", version)]).toEqual([
    "",
    "data/shop.db",
  ]);
  // The resulting tree equals that of HEAD, so no commit is made.
  expect(await restore("HEAD")).toBeNull();
});

test("a restore is refused where an ignored file is in the place of a folder", async () => {
  const version = app.commit({ "data/a.txt": "a" });
  app.git("rm", "--quiet", "-r", "data");
  const head = app.commit({ ".gitignore": "data\n" });
  app.write({ data: "mine" });
  await expect(restore(version)).rejects.toThrow("changes in data would be overwritten");
  // HEAD must not have moved: a refusal may leave neither a "Saved" nor a "Restored" commit on the
  // branch.
  expect([app.read("data"), app.git("rev-parse", "HEAD")]).toEqual(["mine", head]);
});

test("edits that git was told to overlook stay, also where versions differ", async () => {
  const version = app.git("rev-parse", "HEAD");
  app.commit({ "page.txt": "two", ".env": "OLD=2" });
  app.git("update-index", "--assume-unchanged", ".env", "page.txt");
  // Both files are marked, but only this one is edited. page.txt still holds "two", as in HEAD, so
  // it counts as no edit and goes back to "one".
  app.write({ ".env": "MINE=1" });
  await restore(version);
  expect([app.read(".env"), app.read("page.txt")]).toEqual(["MINE=1", "one"]);
  // The mark hides the edit from the status. The new commit has taken .env from the previous HEAD
  // ("OLD=2"), from which "MINE=1" differs.
  app.git("update-index", "--no-assume-unchanged", ".env");
  expect(app.git("status", "--porcelain")).toBe("M .env");
});

test("what another program saves during a restore is in a version, or beside the restored one", async () => {
  const version = app.git("rev-parse", "HEAD");
  app.commit({ "page.txt": "two", "b.txt": "b" });
  app.write({ "page.txt": "mine", "new.txt": "mine" });
  // page.txt blocks the first attempt and is committed as "Saved". The next attempt builds its
  // commit on that one, hence the order in the log. new.txt is in nobody's way and stays
  // untracked.
  await restore(version);
  expect([app.read("page.txt"), app.read("new.txt")]).toEqual(["one", "mine"]);
  expect(app.git("log", "--format=%s", "-2")).toBe("Restored\nSaved");
  expect(app.git("show", "HEAD^:page.txt")).toBe("mine");
});

test("what another program has written there keeps nobody in an old version", async () => {
  const version = app.git("rev-parse", "HEAD");
  app.git("rm", "--quiet", "--cached", ".env");
  app.commit({
    "page.txt": "two",
    "made.txt": "two",
    "same.txt": "two",
    "log/a.txt": "two",
    ".gitignore": ".env\nlog",
  });
  await show(version);
  // These three differ from what main holds, so they are kept elsewhere before main's contents
  // replace them. same.txt equals main's and needs no copy, and note.txt is not in main and just
  // stays. log/a.txt is ignored, so it can be committed on leaving only with `--force`.
  const written = { "page.txt": "dev", "made.txt": "dev", "log/a.txt": "dev" };
  app.write({ ...written, "same.txt": "two", "note.txt": "mine" });
  await leave();
  expect(kept.read()).toEqual(written);
  expect([
    app.read("page.txt"),
    app.read("log/a.txt"),
    app.git("status", "--porcelain", "-b"),
  ]).toEqual(["two", "two", "## main\n?? note.txt"]);
  // The changed files were committed on the detached HEAD, but shownHead moves along to that
  // commit, and no branch is made for it.
  expect(app.git("branch", "--list")).toBe("* main");
});

test("a submodule is at the commit of the version that is shown, and back on its branch", async () => {
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  app.git("clone", "--quiet", ".", "inner");
  // Records inner at the first commit ("one"). The pull, which fetches from `app` itself, then
  // takes inner to this version, and the next commit records it there ("two").
  const version = app.commit({ "page.txt": "two" });
  inner("pull", "--quiet");
  app.commit();
  const state = () => [
    app.read("inner/page.txt"),
    inner("branch", "--show-current"),
    app.git("status", "--porcelain"),
  ];
  await show(version);
  expect(state()).toEqual(["one", "", ""]);
  await leave();
  expect(state()).toEqual(["two", "main", ""]);
  await restore(version);
  expect(state()).toEqual(["one", "", ""]);
  // What the user himself has checked out there stays.
  inner("checkout", "--quiet", "main");
  // The restored version records inner at "one", while main is checked out there at "two". Both
  // steps must leave that difference, which is the "M inner" below.
  await show(version);
  await leave();
  expect(state()).toEqual(["two", "main", "M inner"]);
});

test("a submodule that cannot follow stays as it is, which the user is told", async () => {
  app.git("clone", "--quiet", ".", "inner");
  const version = app.commit({ "page.txt": "two" });
  app.git("-C", "inner", "pull", "--quiet");
  app.commit();
  // Of a merge that is resolved and not committed yet.
  app.write({ "inner/.git/MERGE_HEAD": version });
  const send = showErrorToasts();
  await restore(version);
  await leave();
  const message = expect.stringMatching(/^The submodule inner could not .* merge or rebase is in/);
  // The restore reports the submodule once. Going back to main, which is checked out already, adds
  // no second message.
  expect(send.mock.calls).toEqual([["toast:error", { message }]]);
  expect([app.read("inner/page.txt"), app.read("inner/.git/MERGE_HEAD")]).toEqual(["two", version]);
});

test.each(["inner", "lib/inner"])(
  "a submodule %s that an older version lacks does not get into the next one",
  async (inner) => {
    const { path } = app;
    const first = app.git("rev-parse", "HEAD");
    // By default, git refuses to clone a submodule from a local path.
    app.git("-c", "protocol.file.allow=always", "submodule", "--quiet", "add", path, inner);
    // Unstaged, as an answer does with what others have staged.
    app.git("reset", "--quiet");
    await gitStageAll({ path });
    expect(app.git("diff", "--cached", "--name-only")).toBe(`.gitmodules\n${inner}`);
    const second = app.commit();
    await show(first);
    expect(await listUncommittedPaths({ path })).toEqual([]);
    await leave();
    await restore(first);
    app.write({ "new.txt": "" });
    await gitStageAll({ path });
    // The first version knows no submodule. If what is left of it on disk counted as untracked,
    // staging everything would add it here beside new.txt.
    expect(app.git("diff", "--cached", "--name-only")).toBe("new.txt");

    app.git("reset", "--quiet");
    await restore(second);
    app.git("-C", inner, "pull", "--quiet");
    await gitStageAll({ path });
    // Once a version has the submodule again, its newer commit must be staged like other changes.
    // new.txt is back because the reset only unstaged it.
    expect(app.git("diff", "--cached", "--name-only")).toBe(`${inner}\nnew.txt`);
  },
);

test("a list of builds that a start has written blocks nothing, and other edits of its file do", async () => {
  const { path } = app;
  const policy = "pnpm-workspace.yaml";
  const start = (text: string) => `${text}allowBuilds:
  # velkrin-studio-default-allow-builds begin
  esbuild: true
  # velkrin-studio-default-allow-builds end
`;
  const version = app.commit({ [policy]: "packages:\n  - .\n" });
  app.commit({ [policy]: "packages:\n  - .\nnodeVersion: 20\n", "page.txt": "two" });
  app.write({ [policy]: start("packages:\n  - .\nnodeVersion: 20\n") });
  await show(version);
  app.write({ [policy]: start("packages:\n  - .\n") });
  await leave();
  // Apart from the added block, nodeVersion now differs from the committed 20. That is an edit of
  // the user, so the step must refuse, and leave it there to be committed.
  app.write({ [policy]: start("packages:\n  - .\nnodeVersion: 22\n") });
  await expect(show(version)).rejects.toThrow(policy);
  await gitStageAll({ path });
  await gitCommit({ path, message: "Mine" });
  expect(app.git("show", `HEAD:${policy}`)).toContain("nodeVersion: 22");
});

// own.txt is on feature alone. After a switch to main, the way back would recreate it, so its
// deletion blocks the switch. A merge has it unchanged in HEAD and in the result, and so doesn't
// touch it.
test.each([
  { name: "switch to", step: () => leave(), refused: ["changed.txt", "own.txt"] },
  {
    name: "merge of",
    step: () => gitMerge({ path: app.path, branch: "main" }),
    refused: ["changed.txt"],
  },
])("a $name another branch brings no deleted file back", async ({ step, refused }) => {
  app.commit({ "changed.txt": "one", "same.txt": "one" });
  app.git("branch", "feature");
  app.commit({ "changed.txt": "two" });
  app.git("switch", "--quiet", "feature");
  app.commit({ "own.txt": "one" });
  for (const file of refused) {
    rmSync(join(app.path, file));
    await expect(step()).rejects.toThrow(`changes in ${file} would be overwritten.`);
    // Still on feature, with the file still deleted: the refusal comes before anything has moved.
    expect(app.git("status", "--porcelain", "-b")).toBe(`## feature\n D ${file}`);
    app.git("restore", file);
  }
  rmSync(join(app.path, "same.txt"));
  await step();
  // same.txt is alike on both sides, so its deletion is in nobody's way and stays, unstaged.
  expect(app.git("status", "--porcelain")).toBe("D same.txt");
});
