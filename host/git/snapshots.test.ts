/*
 * Runs the snapshot functions against a real git repository on disk and compares what git and the
 * file system then report. The tests count on starting from the one commit with the files given
 * below. To undo a change they save a snapshot before and after it, edit further, and hand both
 * commits to a helper, which takes the state of that moment as a third snapshot before anything is
 * written.
 */
import { chmodSync, existsSync, rmSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitSaveSnapshot, gitSnapshotRef } from "./snapshots.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { gitCarryOutTransfer, gitPlanTransfer, gitRevertCommit } from "./transfer-changes.ts";

const repository = temporaryRepository({
  "page.txt": "one\ntwo\nthree\nfour\nfive\n",
  "old.txt": "old\n",
  ".gitignore": "*.log\n",
});
const { write, read, git } = repository;
const has = (file: string) => existsSync(join(repository.path, file));
const save = (name: string) => gitSaveSnapshot({ path: repository.path, name });

/**
 * Undoing passes the later snapshot as `from` and the earlier one as `to`. The present files are
 * saved first, as the plan needs them to tell edits made after `from`.
 */
async function takeBack(from: string, to: string) {
  const { path } = repository;
  const plan = await gitPlanTransfer({ path, from, to, current: await save("current") });
  await gitCarryOutTransfer({ path, to }, plan);
  return plan;
}

test("a snapshot holds uncommitted and new files, and leaves index, HEAD and files alone", async () => {
  write({ "page.txt": "staged\n" });
  git("add", "page.txt");
  // page.txt now differs in HEAD, index and on disk, and the snapshot must hold the last. Read as
  // a pattern, "[new].txt" would match "n.txt" but not itself.
  write({ "page.txt": "mine\n", "[new].txt": "new\n", "run.log": "ignored" });
  rmSync(join(repository.path, "old.txt"));
  const [status, head] = [git("status", "--porcelain"), git("rev-parse", "HEAD")];

  const commit = await save("a");
  expect(git("ls-tree", "--name-only", commit).split("\n")).toEqual([
    ".gitignore",
    "[new].txt",
    "page.txt",
  ]);
  expect(git("show", `${commit}:page.txt`)).toBe("mine");
  expect([git("status", "--porcelain"), git("rev-parse", "HEAD")]).toEqual([status, head]);
  expect(git("log", "--branches", "--format=%s")).toBe("First");

  // As they were named before.
  git("update-ref", "refs/morvint/turns/1/before", commit);
  // Saving under any name also moves the former refs: refs/morvint/turns/1/before becomes
  // refs/morvint-turns-1-before, with the same commit.
  await save("b");
  expect(git("rev-parse", gitSnapshotRef("turns/1/before"))).toBe(commit);
  const copy = `${repository.path}-copy`;
  git("init", "--quiet", "--bare", copy);
  git("push", "--quiet", "--mirror", copy);
  expect(git("ls-remote", copy)).not.toContain("morvint");
});

test("a snapshot holds what was changed at the same moment as the index", async () => {
  const [before, moment] = [100, 200].map((seconds) => new Date(seconds * 1000));
  const [file, index] = ["old.txt", ".git/index"].map((name) => join(repository.path, name));
  // Setting file times still changes the ctime, which would give the edit away.
  git("config", "core.trustctime", "false");
  utimesSync(file!, moment!, moment!);
  git("update-index", "--refresh");
  // The index, at 100, is now older than its entry for old.txt, at 200, so git must read the file
  // again. A copy of the index with a fresh time would hide the edit.
  utimesSync(index!, before!, before!);
  // As long as "old\n", so the size does not tell them apart either.
  write({ "old.txt": "new\n" });
  utimesSync(file!, moment!, moment!);
  expect(git("show", `${await save("a")}:old.txt`)).toBe("new");
});

