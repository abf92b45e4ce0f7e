/*
 * Runs version previews, restores, redos and chat forks on real Git repositories and checks the
 * folder, the branch, the chats and the messages to the windows. Most tests start from `setUp`,
 * whose page.txt reads "one", "two" or "three" and so shows which version lies in the folder. They
 * send intents with `run` where the end result counts, and with `start` and `reaches` where
 * something has to happen while an operation is still under way. An empty branch name means a
 * detached HEAD, which is how an earlier version is looked at; "main" means that the app is back.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { gitContracts } from "#bridge/contracts/git.ts";
import { versionContracts } from "#bridge/contracts/version.ts";
import { db, messages } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import {
  checkpointFile,
  commit,
  openPreview,
  readCodeReturn,
} from "../test-support/test-preview.ts";

const model = scriptModel();
const host = startTestHost();

/** An app with three versions, of which a chat has made the last two. */
async function setUp() {
  // Each commit changes page.txt, so a checkout between two versions has a file to rewrite. The
  // third adds extra.txt as well, so going back from it has to delete a file too.
  const app = host.addApp({ "page.txt": "one" });
  const first = app.git("rev-parse", "HEAD");
  const second = commit(app, { "page.txt": "two" });
  const third = commit(app, { "page.txt": "three", "extra.txt": "x" });
  const chatId = host.addChat(app.id, { title: "Shop" });
  // The answers tie the chat to the commits: `sourceCommitHash` is the code before an answer and
  // `commitHash` the code after it, so the chain runs first, second, third. A restore of the
  // second version can tell from this that the last two messages belong to later code.
  const rows = db
    .insert(messages)
    .values([
      { chatId, role: "user", content: "Make two" },
      { chatId, role: "assistant", content: "Two", sourceCommitHash: first, commitHash: second },
      { chatId, role: "user", content: "Make three" },
      { chatId, role: "assistant", content: "Three", sourceCommitHash: second, commitHash: third },
    ])
    .returning()
    .all();
  // The third row is the prompt "Make three". Going back to before it means the code of the second
  // version and a chat of two messages.
  return {
    app,
    first,
    second,
    third,
    chatId,
    lastPrompt: { chatId, messageId: rows[2]!.id },
    preview: await openPreview(host.window, app.id),
    // Both this and `branch` ask the disk at the time of the call, so a test can use them before
    // and after an operation.
    page: () => readFileSync(join(app.folder, "page.txt"), "utf8"),
    // Git prints nothing here when HEAD is detached, so "" stands for a version that is being
    // looked at.
    branch: () => app.git("branch", "--show-current"),
  };
}

/**
 * Opens the chat afresh on each call, so the texts are those after the operation and not those of
 * an earlier snapshot.
 */
const textsOf = async (chatId: number) => (await TestChat.open(host.window, chatId)).texts();

test("a preview lasts until its last window leaves, and only that one is told", async () => {
  const { app, first, second, preview, page, branch } = await setUp();
  // A second window on the same app. Both hold the preview, and its state is shared: this one
  // reads "previewing" below without having selected anything.
  const other = await openPreview(host.openWindow(), app.id);
  await preview.acquire();
  await other.acquire();
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  await preview.run({ type: "SELECT_VERSION", versionId: second });
  expect([page(), branch(), other.state.type]).toEqual(["two", "", "previewing"]);

  // One holder is left after the first release, so nothing happens to the folder. The second
  // release leaves none and starts the return, which goes on after the reply and therefore has to
  // be awaited.
  expect(await preview.release()).toEqual({ cleanupStarted: false });
  expect(await other.release()).toEqual({ cleanupStarted: true });
  await other.reaches("closed");
  expect([page(), branch()]).toEqual(["three", "main"]);
  // The first window has the results of its two selections. The other has a single one, for the
  // return that its release has set off; the first hears nothing of that.
  expect([preview.results().length, other.results().length]).toEqual([2, 1]);
});

