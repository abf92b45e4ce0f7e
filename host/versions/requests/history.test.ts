/*
 * Sends the requests for versions, branches, changes, commits and discards through a window of a
 * test host, and checks them against real git repositories. Each test adds an app of its own,
 * while the host and its window are shared. Many of the later tests first bring git into an
 * unfinished state, such as a merge, a rebase or a cherry-pick, and then look at what a commit or
 * a discard makes of it. They often compare git's own output, since an answer alone would not show
 * what became of the index or the branch.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { updateApp } from "#host/apps/app-records.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { versionContracts as contracts } from "#bridge/contracts/version.ts";
import { fileVersionOf } from "#host/apps/files/save-file.ts";
import { ownAuthor } from "#host/git/commit-author.ts";
import { startTestHost } from "#testing/host.ts";
import { startRepository } from "#testing/repository.ts";
import { commit, readCodeReturn } from "../test-support/test-preview.ts";

const host = startTestHost();
const { window } = host;

test("lists versions with what the user noted, and changes one field at a time", async () => {
  const app = host.addApp();
  const appId = app.id;
  const versionId = commit(app, { "a.txt": "a" }, "Second\n\nWith a body");
  await window.request(contracts.setVersionFavorite, { appId, versionId, isFavorite: true });
  await window.request(contracts.setVersionNote, { appId, versionId, note: " works " });

  // The newest version comes first, and the note has lost the spaces around it.
  expect(await window.request(contracts.listVersions, { appId })).toMatchObject([
    { oid: versionId, message: "Second\n\nWith a body\n", isFavorite: true, note: "works" },
    { message: "First\n", isFavorite: false, note: null },
  ]);
  // A note of nothing but spaces counts as none. The favorite mark must survive that, as the two
  // fields are changed separately.
  const cleared = await window.request(contracts.setVersionNote, { appId, versionId, note: " " });
  expect(cleared).toEqual({ oid: versionId, isFavorite: true, note: null });
  // Forty hex digits have the form of a full hash, so the refusal is about a version that does not
  // exist and not about a malformed id.
  const unknown = { appId, versionId: "f".repeat(40), note: "x" };
  await expect(window.request(contracts.setVersionNote, unknown)).rejects.toThrow(
    "Version not found",
  );
});

test("a word without end in a message, as in a stranger's project, does not reach the window whole", async () => {
  const app = host.addApp();
  // One word of 100,000 characters on a single line offers no space or line end at which it could
  // be cut.
  commit(app, { "a.txt": "a" }, "w".repeat(100_000));
  const [version] = await window.request(contracts.listVersions, { appId: app.id });
  expect(version?.message.length).toBeLessThan(10_000);
});

test("an app without a repository has no versions and no branch", async () => {
  const { id: appId, folder } = host.addApp();
  rmSync(join(folder, ".git"), { recursive: true });

  expect(await window.request(contracts.listVersions, { appId })).toEqual([]);
  // toEqual would fail if isDetached were true here: that is kept for a repository whose HEAD is
  // on no branch.
  expect(await window.request(contracts.getCurrentBranch, { appId })).toEqual({
    branch: "<no-branch>",
    hasMain: false,
  });
  const changes = window.request(contracts.getVersionChanges, { appId, versionId: "abcd" });
  await expect(changes).rejects.toThrow("Not a git repository");
});

test("tells whether there is a main branch to return to, also only on the server", async () => {
  const app = host.addApp({ "a.txt": "1" });
  const current = () => window.request(contracts.getCurrentBranch, { appId: app.id });
  app.git("checkout", "-qb", "feature");
  expect(await current()).toEqual({ branch: "feature", hasMain: true });
  app.git("branch", "-qD", "main");
  expect(await current()).toEqual({ branch: "feature", hasMain: false });
  // Writing the remote-tracking ref directly has the same effect as a fetch, without a server.
  app.git("update-ref", "refs/remotes/origin/main", "HEAD");
  expect(await current()).toEqual({ branch: "feature", hasMain: true });
  // That one can be renamed to "main", as long as there is none here.
  app.git("checkout", "-qb", "master");
  expect(await current()).toEqual({ branch: "master", hasMain: false });
  app.git("branch", "main");
  expect(await current()).toEqual({ branch: "master", hasMain: true });
});

test("what other programs do to a project refreshes what windows show of it", async () => {
  const app = host.addApp();
  const refreshed = async () => {
    // The epoch is read before the request, so that the second call returns just what was
    // invalidated in between.
    const { currentEpoch } = queryInvalidationBus.synchronize();
    await window.request(gitContracts.getUncommittedFiles, { appId: app.id });
    const { invalidations } = queryInvalidationBus.synchronize(currentEpoch);
    return (invalidations ?? []).flatMap(({ scopes }) => scopes.map(({ family }) => family));
  };
  expect(await refreshed()).toEqual([]);
  app.write({ "a.txt": "one" });
  expect(await refreshed()).toEqual(["app", "uncommitted-files"]);
  // The file was uncommitted before, too, so the list of names is the same as last time. The new
  // content has to be noticed.
  app.write({ "a.txt": "two" });
  expect(await refreshed()).toEqual(["app", "uncommitted-files"]);
  expect(await refreshed()).toEqual([]);
  // An empty commit leaves the files as they are, so it is the new commit by itself that refreshes
  // the versions.
  app.git("commit", "--quiet", "--allow-empty", "-m", "Second");
  expect(await refreshed()).toContain("versions");
});

test("returns both texts of each changed file, but no binary or huge ones", async () => {
  const app = host.addApp({ "edit.txt": "é\n\nold\n", "gone.txt": "bye" });
  app.git("rm", "-q", "gone.txt");
  // The huge file has 1,000,000 characters but 1,000,001 bytes, since é takes two in UTF-8, which
  // tells a limit in bytes from one in characters. The NUL makes git take the image for a binary.
  const versionId = commit(app, {
    "edit.txt": "😀 new",
    "empty.txt": "",
    "huge.txt": `${"x".repeat(999_999)}é`,
    "image.png": "PNG\0",
  });

  // Eight digits of the hash are enough to name the version.
  const changes = await window.request(contracts.getVersionChanges, {
    appId: app.id,
    versionId: versionId.slice(0, 8),
  });
  expect(
    changes.map(({ path, type, oldContent, newContent }) => [path, type, oldContent, newContent]),
  ).toEqual([
    ["edit.txt", "modified", "é\n\nold\n", "😀 new"],
    ["empty.txt", "added", "", ""],
    ["gone.txt", "deleted", "bye", ""],
    ["huge.txt", "added", "", "<file too large to display>"],
    ["image.png", "added", "", "<binary file not shown>"],
  ]);
});

test("shows only real changes of a text in an old encoding", async () => {
  const app = host.addApp();
  const file = join(app.folder, "preise.csv");
  // In latin1 an ö is the single byte F6, which is not valid UTF-8. Read as UTF-8, the names would
  // come out damaged.
  writeFileSync(file, "Brötchen;1\nHörnchen;2\n", "latin1");
  const versionId = commit(app, {}, "Second");
  // Only one digit differs from the committed file, so the umlauts must read the same on both
  // sides of the comparison.
  writeFileSync(file, "Brötchen;1\nHörnchen;3\n", "latin1");

  const [added] = await window.request(contracts.getVersionChanges, { appId: app.id, versionId });
  expect(added?.newContent).toBe("Brötchen;1\nHörnchen;2\n");
  const request = { appId: app.id, filePath: "preise.csv" };
  expect(await window.request(gitContracts.getUncommittedFileDiff, request)).toMatchObject({
    oldContent: "Brötchen;1\nHörnchen;2\n",
    newContent: "Brötchen;1\nHörnchen;3\n",
  });
});

test("compares a renamed file with its old text, and refuses a path outside the app", async () => {
  const text = "one\ntwo\nthree\n";
  const app = host.addApp({ "old.txt": text, "picture.png": "\0first" });
  app.write({ "picture.png": "\0second" });
  // This stages the rename, while the added line below stays unstaged. The comparison has to span
  // both: the old text is that of old.txt in the last commit, the new one is what is on disk.
  app.git("mv", "old.txt", "new.txt");
  app.write({ "new.txt": `${text}four\n` });
  const diffOf = (filePath: string) =>
    window.request(gitContracts.getUncommittedFileDiff, { appId: app.id, filePath });

  expect(await diffOf("new.txt")).toEqual({
    path: "new.txt",
    oldContent: text,
    newContent: `${text}four\n`,
  });
  const notShown = "<binary file not shown>";
  expect(await diffOf("picture.png")).toMatchObject({ oldContent: notShown, newContent: notShown });
  // The test has made no such folder: the slash at the end is enough to get this notice.
  expect((await diffOf("packages/")).newContent).toBe("<files of new folder not shown>");
  await expect(diffOf("../secret")).rejects.toThrow("Invalid file path");
});

test("commits and discards everything but attachments and plans, and neither during a merge with GitHub", async () => {
  const app = host.addApp();
  const appId = app.id;
  const plan = ".velkrinStudio/plans/a.md";
  app.write({ [plan]: "plan", "junk.txt": "x" });
  await window.request(gitContracts.discardChanges, {
    appId,
    files: await window.request(gitContracts.getUncommittedFiles, { appId }),
  });
  // The format appends three zeros to the seconds of the commit, which makes milliseconds:
  // 1700000000 becomes 1700000000000. Another 1000 gives the start of the next second, so that the
  // commit itself does not count as later than this time.
  const since = Number(app.git("log", "-1", "--format=%at000")) + 1000;
  expect(readCodeReturn(window)).toMatchObject({ since, isRedo: false });
  expect([plan, "junk.txt"].map((file) => existsSync(join(app.folder, file)))).toEqual([
    true,
    false,
  ]);

  app.write({ "kept.txt": "x" });
  const hash = await window.request(gitContracts.commitChanges, { appId, message: "Keep" });
  // The plan is still in the folder, but the commit has left it out.
  expect(app.git("ls-tree", "-r", "--name-only", hash)).toBe("README.md\nkept.txt");

  // The commit before this one has no kept.txt, so both branches add the file with different
  // texts, and the cherry-pick has to conflict.
  app.git("switch", "--quiet", "--create", "other", "HEAD~1");
  app.write({ "kept.txt": "theirs" });
  app.git("add", "kept.txt");
  app.git("commit", "--quiet", "-m", "Theirs");
  app.git("switch", "--quiet", "-");
  expect(() => app.git("cherry-pick", "other")).toThrow();
  const change = { appId, message: "Pick" };
  // The file still holds git's markers, so the refusal names it. The same request goes through
  // once the text is resolved.
  await expect(window.request(gitContracts.commitChanges, change)).rejects.toThrow("kept.txt");
  app.write({ "kept.txt": "both" });
  await window.request(gitContracts.commitChanges, change);

  // This file is what marks a merge as unfinished. Together with the linked repository set below,
  // it gets a discard refused, even one with an empty list.
  app.write({ ".git/MERGE_HEAD": hash });
  updateApp(appId, { githubOrg: "ann", githubRepo: "shop" });
  const refusal = { code: "MERGE_IN_PROGRESS" };
  await expect(
    window.request(gitContracts.discardChanges, { appId, files: [] }),
  ).rejects.toMatchObject(refusal);
});

test("commits what the user was shown, and leaves what has come since", async () => {
  // As a pattern, "[id].txt" also matches i.txt, which is added later. The name must be taken
  // literally, or that file would be committed as well.
  const app = host.addApp({ "README.md": "", "old.txt": "text", "gone.txt": "x", "[id].txt": "1" });
  const appId = app.id;
  app.git("mv", "old.txt", "new.txt");
  rmSync(join(app.folder, "gone.txt"));
  app.write({ "[id].txt": "2", "folder/a.txt": "a" });
  const shown = await window.request(gitContracts.getUncommittedFiles, { appId });
  // All of this comes after the list was read and is then staged, so the index holds more than the
  // user was shown.
  app.write({ "folder/later.txt": "x", "i.txt": "x", "README.md": "later" });
  app.git("add", ".");

  // A renamed file is passed with both its names. With the new one alone, the commit would still
  // contain old.txt.
  await window.request(gitContracts.commitChanges, {
    appId,
    message: "Shown",
    filesToStage: shown.flatMap(({ path, oldPath }) => [path, oldPath ?? path]),
  });
  expect(app.git("ls-tree", "-r", "--name-only", "HEAD")).toBe(
    ["README.md", "[id].txt", "folder/a.txt", "new.txt"].join("\n"),
  );
  const left = await window.request(gitContracts.getUncommittedFiles, { appId });
  expect(left.map(({ path }) => path).toSorted()).toEqual([
    "README.md",
    "folder/later.txt",
    "i.txt",
  ]);
});

test("commits a link in the place of a folder, a name in an old encoding, and no staged file that is gone", async () => {
  const app = host.addApp({ "docs/a.txt": "a" });
  const commitAll = async () => {
    const shown = await window.request(gitContracts.getUncommittedFiles, { appId: app.id });
    const filesToStage = shown.map(({ path }) => path);
    return window.request(gitContracts.commitChanges, {
      appId: app.id,
      message: "Shown",
      filesToStage,
    });
  };
  rmSync(join(app.folder, "docs"), { recursive: true });
  // The list now has docs itself, while git tracks docs/a.txt. Staging the link also has to remove
  // the file that was below it.
  symlinkSync("/usr/share/doc", join(app.folder, "docs"));
  const head = await commitAll();
  expect(app.git("ls-tree", "-r", "--name-only", "HEAD")).toBe("docs");

  app.write({ "new.txt": "" });
  app.git("add", "new.txt");
  rmSync(join(app.folder, "new.txt"));
  // The commit runs before the status is read. Nothing differs from HEAD once the vanished file is
  // dropped from the index, so the request answers with the existing hash and makes no empty
  // commit.
  expect([await commitAll(), app.git("status", "--porcelain")]).toEqual([head, ""]);

  // The byte E9 alone is not valid UTF-8, so the name is shown with U+FFFD in its place, and that
  // text does not lead back to the file. A discard therefore reports it as not discarded.
  writeFileSync(Buffer.from(join(app.folder, "caf\xE9"), "latin1"), "");
  const files = await window.request(gitContracts.getUncommittedFiles, { appId: app.id });
  const discarded = await window.request(gitContracts.discardChanges, { appId: app.id, files });
  expect(discarded.notDiscarded).toEqual(["caf\uFFFD"]);
  // A name with U+FFFD makes the handler stage everything instead of the listed paths, which does
  // reach this file.
  await commitAll();
  expect(app.git("status", "--porcelain")).toBe("");
});

// The second value is what the author and time of the last commit must contain. A merge commit is
// new, whereas a rebased commit keeps the author and date of the one it replays.
test.each([
  ["merge", ownAuthor],
  ["rebase --interactive", "Olena 1700000000"],
])(
  "without GitHub, a commit finishes a %s, and a discard takes it back",
  async (command, author) => {
    // With merge unset, git leaves our side of a conflicting lockfile in place and writes no
    // markers, as it does for a binary. The file then looks resolved although nobody has decided.
    const rules = "pnpm-lock.yaml -merge";
    const files = { "a.txt": "one", "logo.png": "\0", "pnpm-lock.yaml": "one" };
    const app = host.addApp({ ...files, "b.txt": "one", ".gitattributes": rules });
    const appId = app.id;
    app.git("branch", "other");
    commit(app, { "a.txt": "ours", "logo.png": "\0ours", "pnpm-lock.yaml": "ours" });
    // Another author and a fixed date make it visible whether a rebase that is finished by the app
    // keeps both.
    const byOlena = ["--author=Olena <olena@example.com>", "--date=1700000000 +0200"];
    app.git("commit", "--quiet", "--amend", "--no-edit", ...byOlena);
    const ours = app.git("rev-parse", "HEAD");
    app.git("switch", "--quiet", "other");
    const theirs = commit(app, {
      "a.txt": "theirs",
      "logo.png": "\0theirs",
      "pnpm-lock.yaml": "theirs",
    });
    app.git("switch", "--quiet", "-");
    // The command "true" ends at once and leaves the list of steps as it is, so an interactive
    // rebase needs no editor.
    app.git("config", "sequence.editor", "true");
    const start = () => expect(() => app.git(...command.split(" "), "other")).toThrow();
    // This sets merge.autostash or rebase.autostash. Git then puts the edit below aside and
    // starts, where it would otherwise refuse.
    app.git("config", `${command.split(" ")[0]}.autostash`, "true");
    app.write({ "a.txt": "edited before" });
    start();
    app.write({ "notes.txt": "beside it", "new/notes.txt": "in a new folder" });
    const shown = await window.request(gitContracts.getUncommittedFiles, { appId });
    await window.request(gitContracts.discardChanges, { appId, files: shown });
    // The branch is back at its commit from before, and the edit that git had set aside is the one
    // difference in tracked files.
    expect([app.git("rev-parse", "HEAD"), app.git("diff", "--name-only")]).toEqual([ours, "a.txt"]);
    expect(readFileSync(join(app.folder, "a.txt"), "utf8")).toBe("edited before");
    app.git("checkout", "a.txt");
    expect(app.git("status", "--porcelain")).toBe("");

    app.write({ "b.txt": "edited before" });
    start();
    // Neither branch changes b.txt, so it has no conflict. Its first edit is set aside by git and
    // this second one is made on top; the discard drops the second and has to bring back the
    // first.
    app.write({ "b.txt": "edited again" });
    const both = await window.request(gitContracts.getUncommittedFiles, { appId });
    await window.request(gitContracts.discardChanges, { appId, files: both });
    expect(readFileSync(join(app.folder, "b.txt"), "utf8")).toBe("edited before");
    app.git("checkout", "b.txt");

    start();
    const change = { appId, message: "Both" };
    await expect(window.request(gitContracts.commitChanges, change)).rejects.toThrow("a.txt");
    app.write({ "a.txt": "both" });
    // There git has left one side, which nobody has chosen.
    await expect(window.request(gitContracts.commitChanges, change)).rejects.toThrow("logo.png");
    // A binary can have no markers to remove, so staging it is how the user says which side he
    // wants.
    app.git("add", "logo.png");
    await expect(window.request(gitContracts.commitChanges, change)).rejects.toThrow("pnpm-lock");
    // New content is enough here, without staging it.
    app.write({ "pnpm-lock.yaml": "both" });
    await window.request(gitContracts.commitChanges, change);
    // During a rebase HEAD is on no branch, and the status would say so. The commit must therefore
    // have carried the rebase to its end.
    expect(app.git("status", "--porcelain", "--branch")).not.toContain("no branch");
    expect(app.git("log", "--format=%H")).toContain(theirs);
    expect(app.git("log", "-1", "--format=%an %at")).toContain(author);
    expect(existsSync(join(app.folder, ".git/rebase-merge"))).toBe(false);
  },
);

test.each(["cherry-pick other", "revert --no-edit HEAD~1", "stash pop"])(
  "nobody commits the conflicts of git %s, and a discard ends it",
  async (command) => {
    const app = host.addApp({ "a.txt": "one\n" });
    const appId = app.id;
    app.git("switch", "--quiet", "--create=other");
    commit(app, { "a.txt": "theirs\n" });
    app.git("switch", "--quiet", "main");
    app.write({ "a.txt": "stashed\n" });
    app.git("stash", "--quiet");
    // The stash and the other branch both start from "one", and the revert concerns the step to
    // "two". With "three" on main, each of the three commands meets a line that has changed since,
    // and conflicts.
    for (const text of ["two\n", "three\n"]) commit(app, { "a.txt": text });
    const start = () => expect(() => app.git(...command.split(" "))).toThrow();
    start();
    const marked = readFileSync(join(app.folder, "a.txt"), "utf8");
    const content = `title\n${marked}`;
    const edited = { appId, filePath: "a.txt", content, seen: fileVersionOf(marked) };
    // The edit adds a line but leaves the markers, so the file is no longer as git wrote it and is
    // still unresolved.
    await window.request(appContracts.editAppFile, edited);
    for (const isSafeguard of [false, true]) {
      const change = { appId, message: "Mine", isSafeguard };
      await expect(window.request(gitContracts.commitChanges, change)).rejects.toThrow("markers");
    }

    const files = await window.request(gitContracts.getUncommittedFiles, { appId });
    await window.request(gitContracts.discardChanges, { appId, files });
    // Git's full status would also mention a cherry-pick or a revert that is still under way.
    expect(app.git("status")).toBe("On branch main\nnothing to commit, working tree clean");

    // Nothing is left of it, and git would go on to give the next version its author.
    start();
    // The text of a.txt is that of HEAD again, so nothing remains of the picked change, and b.txt
    // is the user's own.
    app.write({ "a.txt": "three\n", "b.txt": "" });
    app.git("add", "a.txt");
    await window.request(gitContracts.commitChanges, { appId, message: "Mine" });
    expect(app.git("log", "-1", "--format=%an")).toBe(ownAuthor);
  },
);

test("keeps work that has been committed in a terminal meanwhile as it is", async () => {
  const app = host.addApp({ "a.txt": "one" });
  commit(app, { "a.txt": "two" });
  // Nothing is uncommitted at this point. A safeguard then answers with the current commit, where
  // an ordinary request would go on to commit.
  const change = { appId: app.id, message: "Kept", isSafeguard: true };
  expect(await window.request(gitContracts.commitChanges, change)).toBe(
    app.git("rev-parse", "HEAD"),
  );
  expect(app.git("log", "--format=%s")).not.toContain("Kept");
});

test("a rebase that the user has paused stays his: a commit and a discard are only that", async () => {
  const app = host.addApp({ "a.txt": "one" });
  const appId = app.id;
  for (const name of ["b", "c", "d"]) commit(app, { [`${name}.txt`]: "old" });
  // The sed command turns each "pick" into "edit", so git pauses after every one of the three
  // commits. Both GNU and BSD sed accept -i with an attached suffix.
  app.git("-c", "sequence.editor=sed -i.bak s/^pick/edit/", "rebase", "--interactive", "HEAD~3");
  const isPaused = () => existsSync(join(app.folder, ".git/rebase-merge"));
  expect(await window.request(contracts.getCurrentBranch, { appId })).toMatchObject({
    isDetached: true,
  });

  app.write({ "new.txt": "new", "b.txt": "half" });
  // Leaving b.txt out shows that the chosen files are committed alone here. At a conflict, the
  // handler would stage everything.
  const change = { appId, message: "Mine", filesToStage: ["new.txt"] };
  const mine = await window.request(gitContracts.commitChanges, change);
  const files = await window.request(gitContracts.getUncommittedFiles, { appId });
  expect(files).toMatchObject([{ path: "b.txt" }]);
  expect(await window.request(gitContracts.discardChanges, { appId, files })).toMatchObject({
    branch: null,
  });
  expect([app.git("rev-parse", "HEAD"), app.git("status", "--porcelain")]).toEqual([mine, ""]);
  expect(isPaused()).toBe(true);
  app.git("rebase", "--continue");
  // Git has replayed the next commit and paused again at its "edit", with the user's commit kept
  // below it.
  expect([isPaused(), app.git("log", "-2", "--format=%s")]).toEqual([true, "Change\nMine"]);
});

test("a patch that git could not apply is the user's to go on with", async () => {
  const app = host.addApp({ "a.txt": "one" });
  const appId = app.id;
  app.git("branch", "other");
  commit(app, { "a.txt": "theirs" });
  // The command prints the path of the patch it writes. Inside .git the file does not show up as
  // uncommitted.
  const patch = app.git("format-patch", "-1", "--output-directory", ".git");
  app.git("switch", "--quiet", "other");
  commit(app, { "a.txt": "ours" });
  // With --3way, git falls back on a merge and leaves the conflict in the file, where a plain "am"
  // would stop without touching it.
  expect(() => app.git("am", "--3way", patch)).toThrow();
  app.write({ "a.txt": "both" });
  const mine = await window.request(gitContracts.commitChanges, { appId, message: "Both" });
  expect(app.git("rev-parse", "HEAD")).toBe(mine);
  // The commit has not ended the patch run. Skipping drops the patch and must leave the user's
  // commit on top.
  app.git("am", "--skip");
  expect(app.git("log", "-1", "--format=%s")).toBe("Both");
});

test("a commit that a hook refuses leaves all as it was staged, and tells the hook's last words", async () => {
  const app = host.addApp({ "a.txt": "one", "b.txt": "one" });
  // The 2000 numbers make the output too long to be shown whole. The complaint comes last, so the
  // end has to be kept, without the progress line and with the folder cut from the path.
  const hook = `#!/bin/sh\nseq 2000\necho "[STARTED] Cleaning up..."\necho "$PWD/a.txt: no semicolon"\nexit 1\n`;
  writeFileSync(join(app.folder, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
  app.write({ "a.txt": "staged", "b.txt": "staged", "c.txt": "new", "d.txt": "new" });
  app.git("add", "a.txt", "b.txt");
  // Such an entry announces a file without staging its content, a state that must also survive the
  // refused commit.
  app.git("add", "--intent-to-add", "d.txt");
  app.write({ "a.txt": "half done", "b.txt": "half done" });
  // The status tells only that a file is staged. The cached diff also shows with which text, which
  // here differs from that on disk.
  const readState = () => [app.git("status", "--porcelain"), app.git("diff", "--cached")];
  const state = readState();
  const change = { appId: app.id, message: "Mine", filesToStage: ["a.txt", "c.txt", "d.txt"] };
  await expect(window.request(gitContracts.commitChanges, change)).rejects.toThrow(
    /^Failed to create commit\. \.\.\.\n\d[\d\n]+\na\.txt: no semicolon$/,
  );
  expect(readState()).toEqual(state);

  // A merge is committed as a whole.
  const save = ["commit", "--all", "--quiet", "--no-verify", "--message=Before"];
  // The refusing hook is still installed, so the test's own commits have to bypass it.
  app.git(...save);
  app.git("switch", "--quiet", "--create=other", "HEAD~1");
  app.write({ "a.txt": "theirs" });
  app.git(...save);
  app.git("switch", "--quiet", "-");
  expect(() => app.git("merge", "other")).toThrow();
  app.write({ "a.txt": "both", "notes.txt": "beside it" });
  // Everything gets staged before the hook runs, which would mark the conflict as resolved. After
  // the refusal the index must show it as unmerged again.
  const merging = readState();
  const merged = window.request(gitContracts.commitChanges, { appId: app.id, message: "Both" });
  await expect(merged).rejects.toThrow("no semicolon");
  expect(readState()).toEqual(merging);
});

test("the first commit of a repository also holds the chosen files alone", async () => {
  const app = host.addApp();
  // The new repository has no commit, so there is no HEAD from which the index could be restored
  // after a refusal.
  rmSync(join(app.folder, ".git"), { recursive: true });
  startRepository(app.folder);
  app.write({ "a.txt": "one", "b.txt": "one" });
  const status = () => app.git("status", "--porcelain");
  const untouched = status();
  const hook = join(app.folder, ".git/hooks/pre-commit");
  writeFileSync(hook, "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  const change = { appId: app.id, message: "Mine", filesToStage: ["a.txt"] };
  const refused = window.request(gitContracts.commitChanges, change);
  await expect(refused).rejects.toThrow("Failed to create commit");
  expect(status()).toBe(untouched);

  rmSync(hook);
  // The user has staged this file but not chosen it. It must stay out of the commit and still be
  // staged afterwards.
  app.git("add", "b.txt");
  await window.request(gitContracts.commitChanges, change);
  expect(status()).toBe("A  b.txt\n?? README.md");
});
