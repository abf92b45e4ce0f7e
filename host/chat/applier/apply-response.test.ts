/*
 * Runs whole model answers against real app folders with git repositories and checks the files,
 * commits, stored messages and reported outputs that result. Most tests build an answer from small
 * tag helpers and hand it to a shared function, which stores it as a message in a chat of its own,
 * applies it and reads the message back. The expectations cover merging with changes made
 * meanwhile, the order in which tags take effect, repeated approval, git states that stop a
 * commit, and paths that lead out of the app. The last test calls the copying of a single file
 * directly.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { keepBytes } from "#host/apps/changes/contents.ts";
import { recordChange } from "#host/apps/changes/record.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import { getAppMediaDir, storeMediaManifestEntries } from "#host/apps/files/media-manifest.ts";
import { apps, db, type FileNews, messages } from "#host/core/database/index.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost, type TestApp } from "#testing/host.ts";
import { addAnswer, storedMessage, tag } from "../test-support/answers.ts";
import { processFullResponseActions } from "./apply-response.ts";
import { executeCopyTag } from "./copy-file.ts";

const host = startTestHost();

const write = (path: string, content = "new") => tag("write", { path }, content);
const sql = (query: string) => tag("execute-sql", { description: "change" }, query);
/**
 * The markers must stand on lines of their own, so the search and replacement texts are joined to
 * them by line breaks that do not belong to either text.
 */
const edit = (path: string, search: string, replace: string) =>
  tag(
    "search-replace",
    { path },
    `<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE`,
  );
const read = (app: { folder: string }, path: string) =>
  readFileSync(join(app.folder, path), "utf8");

/**
 * Each call makes a new chat with one answer in it, so a second call in the same test is a new
 * answer and not a repeated approval. To approve the same answer twice, a test must call
 * processFullResponseActions itself.
 */
async function apply(
  app: { id: number },
  tags: string[],
  {
    chatSummary,
    ...fields
  }: {
    chatSummary?: string;
    knownFiles?: FileNews;
    sourceCommitHash?: string;
  } = {},
) {
  const response = tags.join("\n");
  const answer = addAnswer(host.addChat(app.id), response, fields);
  const result = await processFullResponseActions(response, answer.chatId, {
    ...answer,
    chatSummary,
  });
  // The message is read again because the outputs are appended in the database and are not part of
  // the returned result.
  const message = storedMessage(answer);
  // Takes the type and the short message of each output tag. Longer details, such as the folder
  // where a replaced file is kept, are not captured here and must be sought in the message's
  // content.
  const outputs = [...(message?.content ?? "").matchAll(/-output type="(\w+)" message="([^"]*)"/g)];
  return {
    result,
    message,
    outputs: outputs.map(([, type, text]) => `${type}: ${text}`),
  };
}

/** An app with a link "out" to a folder outside of it. */
function addLinkedApp(): TestApp & { outside: string } {
  const app = host.addApp();
  const outside = join(host.home, `outside-${app.id}`);
  writeFiles(outside, { "secret.txt": "secret" });
  // As text, "out/secret.txt" lies inside the app, but on disk it leads to the outside folder. A
  // check that compares path strings alone would let it through.
  symlinkSync(outside, join(app.folder, "out"));
  return { ...app, outside };
}

test("says that SQL was not run without a database", async () => {
  const app = host.addApp({});
  const { outputs } = await apply(app, [sql("SELECT 1")]);
  expect(outputs).toEqual(["error: The SQL was not run"]);
});