test("a close during the checkout is carried out after it", async () => {
  const { app, first, preview, branch } = await setUp();
  // Git runs this hook at the end of a checkout and waits for it, so the checkout stays unfinished
  // until .git/go exists. That gives the test time to leave in the middle of it.
  const hook = "#!/bin/sh\nwhile [ ! -e .git/go ]; do sleep 0.05; done\n";
  writeFileSync(join(app.folder, ".git/hooks/post-checkout"), hook, { mode: 0o755 });
  await preview.acquire();
  // Awaiting the result with `run` would hang here, as the checkout can't end before the file is
  // written further down.
  await preview.start({ type: "SELECT_VERSION", versionId: first });
  await preview.reaches("checking-out");
  // The state is "checking-out", so the exit is merely noted. When the checkout succeeds, the
  // noted exit turns into a return; the hook runs for that one too, but finds .git/go and ends at
  // once.
  await preview.release();
  app.write({ ".git/go": "" });

  await preview.reaches("closed");
  expect(branch()).toBe("main");
});

test("a preview ends when the user has changed to another branch, and leaves him there", async () => {
  const { app, first, preview, branch } = await setUp();
  // Asking for the uncommitted files is what makes the host notice the branch that the app is on.
  // The same request is made twice, to show that it ends a preview after a change of branch and
  // not before.
  const lookAtBranch = () =>
    host.window.request(gitContracts.getUncommittedFiles, { appId: app.id });
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  await lookAtBranch();
  expect(preview.state.type).toBe("previewing");
  // Creates the branch at the commit that is being looked at, so no file changes. The name of the
  // branch is all that can tell the host that the user has moved on.
  app.git("switch", "--quiet", "--create", "other");
  await lookAtBranch();
  await preview.reaches("closed");
  // Going back to "main" here would undo the switch that the user has just made.
  expect(branch()).toBe("other");
});

test("uncommitted work stops a preview, and becomes a version before a restore", async () => {
  const { app, first, third, preview, page } = await setUp();
  app.write({ "page.txt": "mine" });

  const selected = await preview.run({ type: "SELECT_VERSION", versionId: first });
  // page.txt differs between the first and the third version, so git refuses to write over the
  // edit. As nothing was checked out before, the failed checkout ends in "browsing" and not in
  // "previewing".
  expect(selected.message).toContain("would be overwritten");
  expect([page(), preview.state.type]).toEqual(["mine", "browsing"]);

  await preview.run({ type: "RESTORE", versionId: first });
  // The history now has two new commits: HEAD is the restore with "one", HEAD^ holds the edit
  // "mine", and HEAD^^ is the former latest version. The edit is thus kept in the history though
  // the folder no longer has it.
  expect([page(), app.git("show", "HEAD^:page.txt")]).toEqual(["one", "mine"]);
  expect(app.git("rev-parse", "HEAD^^")).toBe(third);
});

test("a restore names what went back though no answer had changed it, whoever has committed that", async () => {
  const { app, first, preview, chatId } = await setUp();
  const chat = await TestChat.open(host.window, chatId);
  writeSettings({ autoApproveChanges: true });
  // Written without any answer having a part in it, and before the turn, whose commit is then made
  // with this file already in the folder.
  app.write({ "orders.json": "[1]" });
  model.reply('<velkrin-studio-write path="page.txt">four</velkrin-studio-write>');
  await chat.send("Make four", { requestedChatMode: "build" });
  // This version has page.txt from the answer and orders.json from outside.
  const versionId = app.git("rev-parse", "HEAD");
  const note = "What was changed outside of the chat went back as well, such as orders.json.";
  const restore = async (id: string) =>
    (await preview.run({ type: "RESTORE", versionId: id })).message;
  // The first version has no orders.json, so the restore takes it away and has to say so.
  expect(await restore(first)).toContain(note);
  // The way forward again brings orders.json back and loses no outside work, so the note would be
  // wrong.
  expect(await restore(versionId)).not.toContain(note);
  // Now the outside change has a commit of its own. Being committed doesn't make it the work of an
  // answer, so the note is due again.
  commit(app, { "orders.json": "[2]" });
  expect(await restore(versionId)).toContain(note);
  model.reply({ tools: { write_file: { file_path: "new.txt", content: "new" } } }, "Done.");
  await chat.send("Make a file", { requestedChatMode: "local-agent" });
  // The answer's file is still uncommitted and orders.json is unchanged at this point. What the
  // note names at the end can therefore come from the write of "[3]" alone.
  expect(app.git("status", "--short")).toBe("?? new.txt");
  app.write({ "orders.json": "[3]" });
  expect(await restore(versionId)).toContain(note);
});

