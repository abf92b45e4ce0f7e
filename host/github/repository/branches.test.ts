/*
 * Tries the branch functions on real git repositories that the test host sets up. Covered are the
 * rules for names, the branch that the app's record remembers, the refusals of a switch and their
 * order, and branches that exist only as refs of the remote. The steps within a test build on each
 * other, so their order matters.
 */
import { expect, test } from "vitest";
import { loadApp } from "#host/apps/app-records.ts";
import { beginStream } from "#host/chat/turns/running-streams.ts";
import { startTestHost } from "#testing/host.ts";
import * as branches from "./branches.ts";

const host = startTestHost();

// The 256 characters are one too many. "-D" consists of allowed characters and is refused only by
// the last rule, for its leading hyphen.
test.each([
  ["", "between 1 and 255"],
  ["x".repeat(256), "between 1 and 255"],
  ["a..b", "invalid characters"],
  ["my branch", "invalid characters"],
  ...["-D", "/a", "HEAD", "a.", "a/", "a.lock"].map((name) => [name, "Invalid branch name"]),
])("refuses the branch name %#", (name, message) => {
  expect(() => branches.validateBranchName(name)).toThrow(message);
});

// Renaming the current branch changes the record to "login"; renaming "main", which is not checked
// out by then, leaves it alone.
test("the app remembers the branch that is checked out", async () => {
  const app = host.addApp();
  await branches.createAppBranch(app.id, "feature/login");
  await branches.switchAppBranch(app.id, "feature/login");
  await branches.renameAppBranch(app.id, "feature/login", "login");
  await branches.renameAppBranch(app.id, "main", "trunk");
  expect(loadApp(app.id)).toMatchObject({ githubBranch: "login", githubRepo: null });

  const switching = () => branches.switchAppBranch(app.id, "trunk");
  const answer = beginStream(host.addChat(app.id));
  answer.startedInAppId = app.id;
  await expect(switching()).rejects.toThrow("while an answer is being written");
  // The answer has to end first, or its refusal would hide the one for the edited file.
  answer.finish();
  app.write({ "README.md": "edited" });
  await expect(switching()).rejects.toMatchObject({ code: "UNCOMMITTED_CHANGES" });
  // The edit is still there, so this also shows that an unfinished merge is reported before a
  // dirty tree.
  app.write({ ".git/MERGE_HEAD": app.git("rev-parse", "HEAD") });
  await expect(switching()).rejects.toMatchObject({ code: "MERGE_IN_PROGRESS" });
});

test("a branch that only the remote has can be all but deleted", async () => {
  const app = host.addApp();
  // Makes a commit on top of HEAD with the same files and moves no branch; the next line lets it
  // pass for a fetched one, without a network.
  const theirs = app.git("commit-tree", "-p", "HEAD", "-m", "Theirs", "HEAD^{tree}");
  app.git("update-ref", "refs/remotes/origin/theirs", theirs);

  await expect(branches.deleteAppBranch(app.id, "theirs")).rejects.toThrow(
    "only exists on the remote",
  );
  // A branch that is nowhere counts as deleted already, so this must not throw.
  await branches.deleteAppBranch(app.id, "nowhere");
  await branches.createAppBranch(app.id, "ours", "theirs");
  expect(app.git("rev-parse", "ours")).toBe(theirs);
  // The commit's parent is the tip of main, so the merge can fast-forward and main ends at that
  // very commit.
  await branches.mergeAppBranch(app.id, "theirs");
  expect(app.git("rev-parse", "main")).toBe(theirs);
  await branches.switchAppBranch(app.id, "theirs");
  expect(app.git("branch", "--show-current")).toBe("theirs");
});

test("a switch tells the user where other code uses what the app's server has stored", async () => {
  // Git ignores .data, so the stored file stays out of both commits and the tree counts as clean
  // when the switch begins.
  const app = host.addApp({ ".gitignore": ".data\n", "server.ts": 'read(".data/orders.json")' });
  app.git("branch", "older");
  app.write({ "server.ts": 'read(".data/orders.json").list', ".data/orders.json": "{}" });
  app.git("commit", "-qam", "Change");
  expect(await branches.switchAppBranch(app.id, "older")).toContain("A copy is in");
});