test("keeps what the user has changed since the answer was begun, or says what it replaces", async () => {
  // Three cases against the texts known at the start. In a.ts the answer changes the first line
  // and the user the last, with blank lines between, so both survive. In b.ts both changed the
  // same line, so the answer wins and "mine" is kept elsewhere. c.ts is still as it was known, so
  // it is replaced without a warning.
  const app = host.addApp({ "a.ts": "one\n\n\n\n\n\nmine\n", "b.ts": "mine\n", "c.ts": "old\n" });
  const texts = Object.fromEntries(
    await Promise.all(
      Object.entries({ "a.ts": "one\n\n\n\n\n\nlast\n", "b.ts": "one\n", "c.ts": "old\n" }).map(
        async ([path, text]) => [path, await keepBytes(Buffer.from(text))] as const,
      ),
    ),
  );
  const tags = [write("a.ts", "ONE\n\n\n\n\n\nlast"), write("b.ts", "two"), write("c.ts")];
  const { outputs, message } = await apply(app, tags, { knownFiles: { texts } });
  expect(outputs).toEqual([
    "warning: b.ts had changed since the answer was begun, and was replaced",
  ]);
  const [, place = ""] = /kept in the folder ([^\n<]*)/.exec(message?.content ?? "") ?? [];
  expect(readFileSync(join(place, "b.ts"), "utf8")).toBe("mine\n");
  expect(["a.ts", "b.ts", "c.ts"].map((path) => read(app, path))).toEqual([
    "ONE\n\n\n\n\n\nmine\n",
    "two\n",
    "new\n",
  ]);
});

test.each([
  ["answer of an earlier version", undefined],
  ["answer that has waited for months", { texts: { "a.ts": "0".repeat(40) } }],
])("merges the %s with the changes since its commit", async (_name, knownFiles) => {
  const app = host.addApp({ "a.ts": "one\nroutes\nlast\n" });
  // Taken before the next write, so that this commit holds the text without "about" and can serve
  // as the common base of the merge.
  const sourceCommitHash = app.git("rev-parse", "HEAD");
  writeFiles(app.folder, { "a.ts": "one\nroutes\nabout\nlast\n" });
  const tags = [write("a.ts", "ONE\nroutes\nmenu\nlast")];
  const { outputs } = await apply(app, tags, {
    sourceCommitHash,
    ...(knownFiles && { knownFiles }),
  });
  expect(outputs).toEqual([]);
  // Both sides have inserted a line after "routes". Neither insertion is dropped or reported as a
  // conflict: "about" from the disk comes first, then "menu" from the answer.
  expect(read(app, "a.ts")).toBe("ONE\nroutes\nabout\nmenu\nlast\n");
});

test("keeps a file that somebody has made since where the answer has a new one", async () => {
  const app = host.addApp({ "a.csv": "mine\n", "old.csv": "old\n" });
  // Null says that there was no such file when the answer was begun. So a.csv, which exists now,
  // must be somebody else's and earns a warning. b.csv exists by the time it is written too, but
  // through the answer's own move, and c.csv does not exist at all; neither is reported.
  const knownFiles = { texts: { "a.csv": null, "b.csv": null, "c.csv": null } };
  const move = '<velkrin-studio-rename from="old.csv" to="b.csv"></velkrin-studio-rename>';
  const tags = [write("a.csv"), move, write("b.csv"), write("c.csv")];
  const { outputs, message } = await apply(app, tags, { knownFiles });
  expect(outputs).toEqual([
    "warning: a.csv had changed since the answer was begun, and was replaced",
  ]);
  const [, place = ""] = /kept in the folder ([^\n<]*)/.exec(message?.content ?? "") ?? [];
  expect(readFileSync(join(place, "a.csv"), "utf8")).toBe("mine\n");
});

test("a file that the answer copies and deletes, or moves, is copied before", async () => {
  const app = host.addApp({ "a.ts": "a", "old/b.ts": "b", "c.ts": "c", "e.ts": "e" });
  const copy = (from: string, to: string) => tag("copy", { from, to });
  const deletions = ["a.ts", "e.ts", "old/"].map((path) => tag("delete", { path }));
  const move = tag("rename", { from: "c.ts", to: "d.ts" });
  const copies = [copy("a.ts", "new/a.ts"), copy("old/b.ts", "e.ts"), copy("c.ts", "c.bak")];
  // The deletions come first in the answer, yet the copies still find their sources. e.ts is both
  // deleted and the target of a copy: its old text goes and the "b" from old/b.ts stays. The edit
  // then finds new/a.ts, which exists through the copy alone.
  const { outputs } = await apply(app, [...deletions, move, ...copies, edit("new/a.ts", "a", "A")]);
  expect(outputs).toEqual([]);
  expect(app.git("ls-files")).toBe("c.bak\nd.ts\ne.ts\nnew/a.ts");
  expect([read(app, "new/a.ts"), read(app, "e.ts")]).toEqual(["A", "b"]);
});