test("a restore names the files of the version that git ignores by now", async () => {
  const { app, preview } = await setUp();
  const versionId = commit(app, { ".env": "OLD=1" });
  // With `--cached` the file leaves the index but stays on disk. The next commit then ignores it,
  // so an old version tracks a file that the present rules exclude.
  app.git("rm", "--quiet", "--cached", ".env");
  commit(app, { ".gitignore": ".env" });
  const { message } = await preview.run({ type: "RESTORE", versionId });
  // Restoring such a file would overwrite something that git no longer watches, so the message
  // lists it as left alone.
  expect(message).toContain("stay as they are: .env (git ignores them by now)");
});

test("without a branch to return to there is no preview, but a way to one", async () => {
  const { app, first, second, preview, page, branch } = await setUp();
  // Detaches HEAD outside of a preview, so there is no branch on record to come back to.
  app.git("checkout", "--quiet", second);
  const { message } = await preview.run({ type: "SELECT_VERSION", versionId: first });
  // The origin is looked up before any checkout, so the failure leaves page.txt at "two".
  expect([message, page()]).toEqual([expect.stringContaining("Unable to determine"), "two"]);
  // There is no preview to close.
  const restore = await preview.run({ type: "RESTORE", versionId: first });
  // A restore adds a commit to a branch. Without one it is refused before the folder changes.
  expect([restore.message, page()]).toEqual([
    "Cannot restore while the app is not on a branch. Return to the latest version or switch to a branch, then try again.",
    "two",
  ]);

  // The way out: a switch is accepted without a known origin, and its success closes the preview
  // whatever state it was in.
  await preview.run({ type: "SWITCH_BRANCH", branch: "main" });
  expect([branch(), preview.state.type]).toEqual(["main", "closed"]);
});

test("edits keep nobody in a preview, and are kept", async () => {
  const { app, first, preview, branch, page } = await setUp();
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  app.write({ "page.txt": "edited in the preview" });
  const closed = await preview.run({ type: "CLOSE" });
  // The message ends with the folder that the edits were put in, so the pattern takes all up to
  // the end of it.
  const [, folder = ""] = /in the folder (.+)$/.exec(closed.message ?? "") ?? [];
  expect(readFileSync(join(folder, "page.txt"), "utf8")).toBe("edited in the preview");
  expect([branch(), page()]).toEqual(["main", "three"]);

  await preview.run({ type: "SELECT_VERSION", versionId: first });
  // The second round commits the edit instead. Made on a detached HEAD, the commit belongs to no
  // branch, and after the return nothing would lead to it.
  app.write({ "page.txt": "committed in the preview" });
  const edits = { appId: app.id, message: "Edits" };
  const commitHash = await host.window.request(gitContracts.commitChanges, edits);
  const { message } = await preview.run({ type: "CLOSE" });
  expect([branch(), page(), preview.state.type]).toEqual(["main", "three", "closed"]);
  // The branch that keeps the commit is named after the first seven characters of its hash, and
  // the message tells the user that name.
  expect(message).toContain(`preview-${commitHash.slice(0, 7)}`);

  await preview.run({ type: "SELECT_VERSION", versionId: first });
  // A restore also leaves the detached HEAD, by way of the branch, so it has to keep such a commit
  // just as a close does.
  const beforeRestore = commit(app, { "page.txt": "committed before a restore" });
  await preview.run({ type: "RESTORE", versionId: first });
  expect(app.git("branch", "--contains", beforeRestore)).toContain("preview-");
});