test("a difference is taken back, and what was changed since stays", async () => {
  // As the one of git-lfs does on a machine without it.
  write({ ".git/hooks/post-checkout": "#!/bin/sh\nexit 2\n" });
  // Git skips a hook that is not executable. This one makes a checkout that runs it exit with 2.
  chmodSync(join(repository.path, ".git/hooks/post-checkout"), 0o755);
  write({ "mine.txt": "uncommitted\n" });
  const before = await save("before");
  write({
    "page.txt": "ONE\ntwo\nthree\nfour\nfive\n",
    "mine.txt": "overwritten\n",
    "dir/new.txt": "",
  });
  rmSync(join(repository.path, "old.txt"));
  const after = await save("after");
  write({ "page.txt": "ONE\ntwo\nthree\nfour\nmine\n", "other.txt": "mine\n" });

  expect((await takeBack(after, before)).overlapping).toEqual([]);
  expect(read("page.txt")).toBe("one\ntwo\nthree\nfour\nmine\n");
  expect([read("mine.txt"), read("old.txt"), read("other.txt")]).toEqual([
    "uncommitted\n",
    "old\n",
    "mine\n",
  ]);
  expect(has("dir")).toBe(false);
  // Once more changes nothing.
  expect((await takeBack(after, before)).restored).toEqual([]);
});

test("later changes in the same place are named", async () => {
  const before = await save("before");
  write({ "page.txt": "rewritten\n", "new.txt": "new\n" });
  const after = await save("after");
  write({ "page.txt": "rewritten by me\n", "new.txt": "new and mine\n" });
  const plan = await takeBack(after, before);
  expect(plan.overlapping).toEqual(["new.txt", "page.txt"]);
  // Overlapping files are taken back all the same; the later edits remain only in the "current"
  // snapshot.
  expect([has("new.txt"), read("page.txt")]).toEqual([false, "one\ntwo\nthree\nfour\nfive\n"]);
});

test("a file becomes a folder and back, and an executable stays one", async () => {
  write({ "run.sh": "echo\n" });
  chmodSync(join(repository.path, "run.sh"), 0o755);
  const before = await save("before");
  rmSync(join(repository.path, "run.sh"));
  write({ "run.sh/a.txt": "a\n" });
  await takeBack(await save("after"), before);
  expect(read("run.sh")).toBe("echo\n");
  expect(statSync(join(repository.path, "run.sh")).mode & 0o111).toBeTruthy();
});

test.each(["sha1", "sha256"])(
  "a commit is reverted, and uncommitted work stays: %s",
  async (names) => {
    const { path } = repository;
    // The object format is fixed when a repository is created, so it is created anew, and the user
    // settings have to be set again.
    rmSync(join(path, ".git"), { recursive: true });
    git("init", "--quiet", `--object-format=${names}`);
    git("config", "user.name", "Ada");
    git("config", "user.email", "ada@example.com");
    const first = repository.commit();
    const commit = repository.commit({ "page.txt": "answer\n", "new.txt": "new\n" });
    write({ "page.txt": "mine\n" });
    await gitRevertCommit({ path, commit });
    expect(git("log", "-1", "--format=%s")).toBe(`Reverted all changes back to version ${first}`);
    // HEAD has the files of the first commit again, while page.txt on disk keeps the uncommitted
    // text.
    expect([git("diff", first, "HEAD"), read("page.txt")]).toEqual(["", "mine\n"]);
  },
);

test("a merge with conflicts can be saved too", async () => {
  git("checkout", "-q", "-b", "other");
  repository.commit({ "page.txt": "theirs\n" });
  git("checkout", "-q", "main");
  repository.commit({ "page.txt": "ours\n" });
  expect(() => git("merge", "other")).toThrow();
  // Git writes no tree from an index with unmerged entries, so the snapshot's own index has to
  // take the file with its conflict markers, and the user's must stay unmerged.
  const commit = await save("merge");
  expect(git("show", `${commit}:page.txt`)).toContain("<<<<<<<");
  expect(git("status", "--porcelain")).toBe("UU page.txt");
});