// The second row spells the same move as a copy and a deletion, and must end like the rename in
// the first row.
test.each([
  [tag("rename", { from: "home.ts", to: "index.ts" })],
  [tag("copy", { from: "home.ts", to: "index.ts" }), tag("delete", { path: "home.ts" })],
])("a file may come in place of one that is renamed, and is edited there: %s", async (...tags) => {
  const app = host.addApp({ "home.ts": "one home", "index.ts": "one index" });
  const move = tag("rename", { from: "index.ts", to: "old.ts" });
  // Both files contain "one", so an edit that reached the wrong one would show: index.ts must be
  // the former home.ts by then, while old.ts keeps its text.
  await apply(app, [move, ...tags, edit("index.ts", "one", "two")]);
  expect(app.git("ls-files")).toBe("index.ts\nold.ts");
  expect([read(app, "index.ts"), read(app, "old.ts")]).toEqual(["two home", "one index"]);
});

test("a file is deleted before another one takes its place, or by the new name of its folder", async () => {
  const app = host.addApp({ "a.ts": "a", "b.ts": "b", "old/c.ts": "c", "old/d.ts": "d" });
  const moves = [
    ["a.ts", "b.ts"],
    ["old", "new"],
  ].map(([from = "", to = ""]) => tag("rename", { from, to }));
  // b.ts must go before a.ts can take its name. There is no new/d.ts when the answer starts: the
  // path names old/d.ts as it is called after the folder's rename, and that file must be gone in
  // the end.
  const deletions = ["b.ts", "new/d.ts"].map((path) => tag("delete", { path }));
  const { outputs } = await apply(app, [...deletions, ...moves, write("b.ts")]);
  expect(outputs).toEqual([]);
  expect(app.git("ls-files")).toBe("b.ts\nnew/c.ts");
});

test("a copy that the answer makes before it edits the file holds the old text", async () => {
  const app = host.addApp({ "a.csv": "old", "b.csv": "old" });
  const copy = (from: string, to: string) => tag("copy", { from, to });
  const backup = [copy("a.csv", "a-2025.csv"), edit("a.csv", "old", "new")];
  // Between copies and edits the order in the answer counts. a-2025.csv is copied ahead of the
  // edit of a.csv and holds "old"; a-2026.csv and c.csv are copied after the edits of their
  // sources and hold "new".
  const others = [copy("a.csv", "a-2026.csv"), edit("b.csv", "old", "new"), copy("b.csv", "c.csv")];
  await apply(app, [...backup, ...others]);
  const paths = ["a-2025.csv", "a.csv", "a-2026.csv", "b.csv", "c.csv"];
  expect(paths.map((path) => read(app, path))).toEqual(["old", "new", "new", "new", "new"]);
});

test("a replaced file keeps its line ends and its byte-order mark, and each file ends with a line end", async () => {
  const app = host.addApp({ "a.csv": "\uFEFFname\r\nAnna\r\n" });
  await apply(app, [write("a.csv", "name\nBert"), write("b.csv", "name\nBert")]);
  // The answer sends bare line feeds, no mark and no final line end. The replaced file gets all
  // three in the old file's manner, whereas b.csv, which has no predecessor, gets plain line
  // feeds.
  expect(read(app, "a.csv")).toBe("\uFEFFname\r\nBert\r\n");
  expect(read(app, "b.csv")).toBe("name\nBert\n");
});

