/*
 * Checks that a rewritten `pnpm-workspace.yaml` stops neither checkout, merge nor rebase when it
 * is the only change, and that its text goes to the stash. Each case first runs beside an edit
 * that the user does see, where git's refusal must stand, and then without it.
 */
import { expect, test } from "vitest";
import { gitMerge, gitRebaseOntoRemote } from "./merges.ts";
import { gitCheckout } from "./refs.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";
import { requireCleanWorktree } from "./working-tree.ts";

const policy = "pnpm-workspace.yaml";
const app = temporaryRepository({ "a.txt": "a" });

// For the merge, the base has no policy file, so the rewritten one is untracked; in the other
// cases it is a tracked file that was changed.
test.each([
  ["a checkout", { [policy]: "old" }, (path: string) => gitCheckout({ path, ref: "origin/other" })],
  ["a merge", {}, (path: string) => gitMerge({ path, branch: "origin/other" })],
  [
    "a rebase",
    { [policy]: "old" },
    (path: string) => gitRebaseOntoRemote({ path, branch: "other" }),
  ],
])("a change that the user is not shown does not block %s, and is kept", async (_, files, work) => {
  const base = app.commit(files);
  // This imitates a fetched branch without a remote. The reset then takes the commit off the
  // current branch, which is left one behind.
  app.git("update-ref", "refs/remotes/origin/other", app.commit({ [policy]: "theirs" }));
  app.git("reset", "--hard", base);
  app.write({ [policy]: "rewritten", "a.txt": "edited" });
  await expect(work(app.path)).rejects.toThrow(/Failed to|would be overwritten/);
  expect(app.read(policy)).toBe("rewritten");

  app.write({ "a.txt": "a" });
  await requireCleanWorktree(app.path, "the work");
  await work(app.path);
  expect(app.read(policy)).toBe("theirs");
  expect(app.git("stash", "show", "--include-untracked", "--patch")).toContain("+rewritten");
});