test("a restore from a preview commits on the branch and rewinds the chat", async () => {
  const { app, second, third, preview, chatId, branch } = await setUp();
  await preview.run({ type: "SELECT_VERSION", versionId: second });
  const result = await preview.run({ type: "RESTORE", versionId: second });

  // The chat is affected because its last two messages belong to code that the restore has taken
  // back.
  expect(result).toMatchObject({ message: "Restored version", affectedChatId: chatId });
  expect([branch(), preview.state.type]).toEqual(["main", "closed"]);
  // `%P` lists the parents. A single one, the third version, shows that the restore is a new
  // commit on top of the branch and that no history was dropped.
  expect(app.git("log", "-1", "--format=%P %s")).toBe(
    `${third} Reverted all changes back to version ${second}`,
  );
  // The commit is another one than the second version, but its files are the same.
  expect(app.git("diff", second)).toBe("");
  expect(await textsOf(chatId)).toEqual(["Make two", "Two"]);

  await preview.run({ type: "REDO", chatId, overwrite: false });
  // The redo gives back both halves of what the restore took: the code of the third version and
  // the two messages, four in all.
  expect([app.git("diff", third), (await textsOf(chatId)).length]).toEqual(["", 4]);

  await preview.run({ type: "RESTORE", versionId: second });
  // A prompt and a commit made after a restore start a new line of work, in which "Make three" has
  // no place.
  db.insert(messages).values({ chatId, role: "user", content: "Make four" }).run();
  const fourth = commit(app, { "page.txt": "four" });
  await preview.run({ type: "RESTORE", versionId: second });
  // Redoes the latest restore and not the one before it: "Make four" returns, while "Make three"
  // and "Three" stay away.
  await preview.run({ type: "REDO", chatId, overwrite: false });
  expect(app.git("diff", fourth)).toBe("");
  expect(await textsOf(chatId)).toEqual(["Make two", "Two", "Make four"]);
});

test("the app's pages in all windows hear of the code that a look or a restore has left, and of its return", async () => {
  // This window neither opens a preview nor sends an intent, so what it hears has come by the
  // broadcast to all.
  const other = host.openWindow();
  const app = host.addApp({ "page.txt": "one" });
  const first = app.git("rev-parse", "HEAD");
  const second = commit(app, { "page.txt": "two" });
  const preview = await openPreview(host.window, app.id);
  // Selecting a version is a look, even if it is the latest one. Closing brings the app back to
  // its branch, which is no look any more.
  for (const [next, isLook] of [
    [{ type: "SELECT_VERSION", versionId: first }, true],
    [{ type: "SELECT_VERSION", versionId: second }, true],
    [{ type: "CLOSE" }, false],
  ] as const) {
    await preview.run(next);
    expect(readCodeReturn(other)).toMatchObject({ isLook });
  }
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  // Taken between the look and the restore. A time before this one can only be that of the look,
  // when the code of the first version came into the folder.
  const seenAt = Date.now();
  await preview.run({ type: "RESTORE", versionId: first });
  const codeReturn = readCodeReturn(other);
  expect(codeReturn).toMatchObject({ isRedo: false });
  // The app has had that code since the look at it.
  expect(codeReturn.at).toBeLessThan(seenAt);
  commit(app, { "page.txt": "three" });
  await preview.run({ type: "RESTORE", versionId: second });
  // The first restore left the code of the second version. Restoring that version brings the same
  // code back, so both messages must carry the same mark, or a page couldn't match them.
  expect(readCodeReturn(other).brings).toBe(codeReturn.leaves);
});

test("the restore of a later version takes back that of the code before a prompt", async () => {
  const { app, preview, lastPrompt } = await setUp();
  // The restore commits this edit first, so afterwards HEAD^ is the code that it has left.
  app.write({ "page.txt": "mine" });
  const request = { type: "RESTORE_TO_MESSAGE", ...lastPrompt, restoreCodebase: true } as const;
  await preview.run(request);
  const { leaves } = readCodeReturn(host.window);
  await preview.run({ type: "RESTORE", versionId: app.git("rev-parse", "HEAD^") });
  // Both restores are of different kinds, to a message and to a version, yet the mark that one
  // leaves is recognised by the other.
  expect(readCodeReturn(host.window).brings).toBe(leaves);
});