test("applies the tags in the fixed order, whatever their order in the answer, as one commit", async () => {
  // The square brackets in the file name are a pattern to git's path arguments, so the file must
  // be renamed and committed under its literal name.
  const app = host.addApp({
    "a.ts": "one",
    "old/x.ts": "x",
    "lib/[id].ts": "id",
    ".gitignore": ".env",
  });
  const { result, message } = await apply(
    app,
    [
      write("old", "a file where a folder was"),
      write("a.ts", "first"),
      write("a.ts", "last"),
      write(".env"),
      tag("copy", { from: "src/b.ts", to: "copy.ts" }),
      edit("src/b.ts", "one", "two"),
      tag("rename", { from: "a.ts", to: "src/b.ts" }),
      tag("rename", { from: "lib", to: "src/lib" }),
      tag("delete", { path: "old" }),
      sql("ignored without a database"),
    ],
    { chatSummary: " Tidying up " },
  );

  expect(result).toEqual({ updatedFiles: true });
  expect(["a.ts", "src/b.ts", "copy.ts"].map((path) => read(app, path))).toEqual([
    "last\n",
    "two",
    "two",
  ]);
  // The summary is trimmed before it heads the subject. The five files are a.ts, old, src/b.ts,
  // copy.ts and the ignored .env; a.ts counts once although it is written twice.
  expect(app.git("log", "--format=%s")).toBe(
    "Tidying up - wrote 5 file(s), renamed 2 file(s), deleted 1 file(s)\nFirst",
  );
  expect(app.git("ls-files").split("\n")).toEqual([
    ".gitignore",
    "a.ts",
    "copy.ts",
    "old",
    "src/b.ts",
    "src/lib/[id].ts",
  ]);
  expect(app.git("status", "--porcelain")).toBe("");
  expect(message).toMatchObject({
    approvalState: "approved",
    commitHash: app.git("rev-parse", "HEAD"),
  });
});

// The second column lists the contents that prices.ts gets in turn, with a commit before each one
// after the first. In the last row the file ends as the chat had left it, but commits lie in
// between, so it is no longer credited to the chat.
test.each([
  ["as it has left it", "1", "prices.ts (Prices)", "changed by earlier answers"],
  ["unless others have changed it", "2", "prices.ts", "edited outside of Morvint Studio"],
  ["unless others have put it back", "1 2 1", "prices.ts", "edited outside of Morvint Studio"],
])("names the chat whose uncommitted file goes into the commit, %s", async (_, texts, file, by) => {
  const app = host.addApp();
  const record = randomUUID();
  const chatId = host.addChat(app.id, { title: "Prices" });
  // The request id of this message is the same as the record of the change below; through it a
  // recorded file leads back to the chat and its title.
  db.insert(messages).values({ chatId, role: "assistant", content: "", requestId: record }).run();
  const place = { folder: app.folder, record };
  const written = { "prices.ts": "1", "sizes/a.json": "[]", "sizes/b.json": "[]" };
  await recordChange(place, Object.keys(written), async () => app.write(written));
  for (const [index, text] of texts.split(" ").entries()) {
    // Commits what the previous round has staged. The files in sizes/ are never staged here, so
    // they are still uncommitted when the answer comes.
    if (index > 0) app.git("commit", "--quiet", "--message=Prices");
    app.write({ "prices.ts": text });
    app.git("add", "prices.ts");
  }
  const { result } = await apply(app, [write("a.ts")]);
  // Files of a new folder are named together by their folder. One file from outside is enough for
  // the subject to say "edited outside", even while sizes/ is still credited to the chat.
  expect(result).toEqual({ updatedFiles: true, extraFiles: [file, "sizes/ (Prices)"] });
  expect(app.git("log", "--format=%s", "-1")).toBe(`wrote 1 file(s) + extra files ${by}`);
});

