/*
 * Checks that `runGit` gives up with a telling error where git would hang, on a pipe or a costly
 * ignore pattern, yet lets a slow hook finish. Real git processes run in a temporary repository,
 * while `runWatched` drives the faked intervals by hand.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { commitFirst, startRepository } from "#testing/repository.ts";
import { runGit } from "./run.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({ "a.txt": "a" });

beforeEach(() => {
  // Only intervals are faked: `wait` needs real time to pass, or the loop in `runWatched` would
  // not go on.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
});

/** Runs git while the looks at it, which are seconds apart, follow each other at once. */
async function runWatched(...args: string[]) {
  const run = runGit(args, app.path, { withHooks: true });
  // Both outcomes become true, so a failure ends the loop too and reaches the caller through
  // `run`.
  const end = run.then(
    () => true,
    () => true,
  );
  // Each round gives git 100 real milliseconds, then fires the next interval.
  while (!(await Promise.race([end, wait(100, false)]))) vi.advanceTimersToNextTimer();
  return run;
}

test.each([".gitignore", ".git/HEAD", "inner/.gitignore"])(
  "git does not wait for a pipe in the place of %s",
  async (path) => {
    app.write({ "inner/a.txt": "a" });
    startRepository(join(app.path, "inner"));
    commitFirst(join(app.path, "inner"));
    app.git("-c", "advice.addEmbeddedRepo=false", "add", "inner");
    const pipe = join(app.path, path);
    // `mkfifo` fails where a file exists, and `force` allows for one that does not.
    rmSync(pipe, { force: true });
    execFileSync("mkfifo", [pipe]);
    await expect(runWatched("status")).rejects.toThrow("a pipe or a device is in the place");
  },
);

/**
 * Matches git 2.0 to 2.40.
 */
const hasSlowPatterns = /version 2\.([0-3]\d|40)\./.test(
  execFileSync("git", ["version"], { encoding: "utf8" }),
);

test.runIf(process.platform === "linux" && hasSlowPatterns)(
  "git does not compare names with a pattern for ever",
  async () => {
    // Twelve `**` can be spread over forty nested folders in very many ways, and none matches, as
    // the file is not named `b`.
    app.write({ ".gitignore": `${"a/**/".repeat(12)}b`, [`${"a/".repeat(40)}a.txt`]: "a" });
    await expect(runWatched("status")).rejects.toThrow('a line with many "**"');
    // Windows ask again and again.
    await expect(runGit(["status"], app.path)).rejects.toThrow('a line with many "**"');
    app.write({ ".gitignore": "" });
    expect(await runGit(["status"], app.path)).toMatchObject({ exitCode: 0 });
  },
);

test("git may wait for a hook", async () => {
  // Two seconds leave time for about twenty rounds of the loop in `runWatched`.
  app.write({ ".git/hooks/pre-commit": "#!/bin/sh\nsleep 2" });
  chmodSync(join(app.path, ".git/hooks/pre-commit"), 0o755);
  const commit = await runWatched("commit", "--allow-empty", "-m", "Slow");
  expect(commit).toMatchObject({ exitCode: 0 });
});