test("the restore of a later version brings back the messages that an earlier one has removed", async () => {
  const { app, second, third, preview, chatId } = await setUp();
  const add = (content: string) =>
    db.insert(messages).values({ chatId, role: "user", content }).run();
  const all = await textsOf(chatId);
  await preview.run({ type: "RESTORE", versionId: second });
  // Written after the restore of the second version. It goes away again when the third comes back,
  // since it was never part of that version's chat.
  add("Make four");
  await preview.run({ type: "RESTORE", versionId: third });
  expect([app.git("diff", third), await textsOf(chatId)]).toEqual(["", all]);

  // The answer that made this commit is in another chat, so no message of the first chat names it.
  const commitHash = commit(app, { "page.txt": "of another chat" });
  const other = host.addChat(app.id, { title: "Other" });
  db.insert(messages)
    .values({ chatId: other, role: "assistant", content: "Four", commitHash })
    .run();
  // Stands in the first chat while the other chat's commit is the latest. The restore of the
  // second version removes it along with "Make three" and "Three".
  add("Why?");
  await preview.run({ type: "RESTORE", versionId: second });
  const back = await preview.run({ type: "RESTORE", versionId: commitHash });
  // The messages return to the chat that had lost them, even though the restored commit belongs to
  // an answer of the other one.
  expect(back).toMatchObject({ affectedChatId: chatId });
  expect([app.git("diff", commitHash), await textsOf(chatId)]).toEqual(["", [...all, "Why?"]]);
});

test("the redo of a restore writes files as a checkout does, where the commit holds them in another form", async () => {
  const { app, second, preview, chatId } = await setUp();
  const file = join(app.folder, "old.htm");
  // On disk the text is the six bytes 43 61 66 E9 0D 0A, with é as the single byte E9, which alone
  // is not valid UTF-8.
  const bytes = Buffer.from("Caf\u00e9\r\n", "latin1");
  writeFileSync(file, bytes);
  // By these attributes git stores the text as UTF-8 with plain line feeds: 43 61 66 C3 A9 0A.
  commit(app, { ".gitattributes": "*.htm text eol=crlf working-tree-encoding=ISO-8859-1\n" });
  await preview.run({ type: "RESTORE", versionId: second });
  expect(existsSync(file)).toBe(false);
  await preview.run({ type: "REDO", chatId, overwrite: false });
  // Compared byte by byte: a redo that wrote the stored content straight to disk would end in C3
  // A9 0A and fail.
  expect(readFileSync(file)).toEqual(bytes);
});

test.each([
  ["a stale lock", ".git/index.lock", "index.lock"],
  ["a stale lock of HEAD", ".git/HEAD.lock", "delete .git/HEAD.lock"],
  ["a setting that git refuses", ".git/config", "Failed to restore the version"],
])("%s leaves the repository as it was", async (_, file, message) => {
  const { app, first, third, preview } = await setUp();
  // The same text serves all cases. A lock file is created by it and blocks git by merely
  // existing, whereas the config is extended by a value for `commit.cleanup` that git doesn't
  // accept.
  appendFileSync(join(app.folder, file), "[commit]\n\tcleanup = unknown\n");
  const result = await preview.run({ type: "RESTORE", versionId: first });

  expect(result.message).toContain(message);
  // Neither a new commit nor a half-written file may remain: main is where it was, and the folder
  // and the index match it.
  expect([app.git("rev-parse", "main"), app.git("status", "--porcelain")]).toEqual([third, ""]);
  expect(preview.state.type).toBe("closed");
});

test("nothing is checked out without a checkpoint on disk", async () => {
  const { app, first, preview, branch } = await setUp();
  const file = join(host.userData, "state-machines", `version-preview-${app.id}.json`);
  // A folder in the place of the checkpoint file makes saving it fail.
  mkdirSync(file, { recursive: true });
  const result = await preview.run({ type: "SELECT_VERSION", versionId: first });
  rmSync(file, { recursive: true });

  // Without a checkpoint, a kill during the preview would leave a detached HEAD and no record of
  // the branch, so the selection is given up before the checkout.
  expect(result.message).toContain("recovery checkpoint could not be saved");
  expect(branch()).toBe("main");
});