test("amends outside edits into the commit, and commits nothing for identical content", async () => {
  const app = host.addApp({ "a.ts": "same" });
  // Looks like a temporary file left by an interrupted write. It must not turn up among the extra
  // files below.
  const leftByKill = `.${randomUUID()}.tmp`;
  app.write({ "by-hand.ts": "mine", "staged.ts": "mine", [leftByKill]: "half" });
  app.git("add", "staged.ts");
  // The file has no final line end, and the answer's text is the same, so no line end is added
  // just for its sake. Without a change of its own, the answer also leaves by-hand.ts and
  // staged.ts uncommitted; the next answer takes them along.
  expect(await apply(app, [write("a.ts", "same")])).toMatchObject({
    result: { updatedFiles: false },
    message: { approvalState: "approved", commitHash: null },
  });

  const { result, message } = await apply(app, [write("a.ts")]);
  expect(result).toEqual({ updatedFiles: true, extraFiles: ["by-hand.ts", "staged.ts"] });
  expect(app.git("log", "--format=%H %s", "-1")).toBe(
    `${message?.commitHash} wrote 1 file(s) + extra files edited outside of Morvint Studio`,
  );
});

test("windows forget the last type check when an answer has changed files", async () => {
  const app = host.addApp({ "a.ts": "same" });
  const forgotten = async (...tags: string[]) => {
    // The epoch is taken before the answer is applied, so that the second call returns just what
    // was published since then.
    const { currentEpoch } = queryInvalidationBus.synchronize();
    await apply(app, tags);
    return queryInvalidationBus
      .synchronize(currentEpoch)
      .invalidations.flatMap((one) => one.scopes)
      .filter(({ family }) => family === "problems");
  };
  expect(await forgotten(write("a.ts", "same"))).toEqual([]);
  expect(await forgotten(write("a.ts"))).toEqual([{ family: "problems", appId: app.id }]);
});

test("two chats of one app get a commit each", async () => {
  const app = host.addApp();
  // The approval lock is held per chat, so it does not keep these two apart. The claim on the
  // repository does, and without it one commit could take in the other's file.
  const applied = await Promise.all([apply(app, [write("a.ts")]), apply(app, [write("b.ts")])]);
  const filesOf = (hash?: string | null) => app.git("show", "--name-only", "--format=", `${hash}`);
  expect(applied.map(({ message }) => filesOf(message?.commitHash))).toEqual(["a.ts", "b.ts"]);
});

test("an edit of a file that the answer writes lands in it, also one that only fits after a later edit", async () => {
  const app = host.addApp();
  // The first edit finds no "two" in the written text. It fits once the second has turned "one"
  // into "two", so an edit that fails must be tried again after the others: one, two, three.
  const edits = [edit("a.ts", "two", "three"), edit("a.ts", "one", "two")];
  const { outputs } = await apply(app, [write("a.ts", "one\nlast"), ...edits]);
  expect([read(app, "a.ts"), outputs]).toEqual(["three\nlast\n", []]);
});

test("reports the tags that it skips and applies the rest", async () => {
  const app = host.addApp({ "a.ts": "one", "taken.ts": "two", "steps.ts": "1" });
  // The first step makes "1" into "2", so the second finds nothing to replace, then or later, and
  // the third makes "2" into "3". A failed step must not stop those behind it.
  const steps = [
    edit("steps.ts", "1", "2"),
    edit("steps.ts", "1", "x"),
    edit("steps.ts", "2", "3"),
  ];
  const edits = [edit("a.ts", "absent", "x"), edit("gone.ts", "one", "x"), ...steps];
  const missing = { from: "gone.ts", to: "b.ts" };
  const { outputs } = await apply(app, [
    ...edits,
    tag("copy", missing),
    tag("rename", missing),
    tag("rename", { from: "a.ts", to: "taken.ts" }),
    write(".env", "KEY=[redacted]"),
    write("c.ts"),
  ]);
  expect(outputs).toEqual([
    "warning: Skipped renaming gone.ts to b.ts",
    "warning: Skipped renaming a.ts to taken.ts",
    "warning: Skipped the edit of a.ts",
    "warning: Skipped the edit of gone.ts",
    "warning: Skipped the edit of steps.ts",
    "error: Failed to copy gone.ts to b.ts",
    "error: Skipped writing .env",
  ]);
  expect(read(app, "steps.ts")).toBe("3");
  expect(app.git("show", "--name-only", "--format=").split("\n")).toEqual(["c.ts", "steps.ts"]);
});

