/*
 * Checks against a real repository which files `gitListUnchanged` reports, and that it touches
 * `.git` only while git has file times to learn.
 */
import { utimesSync, watch } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { gitListUnchanged } from "./contents.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({ "a.txt": "one\n", "b.txt": "two\n" });

test("the unchanged files are listed without a lock that the user's own git could meet", async () => {
  const { path } = app;
  app.write({ "b.txt": "too\n" });
  const list = async () => [...(await gitListUnchanged({ path })).keys()];
  const seen: (string | null)[] = [];
  const watcher = watch(join(path, ".git"), (_event, name) => seen.push(name));
  onTestFinished(() => watcher.close());

  // A time that the index does not know makes git compare the contents and store the new time.
  utimesSync(join(path, "a.txt"), 1e9, 1e9);
  expect(await list()).toEqual(["a.txt"]);
  // It has learned the new time.
  await vi.waitFor(() => expect(seen).toContain("index"));
  expect(app.git("diff-files", "--name-only")).toBe("b.txt");
  // Events arrive late: those of the first run must be in before the list is emptied.
  await wait(100);
  seen.length = 0;
  expect(await list()).toEqual(["a.txt"]);
  // Without this pause, an empty list would prove nothing.
  await wait(100);
  expect(seen).toEqual([]);
});

// The filter stores "key" as "xrl", which is equally long, so sizes cannot tell them apart.
test("a file is not as the repository holds it where a filter changes that", async () => {
  const { path } = app;
  app.git("config", "--global", "filter.turned.clean", "tr a-z n-za-m");
  app.commit({ ".gitattributes": "a.txt filter=turned", "a.txt": "key\n" });
  expect([...(await gitListUnchanged({ path })).keys()]).toEqual([".gitattributes", "b.txt"]);
});
