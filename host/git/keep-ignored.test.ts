/*
 * Runs real Git steps that swap a branch's ignore rules for others, and checks that files ignored
 * before stay out of the status while really new ones show up. Each test creates the branch
 * "theirs" with "checkout -b", which fails if it exists, so every test needs a fresh repository.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { gitMerge, gitRebaseOntoRemote } from "./merges.ts";
import { gitLeaveVersion } from "./older-version.ts";
import { gitCheckout } from "./refs.ts";
import { keptFiles } from "./test-support/kept-files.ts";
import { temporaryRepository } from "./test-support/test-repository.ts";

const app = temporaryRepository({ "a.txt": "one", ".gitignore": "customers.csv\n" });
const kept = keptFiles(app);

// The steps are functions because the branches they name exist only once the test body has run.
test.each([
  ["a switch", () => gitCheckout({ path: app.path, ref: "theirs" })],
  ["a return", () => gitLeaveVersion({ path: app.path, ref: "theirs", keepFiles: kept.keep })],
  ["a merge", () => gitMerge({ path: app.path, branch: "theirs" })],
  ["a merge with conflicts", () => gitMerge({ path: app.path, branch: "conflicting" })],
  ["a rebase", () => gitRebaseOntoRemote({ path: app.path, upstream: "theirs" })],
])("%s to other rules takes no private file into the next version", async (_, step) => {
  app.git("checkout", "--quiet", "-b", "theirs");
  app.commit({ ".gitignore": "" });
  app.git("checkout", "--quiet", "-b", "conflicting");
  // This branch builds on "theirs", so it has the emptied rules as well, and its a.txt clashes
  // with the one main commits next.
  app.commit({ "a.txt": "theirs" });
  app.git("checkout", "--quiet", "main");
  app.commit({ "a.txt": "ours" });
  app.write({ "customers.csv": "Ali" });

  // A step may succeed or stop at a conflict; any other error fails the test.
  await step().catch((error: unknown) => expect(String(error)).toContain("conflict"));
  // The empty rules show that the step did replace them, even where it ended in a conflict.
  expect([app.read(".gitignore"), app.read("customers.csv")]).toEqual(["", "Ali"]);
  expect(app.git("status", "--porcelain", "--untracked-files")).not.toContain("customers.csv");
});

test("new files go into a folder of the other branch, and its own rules count again on the first", async () => {
  app.commit({ ".gitignore": "docs/\nexports/\n" });
  app.git("checkout", "--quiet", "-b", "theirs");
  app.commit({ ".gitignore": "", "docs/guide.md": "" });
  app.git("checkout", "--quiet", "main");
  app.write({ "docs/draft.md": "", "exports/july.csv": "Ali" });

  await gitCheckout({ path: app.path, ref: "theirs" });
  app.write({ "docs/new.md": "", "exports/august.csv": "Eva" });
  // This branch has a file in docs, so only the draft there is hidden by name and a new file
  // shows. It has none in exports, so that folder is hidden whole, with august.csv in it.
  expect(app.git("status", "--porcelain", "--untracked-files")).toBe("?? docs/new.md");
  // A program may write its export anew.
  app.git("branch", "ours");
  // With the folder gone during the next switch, its rule must outlive a moment in which it
  // matches nothing.
  rmSync(join(app.path, "exports"), { recursive: true });
  await gitCheckout({ path: app.path, ref: "ours" });
  app.write({ "exports/august.csv": "Eva" });
  expect(app.git("status", "--porcelain", "--untracked-files")).toBe("?? docs/new.md");
  await gitCheckout({ path: app.path, ref: "main" });
  // Main ignores exports itself, so the switch back dropped the local rule. Once main's rule is
  // taken out, the folder has to appear.
  app.write({ ".gitignore": "docs/\n" });
  expect(app.git("status", "--porcelain")).toContain("?? exports/");
});

// 1000 files in one folder exceed the 500 that get a rule each. 5001 folders with one file each
// make 5001 rules, over the limit of 5000, so a single rule spans the folders.
test.each([
  [1000, (n: number) => `uploads/${n}.png`, "/uploads/*.png"],
  [5001, (n: number) => `uploads/${n}/photo.png`, "/uploads/**/*.png"],
])("%i uploads need one rule", async (length, nameOf, rule) => {
  app.commit({ ".gitignore": "*.png\n", "uploads/.gitkeep": "" });
  app.git("checkout", "--quiet", "-b", "theirs");
  app.commit({ ".gitignore": "" });
  app.git("checkout", "--quiet", "main");
  app.write(Object.fromEntries(Array.from({ length }, (_, n) => [nameOf(n), ""])));
  // The return to main drops the rule, so the last switch has to work it out again.
  for (const ref of ["theirs", "main", "theirs"]) await gitCheckout({ path: app.path, ref });
  expect(app.git("status", "--porcelain")).toBe("");
  // Between the block's title and its closing line stands this one rule and nothing else.
  expect(app.read(".git/info/exclude")).toContain(`:\n${rule}\n#`);
});