test("a failed commit is an error, and the answer stays a proposal", async () => {
  const app = host.addApp();
  // Git refuses to change its index while this file exists, so the failure comes after the
  // answer's files have been written.
  app.write({ ".git/index.lock": "" });
  expect(await apply(app, [write("a.ts")])).toMatchObject({
    result: { error: expect.stringContaining("index.lock") },
    message: { approvalState: null },
  });
});

test("an answer whose commit has failed is applied once when it is approved again", async () => {
  const app = host.addApp({ "a.ts": "[\n  one,\n]\n", "b.ts": "one\n\n\n\nlast\n", "c.ts": "c\n" });
  app.write({ ".git/index.lock": "" });
  const response = [
    edit("a.ts", "  one,", "  one,\n  two,"),
    write("b.ts", "two\n\n\n\nlast"),
    write("new/d.ts", "d"),
    tag("delete", { path: "c.ts" }),
  ].join("\n");
  // Both approvals and the tool's change below must belong to one turn. A message without a
  // request id would get a new random one at each approval.
  const requestId = randomUUID();
  const answer = addAnswer(host.addChat(app.id), response, { requestId });
  // Calls the function directly, since the apply helper would make a new answer each time.
  const approve = () => processFullResponseActions(response, answer.chatId, answer);
  // A tool of the same turn has made this change, which stays.
  await writeForTurn({ appId: app.id, requestId }, "test", ["a.ts"], async () =>
    app.write({ "a.ts": "[\n  zero,\n  one,\n]\n" }),
  );
  expect((await approve()).error).toContain("index.lock");
  // The first attempt has already written "two" at the top of b.ts. This is a change by the user
  // between the attempts, and the second must keep it.
  app.write({ "b.ts": "two\n\n\n\nmine\n" });
  rmSync(join(app.folder, ".git/index.lock"));

  // The search text "  one," still matches after the first attempt, so applying the edit on top of
  // it would insert "  two," twice. The attempt is taken back first, while the tool's "zero" and
  // the user's "mine" stay.
  expect(await approve()).toEqual({ updatedFiles: true });
  expect(["a.ts", "b.ts", "new/d.ts"].map((path) => read(app, path))).toEqual([
    "[\n  zero,\n  one,\n  two,\n]\n",
    "two\n\n\n\nmine\n",
    "d\n",
  ]);
  expect(existsSync(join(app.folder, "c.ts"))).toBe(false);
  expect(app.git("status", "--porcelain")).toBe("");
});

test("an edit beside the markers of a conflict does not commit them", async () => {
  // The blank lines keep the first line out of the conflict, so the edit of "start" fits while the
  // markers surround the last line alone.
  const app = host.addApp({ "a.txt": "start\n\n\n\n\nbase\n" });
  const commit = (end: string) => {
    app.write({ "a.txt": `start\n\n\n\n\n${end}\n` });
    app.git("commit", "--quiet", "--all", "-m", end);
    return app.git("rev-parse", "HEAD");
  };
  app.git("checkout", "--quiet", "-b", "theirs");
  commit("theirs");
  app.git("checkout", "--quiet", "main");
  const ours = commit("ours");
  // Git exits with an error at a conflict, which makes the helper throw. The merge stays open,
  // with a.txt unmerged.
  expect(() => app.git("merge", "theirs")).toThrow();

  const { result } = await apply(app, [edit("a.txt", "start", "begin")]);
  expect(result.error).toContain("a.txt still has conflict markers");
  expect([app.git("rev-parse", "HEAD"), app.git("status", "--porcelain")]).toEqual([
    ours,
    "UU a.txt",
  ]);
  // The edit stays in the file although the commit was refused, and the markers are still there
  // for the user to resolve.
  expect(read(app, "a.txt")).toMatch(/^begin[^]+<<<<<<< HEAD/);

  // Removing the markers is enough; the test does not stage the file. The merge is then finished
  // in a commit of its own, below that of the answer, so the two are not mixed.
  app.write({ "a.txt": "both\n" });
  expect((await apply(app, [write("b.txt")])).result).toEqual({ updatedFiles: true });
  const subjects = app.git("log", "-2", "--first-parent", "--format=%s").split("\n");
  expect(subjects).toEqual([expect.stringContaining("wrote 1 file(s)"), "Merge branch 'theirs'"]);
});

