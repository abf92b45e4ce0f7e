/*
 * Checks that a checkout, merge or rebase that breaks off while writing files leaves the folder as
 * it was. One test lets a required filter fail on a single file, the other moves away the
 * repository from which a blobless clone fetches. Both run real git and then ask it whether
 * anything differs.
 */
import { execFileSync } from "node:child_process";
import { renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitMerge, gitRebaseOntoRemote } from "./merges.ts";
import { gitCheckout } from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

/**
 * `album` is a file here and a folder on `theirs`, so the folder has to go again before the file
 * can come back.
 */
const app = temporaryRepository({ "page.txt": "one\n", "photo.raw": "mine\n", album: "album\n" });

test.each([
  ["checkout", () => gitCheckout({ path: app.path, ref: "theirs" })],
  ["merge", () => gitMerge({ path: app.path, branch: "theirs" })],
  ["rebase", () => gitRebaseOntoRemote({ path: app.path, upstream: "theirs" })],
])("a %s that can't get a large file leaves all files as they were", async (_, step) => {
  // Fails as Git LFS does without a connection.
  app.git("config", "--global", "filter.large.smudge", "grep -v theirs");
  app.git("config", "--global", "filter.large.clean", "cat");
  // Without this, git takes the unfiltered content when a filter fails, and the step would
  // succeed.
  app.git("config", "--global", "filter.large.required", "true");
  app.commit({ ".gitattributes": "*.raw filter=large\n" });
  app.git("checkout", "--quiet", "-b", "theirs");
  app.git("rm", "--quiet", "album");
  app.commit({ "album/new.txt": "new\n", "page.txt": "two\n", "photo.raw": "theirs\n" });
  app.git("config", "--global", "filter.large.smudge", "cat");
  app.git("checkout", "--quiet", "main");
  // `grep -v` exits with 1 when it prints no line: "theirs\n" fails, while "mine\n" passes and can
  // be written back.
  app.git("config", "--global", "filter.large.smudge", "grep -v theirs");
  // A commit that `theirs` lacks makes the two diverge, so the merge is no mere fast-forward and
  // the rebase has something to replay.
  const head = app.commit({ "mine.txt": "mine\n" });

  await expect(step()).rejects.toThrow("photo.raw: smudge filter large failed");
  // A rebase left unfinished would show a detached HEAD instead of the branch.
  expect(app.git("status", "--short", "--branch")).toBe("## main");
  expect(app.git("rev-parse", "HEAD")).toBe(head);
  expect(app.git("ls-files", "--deleted", "--others", "--modified")).toBe("");
});

test("a partial clone keeps its files when those of another version can't be fetched", async () => {
  app.commit({ "page.txt": "two\n", "new.txt": "new\n" });
  // A repository that doesn't allow filters sends all contents, and the clone would lack nothing.
  app.git("config", "uploadpack.allowFilter", "true");
  const path = join(app.home, "clone");
  // Git ignores `--filter` when it clones from a plain path, hence the file URL.
  app.git("clone", "--quiet", "--filter=blob:none", `file://${app.path}`, path);
  const status = () => execFileSync("git", ["status", "--short"], { cwd: path, encoding: "utf8" });

  renameSync(app.path, `${app.path} away`);
  // The clone has the commits and folders of `main~1` but not the "one\n" of `page.txt`, which git
  // tries to fetch only now.
  await expect(gitCheckout({ path, ref: "main~1" })).rejects.toThrow("promisor remote");
  expect(status()).toBe("");
});
