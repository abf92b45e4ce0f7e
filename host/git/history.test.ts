/*
 * Checks what is read from a repository's past: the log, the files that a commit changed, their
 * texts, and the list of project files. The tests also pin down which failures give an empty
 * result or null and which are thrown.
 */
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import {
  gitChangedFilesOfCommit,
  gitFileAtCommit,
  gitListProjectFiles,
  gitLog,
} from "./history.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { gitCommit, gitInit } from "./working-tree.ts";

/**
 * Set up anew for each test: the first one destroys its objects, and the next still finds these
 * files in a commit named "First".
 */
const app = temporaryRepository({ "a.txt": "one\n", "b.txt": "b", ".gitignore": "*.log\n" });

test("the history is read newest first, with whole messages", async () => {
  const { path } = app;
  const message = "Second\n\nWith a body: é\n";
  const oid = app.commit({ "a.txt": "two\n" }, message);
  const [second, first, ...rest] = await gitLog({ path });
  expect(second).toEqual({ oid, commit: { message, author: { timestamp: expect.any(Number) } } });
  expect(second!.commit.author.timestamp).toBeGreaterThan(1_700_000_000);
  expect([first?.commit.message, rest]).toEqual(["First\n", []]);
  expect(await gitLog({ path, depth: 1 })).toEqual([second]);
  await expect(gitLog({ path, ref: "nowhere" })).rejects.toMatchObject({ kind: "conflict" });

  const empty = join(app.home, "empty");
  mkdirSync(empty);
  // Outside a repository, `rev-parse` exits with more than 1, which is an error. After `gitInit`
  // it exits with 1, which means no commit yet and gives an empty list.
  await expect(gitLog({ path: empty })).rejects.toMatchObject({ kind: "conflict" });
  await gitInit({ path: empty });
  expect(await gitLog({ path: empty })).toEqual([]);

  // HEAD still names a commit whose object is gone, so this must not pass for an empty history.
  // The folder itself is made again because git recognises no repository without it.
  rmSync(join(path, ".git/objects"), { recursive: true });
  mkdirSync(join(path, ".git/objects"));
  await expect(gitLog({ path })).rejects.toThrow("bad object");
});

test("a message keeps its letters, whatever encoding the user's own git writes", async () => {
  const { path } = app;
  app.git("config", "--global", "i18n.commitEncoding", "ISO-8859-1");
  // Amending needs no changed file. Git adds the newline at the end.
  await gitCommit({ path, message: "Café", amend: true });
  expect((await gitLog({ path }))[0]?.commit.message).toBe("Café\n");
});

test("a commit knows its files and their texts", async () => {
  const { path } = app;
  const first = app.git("rev-parse", "HEAD");
  app.git("rm", "-q", "b.txt");
  const files = {
    "a.txt": "two\n",
    "dir/é.txt": "new",
    "pnpm-workspace.yaml": "packages:\n  - .\n",
  };
  // The commit adds `pnpm-workspace.yaml` too, but the list has three entries, as the policy file
  // is filtered out.
  const commitHash = app.commit(files);
  expect(await gitChangedFilesOfCommit({ path, commitHash })).toMatchObject([
    { path: "a.txt", type: "modified" },
    { path: "b.txt", type: "deleted" },
    { path: "dir/é.txt", type: "added" },
  ]);
  // The first commit has no parent, so `--root` makes all its files count as added.
  const ofFirst = await gitChangedFilesOfCommit({ path, commitHash: first });
  expect(ofFirst.map(({ type }) => type)).toEqual(["added", "added", "added"]);

  const file = { path, commitHash, filePath: "a.txt" };
  expect(await gitFileAtCommit(file)).toBe("two\n");
  // `b.txt` is gone as of this commit. That gives null, as does a folder that doesn't exist,
  // rather than an error.
  expect(await gitFileAtCommit({ ...file, filePath: "b.txt" })).toBeNull();
  expect(await gitFileAtCommit({ ...file, path: join(path, "missing") })).toBeNull();
});

test("the files of a project are those that git would keep", async () => {
  // `x.log` falls to `.gitignore`, the next two to the exclusions, which are given as bare names
  // and must match inside `src` as well.
  app.write({
    "new.txt": "",
    "x.log": "",
    "src/lock.json": "",
    "src/dist/a.js": "",
    "src/b.js": "",
  });
  const files = await gitListProjectFiles({
    path: app.path,
    excludedFiles: ["lock.json"],
    excludedDirs: ["dist"],
  });
  expect(files.toSorted()).toEqual([".gitignore", "a.txt", "b.txt", "new.txt", "src/b.js"]);
});
