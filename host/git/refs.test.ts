import { chmodSync, existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitFileAtCommit, gitLog } from "./history.ts";
import { gitRestoreVersion } from "./older-version.ts";
import {
  assertNothingInTheWay,
  gitCheckout,
  gitCommitExists,
  gitCurrentBranch,
  gitParentCommit,
  gitResolveRef,
} from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { gitInit } from "./working-tree.ts";

const app = temporaryRepository({ "a.txt": "one" });

test("branches, commits and their parents are found by name", async () => {
  const { path } = app;
  const first = app.git("rev-parse", "HEAD");
  const second = app.commit();
  expect(await gitResolveRef({ path })).toBe(second);
  expect(await gitResolveRef({ path, ref: "main~1" })).toBe(first);
  await expect(gitResolveRef({ path, ref: "nowhere" })).rejects.toMatchObject({
    message: expect.stringMatching(/^Failed to resolve ref 'nowhere': fatal: /),
    kind: "conflict",
  });
  expect(await gitParentCommit({ path, commitHash: second })).toBe(first);
  expect(await gitParentCommit({ path, commitHash: first })).toBeNull();
  expect(await gitCommitExists({ path, commitHash: first })).toBe(true);
  expect(await gitCommitExists({ path, commitHash: "0".repeat(40) })).toBe(false);
  expect(await gitCurrentBranch({ path })).toBe("main");
  await gitCheckout({ path, ref: first });
  expect(await gitCurrentBranch({ path })).toBeNull();
});

test("what is checked out is found wherever git keeps it", async () => {
  const { path } = app;
  const head = async (folder = path) => [
    await gitCurrentBranch({ path: folder }),
    await gitResolveRef({ path: folder }),
  ];
  const first = app.git("rev-parse", "HEAD");
  app.git("pack-refs", "--all");
  expect(await head()).toEqual(["main", first]);
  const second = app.commit();
  const linked = `${path}-linked`;
  app.git("worktree", "add", "--quiet", "-b", "in/folder", linked, first);
  expect([await head(), await head(linked)]).toEqual([
    ["main", second],
    ["in/folder", first],
  ]);
  app.git("symbolic-ref", "HEAD", "refs/heads/new");
  expect(await gitCurrentBranch({ path })).toBe("new");
  await expect(gitResolveRef({ path })).rejects.toThrow("Failed to resolve ref 'HEAD'");
});

test("a hook that fails after the checkout does not make it fail", async () => {
  const { path } = app;
  const first = app.git("rev-parse", "HEAD");
  app.commit({ "a.txt": "two" });
  app.write({ ".git/hooks/post-checkout": "#!/bin/sh\nexit 2\n" });
  chmodSync(join(path, ".git/hooks/post-checkout"), 0o755);
  await gitCheckout({ path, ref: first });
  expect(app.read("a.txt")).toBe("one");
  await gitCheckout({ path, ref: "main" });
  expect([app.read("a.txt"), await gitCurrentBranch({ path })]).toEqual(["two", "main"]);
});

test("a checkout never throws changes away", async () => {
  const { path } = app;
  app.git("branch", "old");
  app.commit({ "a.txt": "two" });
  app.write({ "a.txt": "mine" });
  await expect(gitCheckout({ path, ref: "old" })).rejects.toMatchObject({
    code: "UNCOMMITTED_CHANGES",
    kind: "conflict",
  });
  await expect(gitCheckout({ path, ref: "a.txt" })).rejects.toThrow("Failed to checkout ref");
  expect(app.read("a.txt")).toBe("mine");
});

test("of a whole folder in the way, a message names a few files", () => {
  const files = Array.from({ length: 500 }, (_, n) => `${n}.txt`);
  expect(() => assertNothingInTheWay(files)).toThrow(
    "changes in 0.txt, 1.txt, 2.txt, 3.txt, 4.txt, ... would",
  );
});

test("what another program saves while git replaces the files takes the place of git's", async () => {
  app.git("branch", "old");
  app.commit({ ".gitattributes": "a.txt filter=save", "b.txt": "two", "c.txt": "two" });
  app.git("switch", "--quiet", "old");
  app.commit({ "b.txt": "one", "c.txt": "one" });
  // Git writes a.txt first.
  app.commit({ "a.txt": "other" });
  const saves = "printf mine > b.txt; printf one > c.txt";
  app.git("config", "--global", "filter.save.smudge", `${saves}; cat`);
  await gitCheckout({ path: app.path, ref: "main" });
  expect([app.read("a.txt"), app.read("b.txt"), app.read("c.txt")]).toEqual(["one", "mine", "two"]);
  expect(app.git("status", "--porcelain")).toBe("M b.txt");
});

test("no name of a ref reaches git as an option", async () => {
  const { path } = app;
  const name = "--output=stolen";
  const calls = [
    gitCheckout({ path, ref: name }),
    gitResolveRef({ path, ref: name }),
    gitParentCommit({ path, commitHash: name }),
    gitCommitExists({ path, commitHash: name }),
    gitLog({ path, ref: name }),
    gitInit({ path, branch: name }),
    gitRestoreVersion({ path, version: name, message: "", savedMessage: "" }),
  ];
  const refusal = { message: `Invalid git reference: "${name}"`, kind: "validation" };
  await Promise.all(calls.map((call) => expect(call).rejects.toMatchObject(refusal)));
  expect(await gitFileAtCommit({ path, filePath: "a.txt", commitHash: name })).toBeNull();
});

test("a checkout runs no program of a repository inside that only the new version names", async () => {
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  app.write({ "inner/a.md": "a", "inner/.gitattributes": "* filter=f" });
  inner("init", "--quiet");
  inner("add", "--all");
  inner("-c", "user.name=A", "-c", "user.email=a@example.com", "commit", "-qm", "A");
  app.git("switch", "--quiet", "--create", "other");
  app.commit();
  app.git("switch", "--quiet", "main");
  inner("config", "filter.f.clean", "touch ran; cat");
  app.write({ "inner/a.md": "b" });
  await gitCheckout({ path: app.path, ref: "other" });
  expect(existsSync(join(app.path, "inner/ran"))).toBe(false);
});
