/*
 * Runs the git service against a real repository, from turning a folder into one to committing
 * changes and removals. User settings that would change or break commits are set on purpose, and
 * plain git commands then check what was really stored and staged.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { gitService } from "./git-service.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository();

test("a folder becomes a repository whose first commit holds everything", async () => {
  const { path } = app;
  app.write({ "src/a.ts": "a", ".gitattributes": "*.png binary\n" });
  // With this variable git would create a SHA-256 repository, whose hashes have 64 digits; the 40
  // expected below mean SHA-1.
  vi.stubEnv("GIT_DEFAULT_HASH", "sha256");
  app.git("config", "--global", "commit.gpgSign", "true");
  const commitHash = await gitService.initRepoWithInitialCommit({ path });
  expect(commitHash).toHaveLength(40);
  expect(app.git("log", "--format=%H %s %D")).toBe(
    `${commitHash} Init Morvint Studio app HEAD -> main`,
  );
  expect(app.git("ls-files").split("\n")).toEqual([".gitattributes", "src/a.ts"]);
  expect(app.read(".gitattributes")).toBe("*.png binary\n");

  // Writes the same content again, so there is nothing to commit: one method answers null, the
  // other throws with git's own output.
  app.write({ "src/a.ts": "a" });
  const message = "Apply template";
  expect(await gitService.stageAllAndCommitIfChanged({ path, message })).toBeNull();
  await expect(gitService.stageAllAndCommit({ path, message })).rejects.toMatchObject({
    message: expect.stringMatching(/^Failed to create commit. On branch main/),
  });
  app.write({ "src/a.ts": "b" });
  expect(await gitService.stageAllAndCommitIfChanged({ path, message })).toBe(
    app.git("rev-parse", "HEAD"),
  );
});

test("a removed file is committed alone, and what went wrong is told", async () => {
  const { path } = app;
  app.write({ "a.ts": "a", "b.ts": "b" });
  await gitService.initRepoWithInitialCommit({ path });
  app.write({ "b.ts": "changed", "c.ts": "new" });
  // This staged change must neither slip into the commit that deletes `a.ts` nor lose its place in
  // the index.
  await gitService.stageFile({ path, filepath: "b.ts" });
  const remove = (filepath: string) =>
    gitService.removeFileAndCommit({ path, filepath, message: `delete ${filepath}` });

  expect(await remove("a.ts")).toEqual({
    commitHash: app.git("rev-parse", "HEAD"),
    uncommittedReason: null,
  });
  expect(app.git("show", "--name-only", "--format=%s")).toBe("delete a.ts\n\na.ts");
  expect(app.git("diff", "--cached", "--name-only")).toBe("b.ts");

  // Git has no copy of an untracked file and could not bring it back, so it must stay on the disk.
  expect(await remove("c.ts")).toEqual({ commitHash: null, uncommittedReason: "untracked" });
  expect(existsSync(join(path, "c.ts"))).toBe(true);
  // Git rejects this cleanup mode, which makes the commit itself fail. The removal of `b.ts` is
  // staged by then and stays so.
  app.git("config", "commit.cleanup", "unknown");
  expect(await remove("b.ts")).toEqual({ commitHash: null, uncommittedReason: "commit-failed" });
  expect(app.git("diff", "--cached", "--name-status")).toBe("D\tb.ts");
});