test("an answer changes nothing while a rebase has stopped at a conflict", async () => {
  const app = host.addApp({ "a.txt": "base\n" });
  const commit = (text: string) => {
    app.write({ "a.txt": text });
    app.git("commit", "--quiet", "--all", "-m", text);
  };
  app.git("checkout", "--quiet", "-b", "mine");
  commit("mine\n");
  app.git("checkout", "--quiet", "main");
  commit("theirs\n");
  // Checks out "mine" and replays it onto main. At the conflict git stops without a current
  // branch, and a commit made now would get in the way of the one that waits.
  expect(() => app.git("rebase", "main", "mine")).toThrow();
  const state = () => [app.git("rev-parse", "HEAD"), app.git("status", "--porcelain")];
  const stopped = state();

  expect((await apply(app, [write("b.txt")])).result.error).toContain("rebase in progress");
  // Unlike the merge above, resolving the text does not suffice here: answers are refused until
  // the rebase itself has been continued.
  app.write({ "a.txt": "both\n" });
  expect((await apply(app, [write("b.txt")])).result.error).toContain("rebase in progress");
  expect(state()).toEqual(stopped);
  app.git("add", "a.txt");
  // The command "true" stands in for the editor and ends at once, so git keeps the commit message
  // and does not wait for input.
  app.git("-c", "core.editor=true", "rebase", "--continue");

  expect((await apply(app, [write("b.txt")])).result).toEqual({ updatedFiles: true });
  expect(app.git("log", "-2", "--format=%s", "mine")).toMatch(/wrote 1 file\(s\)\nmine$/);
});

test("writes into a chat project without touching git", async () => {
  // The chat project is given the folder of an app that has a repository, so that git can show the
  // new file as untracked: neither staged nor committed.
  const { folder, git } = host.addApp();
  const project = db
    .insert(apps)
    .values({ name: "Notes", path: "", type: "chat", directory: folder })
    .returning()
    .get();
  expect((await apply(project, [write("note.md")])).result).toEqual({ updatedFiles: true });
  expect(git("status", "--porcelain")).toBe("?? note.md");
});