test("a fork copies the earlier messages and leaves the code and the old chat", async () => {
  const { preview, lastPrompt, chatId, page } = await setUp();
  const result = await preview.run({
    type: "RESTORE_TO_MESSAGE",
    ...lastPrompt,
    restoreCodebase: false,
  });

  expect(result.message).toBe("Forked the chat into a new chat.");
  // The fork ends before "Make three", the message it was asked for, and so has two of the four
  // messages.
  expect(await textsOf(result.createdChatId!)).toEqual(["Make two", "Two"]);
  expect([page(), (await textsOf(chatId)).length]).toEqual(["three", 4]);
});

test("a fork in a project without versions hears what the answers that it lacks have changed", async () => {
  const directory = join(host.userData, "papers");
  mkdirSync(directory);
  writeFileSync(join(directory, "prices.txt"), "100");
  const project = host.addApp({}, { type: "chat", directory });
  const chatId = host.addChat(project.id);
  const chat = await TestChat.open(host.window, chatId);
  const raise = { file_path: "prices.txt", search: "100", replace: "110" };
  model.reply("Hello.");
  await chat.send("Hello");
  // The turn changes 100 to 110 and then breaks off, as the next request to the model fails. The
  // file is changed though the turn has no finished answer.
  model.stream().endWithToolCall("search_replace", raise);
  model.fail(400, "Not now");
  await chat.send("Raise by 10 %");
  model.reply("It is raised.", "They are raised.");
  await chat.send("Raise by 10 %", { redo: true });
  // The last message is the repeated answer, so the one before it is the prompt to fork from.
  const messageId = (await chat.load()).messages.at(-2)!.id;
  const preview = await openPreview(host.window, project.id);
  const place = { chatId, messageId, restoreCodebase: false };
  const { createdChatId } = await preview.run({ type: "RESTORE_TO_MESSAGE", ...place });
  expect(await textsOf(createdChatId!)).toEqual(["Hello", "Hello."]);
  // The fork lacks the turn that wrote 110, and the file is now changed once more by hand.
  writeFileSync(join(directory, "prices.txt"), "115");
  await (await TestChat.open(host.window, createdChatId!)).send("Raise by 10 %");
  const heard = JSON.stringify(model.requests.at(-1));
  // The model is told of one change, from the 100 that the fork's messages go by to the present
  // 115, without the 110 in between. The backslash is doubled because the request was turned into
  // JSON.
  expect(heard).toContain("-100\\n+115");
  expect(heard).not.toContain("has undone");
});

test("a restore to a message cancels the running turn and commits what it has written", async () => {
  const { app, preview, lastPrompt, chatId, page } = await setUp();
  const chat = await TestChat.open(host.window, chatId);
  // The stream is not ended, so the turn is still running when the restore arrives.
  model.stream("Working");
  await chat.submit("Make four");
  await chat.shows("Working");
  // Sent during a running turn, this prompt waits in the queue.
  await chat.submit("Make five");
  // Puts files where a turn would have left them halfway: one that git tracks and one among the
  // app's media.
  app.write({ "page.txt": "half of four", ".velkrinStudio/media/logo.png": "x" });
  const result = await preview.run({
    type: "RESTORE_TO_MESSAGE",
    ...lastPrompt,
    restoreCodebase: true,
  });

  // The turn itself has noted no change.
  expect([result.message, page()]).toEqual([expect.stringContaining("outside of the chat"), "two"]);
  // What the folder held at the cancellation is committed before the restore, so it can be found
  // one commit below HEAD.
  expect(app.git("show", "HEAD^:page.txt")).toBe("half of four");
  // The second version has no such file, but the restore doesn't delete it.
  expect(readFileSync(join(app.folder, ".velkrinStudio/media/logo.png"), "utf8")).toBe("x");
  expect(await textsOf(result.createdChatId!)).toEqual(["Make two", "Two"]);
  // The queue is kept but paused. Otherwise the end of the cancelled turn would send "Make five"
  // into code that has just been taken back.
  const { queuePaused, queue } = chat.snapshot;
  expect([queuePaused, queue.map(({ prompt }) => prompt)]).toEqual([true, ["Make five"]]);
});

