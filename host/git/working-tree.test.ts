import { cpSync, existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import {
  gitCommit,
  gitDiscardAll,
  gitHasStagedChanges,
  gitIsClean,
  gitIsPathClean,
  gitReadIndexEntries,
  gitRemoveFile,
  gitRestoreIndexEntries,
  gitRevertToCommit,
  gitStageAll,
  gitStageFile,
  gitUnstageFile,
} from "./working-tree.ts";
import { gitSaveSnapshot } from "./snapshots.ts";
import { listUncommittedFiles } from "./uncommitted.ts";
import { leavingFilesAlone } from "./untouched-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({
  ".gitignore": "*.log\n",
  "app/[id].tsx": "page",
  "app/i.tsx": "other page",
  "a.txt": "one\n",
});
const staged = () => app.git("diff", "--cached", "--name-only").split("\n").filter(Boolean);

test("one file is staged, unstaged and removed, never those that its name would match", async () => {
  const { path } = app;
  const filepath = "app/[id].tsx";
  app.write({ [filepath]: "new", "app/i.tsx": "new", "debug.log": "x" });
  await gitStageFile({ path, filepath: "app\\[id].tsx" });
  await gitStageFile({ path, filepath: "debug.log" });
  expect(staged()).toEqual([filepath]);
  await gitUnstageFile({ path, filepath });
  expect(await gitHasStagedChanges({ path })).toBe(false);
  await gitRemoveFile({ path, filepath });
  expect(staged()).toEqual([filepath]);
  expect(existsSync(join(path, "app/i.tsx"))).toBe(true);
  await expect(gitStageFile({ path, filepath: "missing.ts" })).rejects.toMatchObject({
    message: expect.stringMatching(/^Failed to stage file 'missing.ts'. fatal: /),
    kind: "external",
  });
});

test("commits carry the system's name and the user's address", async () => {
  const { path } = app;
  const lastCommit = () => app.git("log", "-1", "--format=%an <%ce> %s");
  vi.stubEnv("MORVINT_COMMIT_EMAIL", "studio@example.com");
  app.write({ "a.txt": "two\n", "b.txt": "new\n" });
  await gitStageAll({ path });
  const hash = await gitCommit({ path, message: "-only a", paths: ["a.txt"] });
  expect(hash).toBe(app.git("rev-parse", "HEAD"));
  expect(lastCommit()).toBe("Velkrin Studio <studio@example.com> -only a");
  expect(staged()).toEqual(["b.txt"]);

  writeSettings({ githubUser: { email: "ada@example.com" } });
  await gitCommit({ path, message: "Both", amend: true });
  expect(lastCommit()).toBe("Velkrin Studio <ada@example.com> Both");
  expect(await gitIsClean({ path })).toBe(true);
  await expect(gitCommit({ path, message: "Nothing" })).rejects.toThrow(
    "Failed to create commit. ",
  );
});

test("a temporary change leaves the index as it was, a conflict included", async () => {
  const { path } = app;
  const filepath = "a.txt";
  app.git("switch", "-c", "other", "-q");
  app.commit({ [filepath]: "theirs\n" });
  app.git("switch", "main", "-q");
  app.commit({ [filepath]: "ours\n" });
  expect(() => app.git("merge", "other")).toThrow("Command failed");

  const entries = await gitReadIndexEntries({ path, filepath });
  expect(entries.map(({ stage }) => stage)).toEqual([1, 2, 3]);
  await gitStageFile({ path, filepath });
  await gitRestoreIndexEntries({ path, filepath, entries });
  expect(await gitReadIndexEntries({ path, filepath })).toEqual(entries);
  expect(await gitIsPathClean({ path, filepath })).toBe(false);
  expect(await gitIsPathClean({ path, filepath: "app" })).toBe(true);
});

test("discarding changes spares media and plans, staged or not", async () => {
  const kept = [".morvint/media/a.png", ".velkrinStudio/a.md", ".velkrinStudio/plans/b.md"];
  app.write({ "a.txt": "two\n", "new/b.txt": "x", "staged.txt": "x", "debug.log": "x" });
  app.write(Object.fromEntries(kept.map((file) => [file, "mine"])));
  app.git("add", "staged.txt", kept[0]!, kept[1]!);
  await gitDiscardAll({ path: app.path });
  expect(app.read("a.txt")).toBe("one\n");
  const untracked = app.git("status", "--porcelain", "--untracked-files=all");
  expect(untracked).toBe(kept.map((file) => `?? ${file}`).join("\n"));
  expect(app.read("debug.log")).toBe("x");
});

test("discarding changes also resets a repository inside of the app", async () => {
  const inner = (...args: string[]) => app.git("-C", "inner", ...args);
  const first = app.git("rev-parse", "HEAD");
  const recorded = app.commit();
  app.git("clone", "--quiet", ".", "inner");
  app.commit();
  inner("checkout", "--quiet", first);
  await gitDiscardAll({ path: app.path });
  expect([app.git("status", "--porcelain"), inner("rev-parse", "HEAD")]).toEqual(["", recorded]);
});