describe("unsafe paths", () => {
  test.each([".", "../other", "out/secret.txt", ".git"])(
    "deleting %s refuses the whole answer",
    async (path) => {
      const app = addLinkedApp();
      // The write comes first in the answer, yet a.ts must not appear. The targets of deletions
      // are checked before any tag is carried out, and the refusal returns before outputs are
      // appended.
      const { result, message, outputs } = await apply(app, [
        write("a.ts"),
        tag("delete", { path }),
      ]);
      expect(result.error).toMatch(
        / No actions from this response were applied\. Skipped: 1 write, 1 delete\.$/,
      );
      expect([message?.approvalState, outputs, existsSync(join(app.folder, "a.ts"))]).toEqual([
        null,
        [],
        false,
      ]);
    },
  );

  test.each([
    write("../escaped.ts"),
    write("out/new.txt"),
    write("out/secret.txt"),
    write("out"),
    write(".git/hooks/pre-commit"),
    tag("rename", { from: "out/secret.txt", to: "stolen.txt" }),
    tag("rename", { from: "README.md", to: "out/README.md" }),
  ])("%s stops the answer before any file is written", async (unsafe) => {
    const app = addLinkedApp();
    const { result, message } = await apply(app, [write("a.ts"), unsafe]);
    expect(result.error).toMatch(/^(Unsafe path|Cannot modify)/);
    expect(message?.approvalState).toBeNull();
    // Looks at the folders themselves, as the error alone would not show whether a.ts had been
    // written before the other tag was reached.
    expect(readdirSync(app.folder).toSorted()).toEqual([".git", "README.md", "out"]);
    expect(readdirSync(app.outside)).toEqual(["secret.txt"]);
  });

  // The ledger is reached by a path with "./", through a link, by an edit, as the target of a
  // copy, and by renaming or deleting a folder above it. Comparing the path as written would miss
  // several of these.
  test.each([
    write("./.morvint/missions/launch/consensus.md"),
    write("link.md"),
    edit(".morvint/missions/launch/consensus.md", "true", "false"),
    tag("copy", { from: "README.md", to: ".morvint/missions/launch/consensus.md" }),
    tag("rename", { from: ".morvint/missions", to: "old" }),
    tag("delete", { path: ".morvint" }),
  ])("%s leaves the ledger of a mission alone", async (unsafe) => {
    const ledger = ".morvint/missions/launch/consensus.md";
    const app = host.addApp({ [ledger]: "HITL_ENABLED: true" });
    // A relative link target is resolved from the folder of the link, here the app's own, so
    // link.md leads to the ledger.
    symlinkSync(ledger, join(app.folder, "link.md"));
    const { result } = await apply(app, [write("a.ts"), unsafe]);
    expect(result.error).toContain("is a mission's ledger");
    expect(read(app, ledger)).toBe("HITL_ENABLED: true");
    expect(existsSync(join(app.folder, "a.ts"))).toBe(false);
  });

  test("an edit or copy outside the app is reported, and the rest applied", async () => {
    const app = addLinkedApp();
    const { outputs } = await apply(app, [
      write("a.ts"),
      edit("../b.ts", "a", "b"),
      tag("copy", { from: "README.md", to: "out/README.md" }),
    ]);
    // Edits and copies fail one by one, in contrast to the writes, renames and deletions above,
    // which stop the whole answer.
    expect(outputs).toEqual([
      "error: Error applying search-replace to ../b.ts",
      "error: Failed to copy README.md to out/README.md",
    ]);
    expect(read(app, "a.ts")).toBe("new\n");
  });

  test("copies attachments and media, and nothing from outside the app", async () => {
    const app = addLinkedApp();
    const media = getAppMediaDir(app.folder);
    mkdirSync(media, { recursive: true });
    // The link lies in the media folder but leads out of the app, so its location is allowed and
    // its target is not.
    symlinkSync(join(app.outside, "secret.txt"), join(media, "link.png"));
    app.write({ ".morvint/media/stored.png": "picture" });
    // Ties the name by which an answer asks for the attachment to the file name under which it is
    // stored.
    await storeMediaManifestEntries(app.folder, [
      {
        requestedLogicalName: "logo.png",
        originalName: "logo.png",
        storedFileName: "stored.png",
        mimeType: "image/png",
        sizeBytes: 7,
        createdAt: new Date().toISOString(),
      },
    ]);
    const copy = (from: string, to = "x") =>
      executeCopyTag({ from, to, appId: app.id, requestId: "copy" });

    await copy("attachments:logo.png", "public/a.png");
    await copy(join(media, "stored.png"), "public/b.png");
    // "public" exists by now through the copies before, and "new/" is marked as a folder by its
    // slash. Both get the attachment under its logical name, logo.png, not as stored.png.
    for (const folder of ["public", "new/"]) await copy("attachments:logo.png", folder);
    await expect(copy("attachments:other.png")).rejects.toThrow(
      "Attachment does not exist: attachments:other.png",
    );
    await expect(copy(join(app.outside, "secret.txt"))).rejects.toThrow("only allowed within");
    await expect(copy(join(media, "link.png"))).rejects.toThrow("outside the app");
    await expect(copy("out/secret.txt")).rejects.toThrow("outside the app");
    // The copies are staged at once. The refused ones had "x" as their target, and its absence
    // shows that they left nothing behind in the index.
    expect(app.git("diff", "--cached", "--name-only").split("\n")).toEqual([
      "new/logo.png",
      "public/a.png",
      "public/b.png",
      "public/logo.png",
    ]);
    expect(read(app, "public/a.png")).toBe("picture");
  });
});