test("an answer is written on the branch while another window looks at an earlier version", async () => {
  const { app, first, preview, chatId, branch, page } = await setUp();
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  writeSettings({ defaultChatMode: "build", autoApproveChanges: true });
  model.reply('<velkrin-studio-write path="new.txt">four</velkrin-studio-write>');
  const chat = await TestChat.open(host.openWindow(), chatId);
  // The folder is at the first version when this is sent. The answer must not be written there, so
  // the preview is ended first.
  await chat.send("Make four");

  expect([branch(), page(), preview.state.type]).toEqual(["main", "three", "closed"]);
  // Read from the branch and not from the folder, to show that the answer was committed on main.
  expect(app.git("show", "main:new.txt")).toBe("four");
});

test("a copy is on its branch, though a window looks at an earlier version of the original", async () => {
  const { app, first, third, preview } = await setUp();
  // The original has a detached HEAD while it is being copied.
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  const request = { appId: app.id, newAppName: "Copy", withHistory: true };
  const { app: copy } = await host.window.request(appContracts.copyApp, request);
  const versions = await host.window.request(versionContracts.listVersions, { appId: copy.id });
  // The third version can't be reached from the first, so a copy that had stayed on the detached
  // commit wouldn't list it.
  expect(versions.map(({ oid }) => oid)).toContain(third);
  const ofCopy = await openPreview(host.window, copy.id);
  await ofCopy.run({ type: "SELECT_VERSION", versionId: first });
  // A preview of the copy needs a branch to return to, and the lookup finds "main" although the
  // original had none checked out.
  expect(ofCopy.state).toMatchObject({ type: "previewing", session: { originBranch: "main" } });
});

test("the folder of a deleted app is left on its branch", async () => {
  const { app, first, preview, branch } = await setUp();
  await preview.run({ type: "SELECT_VERSION", versionId: first });
  // The files are kept, so the user may go on with the folder elsewhere and would otherwise find
  // it at an earlier version.
  await host.window.request(appContracts.deleteApp, { appId: app.id, keepProjectFiles: true });

  expect(branch()).toBe("main");
});

// The last one, since nothing works afterwards.
test("a quit leaves an app on its branch, unless somebody has worked on the earlier version", async () => {
  // Three separate apps, since each one is to be found in a different condition by the quit.
  const [idle, edited, committed] = [await setUp(), await setUp(), await setUp()];
  for (const { preview, first } of [idle, edited, committed])
    await preview.run({ type: "SELECT_VERSION", versionId: first });
  expect([idle.page(), idle.branch()]).toEqual(["one", ""]);
  edited.app.write({ "page.txt": "mine" });
  commit(committed.app, { "page.txt": "mine" });
  const hurried = await setUp();
  // The fourth app is caught in the middle of its checkout, so the quit has to deal with an
  // operation that isn't over.
  await hurried.preview.start({ type: "SELECT_VERSION", versionId: hurried.first });
  await hurried.preview.reaches("checking-out");
  await Promise.all(host.subsystems.cleanupSteps.map(async ({ run }) => run()));
  // The checkpoint is the record by which a later start finds the way back. It should be gone once
  // the app is on its branch.
  const hasWayBack = ({ app }: typeof idle) => existsSync(checkpointFile(host.userData, app.id));
  for (const left of [idle, hurried])
    expect([left.page(), left.branch(), hasWayBack(left)]).toEqual(["three", "main", false]);
  // Returning could disturb the work on the earlier version, so these two stay detached and keep
  // their checkpoint.
  for (const worked of [edited, committed])
    expect([worked.page(), worked.branch(), hasWayBack(worked)]).toEqual(["mine", "", true]);
});
