/*
 * Changes a real git repository and compares the lists of uncommitted files with the names,
 * statuses and line counts expected. The hooks that `temporaryRepository` registers build the five
 * files and their commit anew before each test, so no test sees another's changes. The test of the
 * remembered list is the one whose steps build upon each other; the others make their changes and
 * then read.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { listUncommittedFiles, listUncommittedPaths } from "./uncommitted.ts";

/**
 * The NUL byte makes git take deleted.png for a binary file, which has no lines to count. The six
 * lines of old.txt keep it similar enough to be found as renamed once a seventh is added.
 */
const app = temporaryRepository({
  "changed.txt": "1\n2\n3\n",
  "deleted.txt": "1\n2\n",
  "deleted.png": "a\0b",
  "old.txt": "1\n2\n3\n4\n5\n6\n",
  "large.txt": "x\n",
});

test("uncommitted files are listed with the lines that they gained and lost", async () => {
  app.git("mv", "old.txt", "new name.txt");
  for (const name of ["deleted.txt", "deleted.png"]) rmSync(join(app.path, name));
  // In changed.txt "zwei" and "4" are gained and "2" is lost, hence 2 and 1. A last line without a
  // line break counts too, so "a\nb" gives 2.
  app.write({
    "changed.txt": "1\nzwei\n3\n4\n",
    "new name.txt": "1\n2\n3\n4\n5\n6\n7\n",
    "large.txt": "x\n".repeat(300_000),
    "café.txt": "a\nb",
    "folder/a.txt": "a",
    "folder/[id]/é.txt": "a\nb",
    "folder/.gitignore": "*.log",
    "folder/ignored.log": "a",
    ".velkrinStudio/plan.md": "plan",
  });
  const file = (path: string, status: string, additions = 0, deletions = 0) => ({
    path,
    status,
    additions,
    deletions,
    state: expect.any(String),
  });
  expect(await listUncommittedFiles({ path: app.path })).toEqual([
    file("changed.txt", "modified", 2, 1),
    file("deleted.png", "deleted"),
    file("deleted.txt", "deleted", 0, 2),
    file("large.txt", "modified"),
    { ...file("new name.txt", "renamed", 1), oldPath: "old.txt" },
    file("café.txt", "added", 2),
    file("folder/.gitignore", "added", 1),
    file("folder/[id]/é.txt", "added", 2),
    file("folder/a.txt", "added", 1),
  ]);
  expect(await listUncommittedPaths({ path: app.path })).toContain("old.txt");
});

test("the list is remembered only until something changes that git would notice", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const list = async () => {
    // Files get their times from the real clock, so one written just now looks about ten seconds
    // old to the code that reads `Date`.
    vi.setSystemTime(vi.getRealSystemTime() + 10_000);
    return await listUncommittedFiles({ path: app.path });
  };
  // The order matters. The exclude rule hides new/inner/c.txt without touching it, and the soft
  // reset moves only HEAD, so src/b.txt comes back as a staged change while new/ stays hidden.
  const changes: [() => unknown, { path: string }[]][] = [
    [() => app.commit({ "a.txt": "1", "src/b.txt": "1" }), []],
    [() => app.write({ "src/b.txt": "2" }), [{ path: "src/b.txt" }]],
    [() => app.git("commit", "-qam", "b"), []],
    [() => mkdirSync(join(app.path, "new/inner"), { recursive: true }), []],
    [() => app.write({ "new/inner/c.txt": "1" }), [{ path: "new/inner/c.txt" }]],
    [() => app.write({ ".git/info/exclude": "/new/\n" }), []],
    [() => app.git("reset", "-q", "--soft", "HEAD~"), [{ path: "src/b.txt" }]],
  ];
  for (const [change, files] of changes) {
    change();
    const listed = await list();
    expect(listed).toMatchObject(files);
    expect(listed).toHaveLength(files.length);
    // The first read may add rules to the repository, the next one is remembered.
    await list();
    // `toBe` compares identity: an equal list that was read again would fail here.
    expect(await list()).toBe(await list());
  }
});

test("a huge new folder stays one entry, and does not hide the files of a small one", async () => {
  // Smallest folder first, src/ brings the total to 1 and is expanded; packages/ would bring it to
  // 502, beyond the limit of 500.
  const packages = Array.from({ length: 501 }, (_, index) => [`packages/${index}.js`, ""] as const);
  app.write({ ...Object.fromEntries(packages), "src/shop/cart.ts": "a" });
  expect(await listUncommittedFiles({ path: app.path })).toMatchObject([
    { path: "packages/" },
    { path: "src/shop/cart.ts" },
  ]);
});

test("line ends that git converts are no change", async () => {
  app.commit({ ".gitattributes": "* text=auto eol=lf\n" });
  // Git compares the file with its line ends converted to "\n", so only the fourth line is new.
  app.write({ "changed.txt": "1\r\n2\r\n3\r\n4\r\n" });
  expect(await listUncommittedFiles({ path: app.path })).toMatchObject([
    { additions: 1, deletions: 0 },
  ]);
});

test("files that have become executable on a USB stick hide no real change", async () => {
  app.write({ "changed.txt": "1\n", ".git/description": "" });
  // Now every committed file differs in its mode, but only changed.txt has other text as well.
  execFileSync("chmod", ["-R", "755", app.path]);
  const files = await listUncommittedFiles({ path: app.path });
  expect(files.map(({ path }) => path)).toEqual(["changed.txt"]);
});

test("before the first commit, all lines are new", async () => {
  // The index still holds the five files, but there is no commit left to compare them with.
  app.git("update-ref", "-d", "HEAD");
  expect(await listUncommittedFiles({ path: app.path })).toContainEqual({
    state: expect.any(String),
    path: "changed.txt",
    status: "added",
    additions: 3,
    deletions: 0,
  });
});

test("a folder without a repository has no list", async () => {
  await expect(listUncommittedFiles({ path: app.home })).rejects.toMatchObject({
    message: expect.stringMatching(/^Failed to get uncommitted files: fatal: not a git repo/),
    kind: "conflict",
  });
});