test("the files of a new repository inside of the app are in its versions", async () => {
  const { path } = app;
  const first = app.git("rev-parse", "HEAD");
  for (const folder of ["new [1]", "new [1]/inner", "nothing"]) app.git("init", "--quiet", folder);
  const files = { "new [1]/a.txt": "a", "new [1]/inner/b.txt": "b", "a.txt": "two\n" };
  app.write({ ...files, "new [1]/run.log": "x", "nothing/run.log": "x" });
  const names = Object.keys(files).toSorted();
  const listed = async () => (await listUncommittedFiles({ path })).map((file) => file.path);
  expect((await listed()).toSorted()).toEqual(names);
  await gitDiscardAll({ path });
  expect([await listed(), app.read("new [1]/run.log")]).toEqual([[], "x"]);
  app.write(files);
  const snapshot = await gitSaveSnapshot({ path, name: "a" });
  await gitStageAll({ path });
  expect(staged().toSorted()).toEqual(names);
  const version = await gitCommit({ path, message: "All" });
  expect(app.git("diff", snapshot, version)).toBe("");

  for (const [targetHash, count] of [
    [first, 1],
    [version, 3],
  ] as const) {
    expect(await gitRevertToCommit({ path, targetHash })).toBe(true);
    await gitCommit({ path, message: "Restored" });
    expect(names.filter((name) => existsSync(join(path, name))).length).toBe(count);
    expect(await listed()).toEqual([]);
  }
});

test("a repository whose commits git cannot name here stays out of the versions", async () => {
  const { path } = app;
  app.git("init", "--quiet", "--object-format=sha256", "inner");
  app.write({ "a.txt": "two\n", "inner/b.txt": "b" });
  app.git("-C", "inner", "add", "--all");
  app.git(
    "-C",
    "inner",
    "-c",
    "user.name=A",
    "-c",
    "user.email=a@example.com",
    "commit",
    "-qm",
    "B",
  );
  await gitStageAll({ path });
  expect(staged()).toEqual(["a.txt"]);
  await gitCommit({ path, message: "Two" });
  expect(await gitIsClean({ path })).toBe(true);
  await gitDiscardAll({ path });
  expect(app.read("inner/b.txt")).toBe("b");
});

test("an earlier commit comes back as a change upon the current one", async () => {
  const { path } = app;
  const first = app.git("rev-parse", "HEAD");
  const head = app.commit({ "a.txt": "two\n", "b.txt": "new\n" });
  const steps: string[] = [];
  const revert = (targetHash: string) =>
    gitRevertToCommit({
      path,
      targetHash,
      onProgress: ({ nextStep }) => void steps.push(nextStep),
    });

  app.git("config", "--global", "status.showUntrackedFiles", "no");
  app.write({ "c.txt": "mine" });
  await expect(revert(first)).rejects.toMatchObject({ kind: "conflict" });
  app.git("clean", "-fdq");
  app.write({ ".velkrinStudio/plans/a.md": "plan" });
  expect(await revert(head)).toBe(false);
  expect(steps).toEqual([]);

  expect(await revert(first)).toBe(true);
  expect(steps).toEqual(["hard-reset", "soft-reset"]);
  expect(app.git("rev-parse", "HEAD")).toBe(head);
  expect(staged()).toEqual(["a.txt", "b.txt"]);
  expect(app.read("a.txt")).toBe("one\n");
  expect(app.read(".velkrinStudio/plans/a.md")).toBe("plan");
});

test("a commit of the user's runs his hooks with their own patterns, and no file monitor", async () => {
  const script = (name: string, text: string) =>
    writeFileSync(join(app.path, ".git", name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  script(
    "hooks/pre-commit",
    `test -z "$(git -c core.fsmonitor= diff --cached --name-only -- '*.txt')"`,
  );
  script("monitor", "touch .git/monitor-ran");
  app.git("config", "core.fsmonitor", ".git/monitor");
  app.write({ "a.txt": "two\n" });
  await gitStageAll({ path: app.path });
  const commit = { path: app.path, message: "Two", paths: ["a.txt"] };
  await expect(gitCommit({ ...commit, byUser: true })).rejects.toThrow();
  expect(existsSync(join(app.path, ".git", "monitor-ran"))).toBe(false);

  // Not for a version of ours, which no rule and no missing key may prevent.
  app.git("config", "commit.gpgSign", "true");
  app.git("config", "user.signingKey", "lost");
  expect(await gitCommit(commit)).toBe(app.git("rev-parse", "HEAD"));
});

test("what is changed in a file shows, though the host was killed during an abort", async () => {
  const killed = `${app.path}-killed`;
  app.write({ "a.txt": "mine\n" });
  await leavingFilesAlone({ path: app.path, files: ["a.txt"], ref: "HEAD" }, async () =>
    cpSync(app.path, killed, { recursive: true }),
  );
  expect(app.git("-C", killed, "status", "--porcelain")).toBe("");
  expect(await gitIsClean({ path: killed })).toBe(false);
  expect([
    app.git("-C", killed, "ls-files", "-t", "a.txt"),
    app.git("status", "--porcelain"),
  ]).toEqual(["H a.txt", "M a.txt"]);
});
