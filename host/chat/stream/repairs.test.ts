/*
 * Runs whole chat turns against a scripted model and checks when the host asks it again for
 * something that its answer got wrong, left out or broke off. A test opens an app from a map of
 * files, queues the model's replies in order, sends a prompt, then looks at the last request, the
 * answer shown to the user, and the files or the commit. The queue serves first answers, repairs,
 * continuations and sub-agents alike, so the order of replies is the order of the expected
 * requests. A final reply such as "Never asked for" is a spare that one request too many would use
 * up; counts of requests catch the same.
 */
import { readFileSync } from "node:fs";
import { maskSecrets } from "#host/base/secret-files.ts";
import { join } from "node:path";
import { expect, test } from "vitest";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { searchReplaceTag, startTurnHost, writeTag } from "../test-support/turn-host.ts";

/**
 * The tests share these handles. Requests are counted anew in a test but add up over its turns, so
 * a later count includes the earlier turns. What `app.git` returns lacks the final line break, so
 * a file that holds "one\n" is compared with "one"; tests that care for the exact end read the
 * file from disk.
 */
const { model, openChat, sentText } = startTurnHost();

/**
 * An open tag with part of its content. Joined directly with `restOfFile` it makes one complete
 * write of a.ts with `const a = 1;`, so a space or line break added at the seam would show up in
 * the file.
 */
const halfFile = '<velkrin-studio-write path="a.ts">\nconst a';
const restOfFile = " = 1;\n</velkrin-studio-write>";
/**
 * Its search text must not occur in the a.ts of a test that uses it, or the edit would fit and no
 * repair would be asked for.
 */
const mismatch = searchReplaceTag("a.ts", "no such line", "two");

test("an edit that does not match is retried once, then asked for as a whole file", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  // The first two replies are the answer and its one retry as an edit; the third answers the
  // demand for a whole file. That makes three requests, and the fourth reply has to stay unused.
  model.reply(mismatch, mismatch, writeTag("a.ts", "two"), "Never asked for");
  expect(await chat.send("Edit")).toMatchObject({ outcome: "completed", updatedFiles: true });

  expect(model.requests).toHaveLength(3);
  // The index counts the messages of the last request from its end, not the requests: -3 is the
  // first demand for a repair, -2 the model's second failing edit, -1 the demand for a whole file.
  // The `s` flag lets the dot pass line breaks between the error and the present text.
  expect(sentText(-3)).toMatch(/File path: a\.ts\nError: .*present text of a\.ts:\n```\none\n/s);
  expect(sentText(-2)).toBe(mismatch);
  expect(sentText(-1)).toContain("with `velkrin-studio-write` instead");
  const answer = await chat.answer();
  // One notice for each of the two failed tries. Since the whole file settled the matter, there is
  // no report of a skipped edit.
  expect(answer.match(/Could not apply Turbo Edits/g)).toHaveLength(2);
  expect(answer).not.toContain("Skipped the edit");
  expect(app.git("show", "HEAD:a.ts")).toBe("two");
});

test("only the edit that fails is written again, for the file as the others leave it", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\nlast\n", "b.ts": "one\n" });
  // This edit is carried out although the one before it fails. The repair then builds on its
  // result: a.ts goes from "one\nlast" to "one\ntwo\nlast", and only there does the new search
  // "two\nlast" fit, which leaves "one\ntwo".
  const fits = searchReplaceTag("a.ts", "one", "one\ntwo");
  model.reply(
    mismatch + fits + searchReplaceTag("c.ts", "one", "1") + searchReplaceTag("b.ts", "no", "1"),
    searchReplaceTag("a.ts", "two\nlast", "two") + searchReplaceTag("b.ts", "one", "1"),
  );
  await chat.send("Edit");
  // The text shown to the model must already have "two" in it. With the text from before the
  // answer, the model would aim its new edit at lines that have changed since.
  expect(sentText()).toContain("present text of a.ts:\n```\none\ntwo\nlast\n");
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe("one\ntwo\n1");
  const answer = await chat.answer();
  // In the stored answer the edit that fitted stays as written, while the failed one gives way to
  // its new version. The edit of c.ts got no new version, so it alone is reported.
  expect(answer).toContain(fits);
  expect(answer).not.toContain(mismatch);
  expect(answer.match(/Skipped the edit of \S+\.ts/g)).toEqual(["Skipped the edit of c.ts"]);
});

test("an edit of a file with secrets is made on what the model is shown of it", async () => {
  const { app, chat } = await openChat({ ".env": "KEY=hidden\nMODE=old\n" });
  const edit = (search: string, replace: string) => searchReplaceTag(".env", search, replace);
  // The text as the model sees it, with the value masked. The second reply searches for this whole
  // text and changes only the MODE line, as the dot in its pattern stops at the line break.
  const shown = maskSecrets("KEY=hidden\nMODE=old\n", ".env");
  model.reply(edit("KEY=h", "KEY=h"), edit(shown, shown.replace(/MODE=.*/, "MODE=new")));
  await chat.send("Edit");
  expect(sentText()).toContain(`present text of .env:\n\`\`\`\n${shown}`);
  // The edit was written on masked text, yet the real value has to be on disk afterwards. Writing
  // the model's text as it stands would replace the secret by its mask.
  expect(readFileSync(join(app.folder, ".env"), "utf8")).toBe("KEY=hidden\nMODE=new\n");
});

test("an edit that fits only after another one is written again as it was", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  const second = searchReplaceTag("a.ts", "two", "2");
  // The edit of "two" comes before the one that brings "two" into the file, so it fails at first.
  // Once the other is applied the file is "one\ntwo", and the same edit, repeated unchanged, turns
  // it into "one\n2".
  model.reply(second + searchReplaceTag("a.ts", "one", "one\ntwo"), second);
  await chat.send("Edit");
  expect(app.git("show", "HEAD:a.ts")).toBe("one\n2");
});

test("an edit that fits is applied once, however often the model writes it", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n", "b.ts": "one\n" });
  const fits = searchReplaceTag("b.ts", "one", "one\ntwo");
  // The same edit stands twice in the first answer and once more in the second. Its replacement
  // still contains "one", so it would fit again each time: a second application would give
  // "one\ntwo\ntwo" in b.ts.
  model.reply(mismatch + fits + fits, searchReplaceTag("a.ts", "one", "1") + fits);
  await chat.send("Edit");
  expect(model.requests).toHaveLength(2);
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe("1\none\ntwo");
});

test("a path with a slash before it means the same file, also where an edit is made anew", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n", "b.ts": "one\n" });
  // Both changes concern one file under two spellings and lead to the same text. The failing edit
  // below is written with a slash and repaired without one, and has to count as settled
  // nevertheless.
  const changed = searchReplaceTag("/a.ts", "one", "one\ntwo") + writeTag("a.ts", "one\ntwo");
  model.reply(
    changed + searchReplaceTag("/b.ts", "no such line", "1"),
    searchReplaceTag("b.ts", "one", "1"),
  );
  await chat.send("Edit");
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe("one\ntwo\n1");
  expect(await chat.answer()).not.toContain("Skipped");
});

test("an edit of a file that does not exist is replaced by that of the right one", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  // The repair names another file than the failed edit did. It still counts as its replacement, so
  // nothing is reported as skipped for b.ts.
  model.reply(searchReplaceTag("b.ts", "one", "1"), searchReplaceTag("a.ts", "one", "1"));
  await chat.send("Edit");
  expect(app.git("show", "HEAD:a.ts")).toBe("1");
  expect(await chat.answer()).not.toContain("Skipped");
});

test("of two edits of a file, the one that is not written again is reported", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\ntwo\nthree\n" });
  // Both edits of a.ts fail, so the path alone cannot tell which of them the single new edit
  // replaces. The new one shares the line "one" with the first edit and nothing with this one,
  // which therefore stays in the answer and is reported.
  const dropped = searchReplaceTag("a.ts", "no\nthree", "no\n3");
  model.reply(
    searchReplaceTag("a.ts", "no\none", "no\n1") + dropped,
    searchReplaceTag("a.ts", "one\ntwo", "1\ntwo"),
  );
  await chat.send("Edit");
  expect(app.git("show", "HEAD:a.ts")).toBe("1\ntwo\nthree");
  const answer = await chat.answer();
  expect(answer).toContain(dropped);
  expect(answer.match(/Skipped the edit of a.ts/g)).toHaveLength(1);
});

test("an edit that is not written again is reported, also beside another of its file", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  // The second edit succeeds in the same file. That success must not hide the failed one, which
  // the model declines to write again.
  model.reply(mismatch + searchReplaceTag("a.ts", "one", "1"), "Sorry.");
  await chat.send("Edit");
  expect(app.git("show", "HEAD:a.ts")).toBe("1");
  expect(await chat.answer()).toContain("Skipped the edit of a.ts");
});

/**
 * Written literally, this would lose the line "two" of the file and put a remark in its place.
 */
const lazy = writeTag("a.ts", "1\n// ... rest unchanged");

test.each([
  ["is written again as a whole", writeTag("a.ts", "1\ntwo")],
  ["becomes an edit", searchReplaceTag("a.ts", "one", "1")],
])("a file that leaves code out %s", async (_, second) => {
  // The edit searches for "1", which only the shortened text has, not the file on disk. It falls
  // away with that text: applied after the repair it would give "3\ntwo", but "1\ntwo" is
  // expected. The comment in b.ts is ordinary content, so that file is written without a question.
  const { app, chat } = await openChat({ "a.ts": "one\ntwo\n" });
  const edit = searchReplaceTag("a.ts", "1", "3");
  model.reply(lazy + writeTag("b.ts", "// 1") + edit, second, "Never asked for");
  await chat.send("Edit");
  expect(model.requests).toHaveLength(2);
  expect(sentText()).toMatch(/rest unchanged" stands in place of code.*```\none\ntwo\n/s);
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe("1\ntwo\n// 1");
  expect(await chat.answer()).not.toContain(lazy);
});

test("a part of a module does not replace all of it", async () => {
  const { app, chat } = await openChat({ "a.ts": "const a = 1;\nexport { a };\n" });
  // The present file exports `a` and the first reply does not, although it leaves no remark about
  // omitted lines. The lost export is what gives it away as a part.
  model.reply(writeTag("a.ts", "const a = 2;"), writeTag("a.ts", "export const a = 2;"));
  await chat.send("Edit");
  expect(sentText()).toContain("exports nothing");
  expect(app.git("show", "HEAD:a.ts")).toBe("export const a = 2;");
});

test("a file that leaves code out again stays as it is, and the user is told", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\ntwo\n" });
  // The same shortened file comes back however often the model is asked. Reading from disk, not
  // from the commit, shows that the text was not even written in passing.
  model.reply(lazy, lazy, lazy);
  await chat.send("Edit");
  expect(readFileSync(join(app.folder, "a.ts"), "utf8")).toBe("one\ntwo\n");
  expect(await chat.answer()).toContain("Skipped writing a.ts");
});

test("an edit that changes nothing is written again", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  // Search and replacement are equal, so the edit would fit and still do nothing; that counts as a
  // failure here.
  model.reply(searchReplaceTag("a.ts", "one", "one"), searchReplaceTag("a.ts", "one", "1"));
  await chat.send("Edit");
  expect(sentText()).toContain("It changes nothing");
  expect(app.git("show", "HEAD:a.ts")).toBe("1");
});

test("a new file that may be a present one under another name is asked about once", async () => {
  const { app, chat } = await openChat({ "src/Index.tsx": "export default 1;\n" });
  const page = (path: string) => writeTag(path, "export default 2;");
  // The two paths differ only in the case of one letter. The second reply takes the spelling of
  // the present file, and a single file remains, with no twin beside it.
  model.reply(page("src/index.tsx"), page("src/Index.tsx"));
  await chat.send("Count");
  expect(sentText()).toContain("but there is src/Index.tsx, which would stay as it is");
  expect(app.git("ls-files")).toBe("src/Index.tsx");

  // Here the file name matches in another folder. The model confirms that it means a new file, so
  // both stay. Two requests in each turn make four, which shows that the confirmation ends the
  // matter.
  model.reply(page("Index.tsx"), "complete", "Never asked for");
  await chat.send("Show the number outside, too");
  expect(app.git("ls-files")).toBe("Index.tsx\nsrc/Index.tsx");
  expect(model.requests).toHaveLength(4);
});

test("rows that a list lacks are asked for once", async () => {
  const { app, chat } = await openChat();
  const short = writeTag("a.csv", "1,Anna\n... 2 more");
  // The claim after the tag is not believed, as the file itself has a line in place of two rows.
  // The second reply replaces the whole file with all three.
  model.reply(`${short}\nAll three are there.`, writeTag("a.csv", "1,Anna\n2,Bob\n3,Carl"));
  await chat.send("Write my customers");
  expect(sentText()).toMatch(/^a\.csv: "\.\.\. 2 more" stands in place of other lines/);
  expect(app.git("show", "HEAD:a.csv")).toBe("1,Anna\n2,Bob\n3,Carl");

  const answer = writeTag("b.csv", "1,Anna\n... 2 more");
  // This time the short form is wanted. The model's confirmation is kept out of the answer that
  // the user sees, and the file is not asked about again.
  model.reply(answer, "Complete. All are there.", "Never asked for");
  await chat.send("Write an example of a shortened list");
  expect(await chat.answer()).not.toContain("Complete");
  expect(model.requests).toHaveLength(4);
});

test.each(["build", "local-agent"] as const)(
  "in %s mode, stored entries that a new file reads under another name are asked about",
  async (requestedChatMode) => {
    const { chat } = await openChat({ "a.js": 'show(localStorage.getItem("orders"));\n' });
    // The new file reads the key "all", while a.js, whose read of "orders" is replaced by a call,
    // was the only reader of that key. What users have stored under "orders" would no longer be
    // found.
    const orders = 'const read = () => localStorage.getItem("all");\n';
    const [search, replace] = ['localStorage.getItem("orders")', "read()"];
    const change = { write_file: { file_path: "b.js", content: orders } };
    const use = { search_replace: { file_path: "a.js", search, replace } };
    // A build answer carries both changes as tags in one reply. The agent needs one reply for each
    // tool call and another to finish, and the question comes only after that.
    if (requestedChatMode === "build")
      model.reply(writeTag("b.js", orders) + searchReplaceTag("a.js", search, replace));
    else model.reply({ tools: change }, { tools: use }, "Done.");
    // Queued behind the replies of either mode, so the same confirmation answers the question in
    // both.
    model.reply("complete", "Never asked for");
    await chat.send("Use them elsewhere, too", { requestedChatMode });
    expect(sentText()).toMatch(/^The app now reads "all" .* no longer "orders"/);
    expect(await chat.answer()).not.toContain("complete");
  },
);

test("a new page without a route is asked about", async () => {
  const { app, chat } = await openChat({
    "src/App.tsx": 'import Index from "./pages/Index";\n<Routes>\n</Routes>\n',
  });
  const route = '<Routes>\n<Route path="/costs" element={<Costs />} />';
  // App.tsx keeps its routes as they are in the first answer, so nothing leads to this page. The
  // question makes the model add one, and two requests suffice.
  const page = writeTag("src/pages/Costs.tsx", "export default () => <h1>Costs</h1>;");
  const edit = searchReplaceTag("src/App.tsx", "<Routes>", route);
  model.reply(page, edit, "Never asked for");
  await chat.send("Add a page for the costs");
  expect(sentText()).toMatch(/^src\/pages\/Costs\.tsx: Nothing shows this new page/);
  expect(app.git("show", "HEAD:src/App.tsx")).toContain("<Costs />");
});

test("a new page whose route does not fit yet is not asked about", async () => {
  const { app, chat } = await openChat({
    "src/App.tsx": 'import Index from "./pages/Index";\n<Routes>\n</Routes>\n',
  });
  const route = (search: string) => searchReplaceTag("src/App.tsx", search, "<Costs />");
  // The route is there, but its search text `<Switch>` does not occur in App.tsx. The failed edit
  // is the thing to ask about; once it is repaired with `<Routes>`, the page is linked and no
  // further question is due.
  model.reply(writeTag("src/pages/Costs.tsx", "1") + route("<Switch>"), route("<Routes>"));
  await chat.send("Add a page for the costs");
  expect(sentText()).toContain("There was an issue");
  expect(app.git("show", "HEAD:src/App.tsx")).toContain("<Costs />");
  expect(model.requests).toHaveLength(2);
});

test("an edit that does not fit is not taken for a new page", async () => {
  const { app, chat } = await openChat({
    "src/App.tsx": 'import Index from "./pages/Index";',
    "src/pages/parts/Row.tsx": "one\n",
  });
  // The file lies below src/pages and App.tsx does not mention it, just as with a new page without
  // a route. It was there before the turn, though, so only the failed edit may cause a request.
  const edit = (search: string) => searchReplaceTag("src/pages/parts/Row.tsx", search, "two");
  model.reply(edit("1"), edit("one"), "Never asked for");
  await chat.send("Edit");
  expect(model.requests).toHaveLength(2);
  expect(app.git("show", "HEAD:src/pages/parts/Row.tsx")).toBe("two");
});

test("a new row in place of all others is asked about, and may replace them", async () => {
  // Nine rows with the ids 0 to 8, alike but for the id. `alone` holds just a tenth one with the
  // id 9, so writing it as the whole file would drop the other nine.
  const rows = Array.from({ length: 9 }, (_, id) => `  { id: ${id}, name: "Anna" },`).join("\n");
  const list = (text: string) => `export const all = [\n${text}\n];\n`;
  const { app, chat } = await openChat({ "a.ts": list(rows) });
  const alone = writeTag("a.ts", list('  { id: 9, name: "Bob" },').trim());
  const last = '  { id: 8, name: "Anna" },';
  model.reply(alone, searchReplaceTag("a.ts", last, `${last}\n  { id: 9, name: "Bob" },`));
  await chat.send("Add Bob");
  // The question gives both counts and shows the present text, so that the model can add its row
  // to it. `[^]` matches line breaks as well, unlike the dot.
  expect(sentText()).toMatch(/It had 9 lines such as .* and now has 1[^]*present text[^]*id: 7/);
  expect(app.git("show", "HEAD:a.ts").trim()).toBe(
    list(`${rows}\n  { id: 9, name: "Bob" },`).trim(),
  );

  // The same answer as in the first turn, but now the loss is intended. The confirmation lets it
  // through and does not appear in the answer; each turn takes two requests.
  model.reply(alone, "complete", "Never asked for");
  await chat.send("Only Bob is left");
  expect(await chat.answer()).toBe(alone);
  expect(app.git("show", "HEAD:a.ts")).not.toContain("Anna");
  expect(model.requests).toHaveLength(4);
});

test("a page may take the place of the app whose start the answer deletes, or loads from elsewhere", async () => {
  const page = (entry: string) => `<script type="module" src="/${entry}"></script>`;
  const { app, chat } = await openChat({
    "index.html": page("src/main.tsx"),
    "src/main.tsx": "start()",
    "src/App.tsx": "<App />",
  });
  const steps = [
    [page("src/start.tsx"), writeTag("src/start.tsx", "start()")],
    ["<h1>Closed</h1>", formatResponseTag("delete", { path: "src/" })],
  ] as const;
  // The second step works on what the first one left. First the page points to a start file that
  // the same answer writes, then it loads no script at all while the answer deletes src/. Either
  // would look like a page that cuts off its app, yet each step must do with one request.
  for (const [text, tag] of steps) {
    model.reply(`${tag}\n${writeTag("index.html", text)}`);
    await chat.send("Change the start");
    expect(readFileSync(join(app.folder, "index.html"), "utf8").trim()).toBe(text);
  }
  expect(model.requests).toHaveLength(2);
});

test("a file that the model has not seen is shown to it before it replaces that", async () => {
  const path = "src/components/ui/a.ts";
  const { app, chat } = await openChat({ [path]: "one\ntwo\n" });
  // The refusal leaves the file as it was: without a new version written in knowledge of the old
  // text, the first one is not carried out.
  model.reply(writeTag(path, "1"), "Sorry.");
  await chat.send("Edit");
  expect(sentText()).toMatch(/you had not seen.*```\none\ntwo\n/s);
  expect(readFileSync(join(app.folder, path), "utf8")).toBe("one\ntwo\n");
  expect(await chat.answer()).toContain(`Skipped writing ${path}`);

  // The second turn asks again, although the first had shown the text. Its last answer then holds
  // all of the file, so the third turn may replace it at once. That makes 2 + 2 + 1 = 5 requests.
  model.reply(writeTag(path, "1"), writeTag(path, "1\ntwo"));
  await chat.send("Again");
  model.reply(writeTag(path, "1"));
  await chat.send("Now without the second line");
  expect(app.git("show", `HEAD~:${path}`, `HEAD:${path}`)).toBe("1\ntwo\n1");
  expect(model.requests).toHaveLength(5);

  // An earlier answer that has written a long text is sent without it.
  const long = "line\n".repeat(500);
  // The long text has 500 lines of 5 characters, 2500 in all. As it is left out of the next turn's
  // request, the model no longer knows the file, and replacing it by "2" brings the question back.
  model.reply(writeTag(path, long), writeTag(path, "2"), "Sorry.");
  await chat.send("Much longer");
  await chat.send("Short again");
  expect(sentText()).toMatch(/you had not seen.*line/s);
});

test("what a model has written by a tool, it may replace by a tag", async () => {
  const { app, chat } = await openChat();
  const mode = { requestedChatMode: "local-agent" } as const;
  // The content reaches the model through its own tool call, which counts as having seen the file.
  // So the tag in the next turn goes through directly: two requests for the first turn and one for
  // the second.
  model.reply({ tools: { write_file: { file_path: "a.ts", content: "one\ntwo\n" } } }, "Done.");
  await chat.send("Write", mode);
  model.reply(writeTag("a.ts", "1"), "Never asked for");
  await chat.send("Shorten", mode);
  expect(model.requests).toHaveLength(3);
  expect(readFileSync(join(app.folder, "a.ts"), "utf8")).toBe("1\n");
});

const rename = (from: string, to: string) =>
  `<velkrin-studio-rename from="${from}" to="${to}"></velkrin-studio-rename>`;
const copyTag = (from: string, to: string) =>
  `<velkrin-studio-copy from="${from}" to="${to}"></velkrin-studio-copy>`;
/**
 * Files in the cases below start as "one", so "two" at the expected path proves that the edit
 * reached the right file with the right text.
 */
const editTo = (path: string) => searchReplaceTag(path, "one", "two");

// A row gives the end of the title, the path to check and the answer. The order in the answer is
// not always the order that counts: where a copy replaces old/c.ts, the edit stands first but must
// survive the copy. Where the source is edited too, b.ts has to come from a.ts as "one"; taken
// after that edit it would be "three" and `editTo` would not fit.
test.each([
  ["that was renamed", "b.ts", rename("a.ts", "b.ts") + editTo("b.ts")],
  ["that is renamed later", "b.ts", editTo("a.ts") + rename("a.ts", "b.ts")],
  ["by paths that begin with a slash", "b.ts", editTo("/a.ts") + rename("/a.ts", "/b.ts")],
  ["in a renamed folder", "lib/c.ts", rename("old/", "lib/") + editTo("lib/c.ts")],
  ["in a folder that is renamed later", "lib/c.ts", editTo("old/c.ts") + rename("old", "lib")],
  ["that is copied", "b.ts", copyTag("a.ts", "b.ts") + editTo("b.ts")],
  ["that is copied into a folder", "old/a.ts", copyTag("a.ts", "old") + editTo("old/a.ts")],
  ["that a copy replaces", "old/c.ts", editTo("old/c.ts") + copyTag("a.ts", "old/c.ts")],
  [
    "whose source is edited, too",
    "b.ts",
    copyTag("a.ts", "b.ts") + searchReplaceTag("a.ts", "one", "three") + editTo("b.ts"),
  ],
  ["that is new", "b.ts", writeTag("b.ts", "one") + editTo("b.ts")],
])("an edit finds a file %s in the same answer", async (_, path, answer) => {
  const { app, chat } = await openChat({ "a.ts": "one", "old/c.ts": "one" });
  model.reply(answer, "Never asked for");
  await chat.send("Edit");
  // One request means that the edit fitted at once; a repair could reach the same text and would
  // hide a wrong order.
  expect(model.requests).toHaveLength(1);
  expect(app.git("show", `HEAD:${path}`)).toBe("two");
});

test("a copy that would show a secret is not shown to the model either", async () => {
  const { chat } = await openChat({ ".env": "API_KEY=topsecret123\n" });
  const example = ".env.example";
  // The search is for the masked value, since that is the only form in which the model knows the
  // line. The check goes over all requests in full, as the value could slip in with the files as
  // well as with a question about the copy.
  const edit = searchReplaceTag(example, "API_KEY=[redacted]", "API_KEY=");
  model.reply(copyTag(".env", example) + edit, "Sorry.");
  await chat.send("Make an example");
  expect(JSON.stringify(model.requests)).not.toContain("topsecret123");
});

test("an answer that ends inside a file is continued without reasoning", async () => {
  const { app, chat } = await openChat();
  model.reply(
    { text: halfFile, usage: { input: 10, output: 5 } },
    { text: restOfFile, reasoning: "Where was I?", usage: { input: 20, output: 2 } },
  );
  await chat.send("Write");
  // The continuation is asked for with the broken answer as the model's own message, followed by a
  // request that quotes its last characters, so that the model goes on exactly there.
  expect([sentText(-2), sentText(-1)]).toEqual([
    halfFile,
    expect.stringMatching(/after these characters:\n\n```\n.*const a\n```/s),
  ]);
  expect(app.git("show", "HEAD:a.ts")).toBe("const a = 1;");
  const { messages } = await chat.load();
  // Input and output are summed over both requests, 10 + 20 and 5 + 2. The total is that of the
  // last request alone, 20 + 2 = 22.
  expect(messages[1]).toMatchObject({ inputTokens: 30, outputTokens: 7, totalTokens: 22 });
});

test("an answer that comes after mere thoughts is continued and repaired, too", async () => {
  const { app, chat } = await openChat({ "b.ts": "one\n" });
  const edit = (search: string) => searchReplaceTag("b.ts", search, "two");
  // Four replies in a fixed order: thoughts without an answer, an answer with a failing edit and
  // an unfinished file, the rest of that file, and last the edit again. The file is completed
  // before the repair is asked for.
  model.reply({ text: "", reasoning: "How?" }, edit("1") + halfFile, restOfFile, edit("one"));
  await chat.send("Write");
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe("const a = 1;\ntwo");
});

test("an answer that reaches the output limit between two files is continued", async () => {
  const { app, chat } = await openChat();
  // The text breaks off within a word and outside any tag, so only the reason "length" tells that
  // more is to come. "Now the se" and "cond:" have to join without a gap.
  const cut = model.stream(`${writeTag("a.ts", "1")}\nNow the se`);
  cut.end("length");
  model.reply(`cond:\n${writeTag("b.ts", "2")}`);
  expect(await chat.send("Write")).toMatchObject({ outcome: "completed" });
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe("1\n2");
  expect(await chat.answer()).toContain("Now the second:");
});

// The sentence comes back 50 times unchanged, and more of it is not worth a request. The markup
// also repeats itself, but its lines differ by their number, so it counts as real output and is
// continued.
test.each([
  ["one sentence", 1, () => "You can delete rows now. "],
  ["only markup", 2, (id: number) => `<li>${id}${"</div>".repeat(15)}</li>\n`],
])("an answer that repeats %s up to the output limit takes %i", async (_name, requests, lineOf) => {
  const { chat } = await openChat();
  model.stream(Array.from({ length: 50 }, (_, id) => lineOf(id)).join("")).end("length");
  if (requests > 1) model.reply("That is all.");
  await chat.send("Write");
  expect(model.requests).toHaveLength(requests);
});

test("a continuation that begins the file again replaces the first try", async () => {
  const { app, chat } = await openChat();
  // The continuation opens the tag anew instead of going on. Simply appended, it would put the
  // second opening tag into the content of a.ts; the first half and the words before the new tag
  // have to go.
  model.reply(`Here.\n${halfFile}`, `Once more:\n${halfFile}${restOfFile}`);
  await chat.send("Write");
  expect(app.git("show", "HEAD:a.ts")).toBe("const a = 1;");
  expect(await chat.answer()).toBe(`Here.\n${halfFile}${restOfFile}`);
});

test("a file that two continuations do not finish is not written, and the user is told", async () => {
  const { app, chat } = await openChat();
  // One answer and two continuations make three requests. The fourth reply would close the tag but
  // is no longer fetched, so nothing is written and a warning tells the user.
  model.reply(halfFile, " =", " 1", restOfFile);
  expect(await chat.send("Write")).toMatchObject({
    updatedFiles: false,
    warningMessages: [expect.stringContaining("which was not written")],
  });
  expect(model.requests).toHaveLength(3);
  expect(app.git("status", "--porcelain")).toBe("");
});

// With 0 failures the continuation gets `restOfFile` at once. With 2 the turn ends in an error and
// no file may appear, not even an untracked one, but the half text stays in the answer.
test.each([
  ["succeeds", 0, "completed", "a.ts"],
  ["fails too", 2, "errored", ""],
])("a stream is cut inside a file and its continuation %s", async (_, failures, outcome, files) => {
  const { app, chat } = await openChat({});
  const stream = model.stream(halfFile);
  model.fail(400, "Not now", { times: failures });
  model.reply(restOfFile);
  // Submitting does not wait for the end of the turn, as sending does. The stream may only be cut
  // once its text has shown up; cut earlier, there might be nothing to continue.
  const turn = await chat.submit("Write");
  await chat.shows("const a");
  stream.cut();
  expect(await chat.completionOf(turn)).toMatchObject({ outcome });
  expect(app.git("ls-files", "--cached", "--others")).toBe(files);
  expect(await chat.answer()).toContain(halfFile);
});

// Three ways to name a change without making it. The third value is the part of the question that
// must tell the model what was wrong with its own form.
test.each([
  [
    "a tool call that is written as text",
    '<velkrin-studio-mcp-tool-call tool="write_file">{}</velkrin-studio-mcp-tool-call>',
    "a tool call was written as text",
  ],
  [
    "changes in a code block",
    `\`\`\`xml\n${writeTag("a.ts", "one")}\n\`\`\``,
    "without a code block",
  ],
  ["a call of a tool that it lacks", '<tool_call>\n{"name": "write_file"}\n', "You have none"],
])("the model is asked once to repeat %s", async (_, wrong, reason) => {
  const { app, chat } = await openChat();
  model.reply(wrong, writeTag("a.ts", "two"), "Never asked for");
  await chat.send("Write");
  expect(model.requests).toHaveLength(2);
  expect(sentText()).toContain(reason);
  expect(app.git("show", "HEAD:a.ts")).toBe("two");
});

test("each call of a tool that is only text is asked for", async () => {
  const { app, chat } = await openChat();
  // Each file gets a pair of replies: the call as text, then the real call after the question. The
  // second pair proves that a successful repair opens the way to another question within the same
  // turn.
  for (const file_path of ["a.ts", "b.ts"]) {
    const input = { file_path, content: "1" };
    const call = JSON.stringify({ name: "write_file", arguments: input });
    model.reply(`\`\`\`json\n${call}\n\`\`\`\nIt is written.`, { tools: { write_file: input } });
  }
  model.reply("Done.");
  await chat.send("Write", { requestedChatMode: "local-agent" });
  expect(readFileSync(join(app.folder, "a.ts"), "utf8")).toBe("1");
  expect(readFileSync(join(app.folder, "b.ts"), "utf8")).toBe("1");
  expect(await chat.answer()).toMatch(/Done\.$/);
});

test("a change whose tool has failed is asked for, unless the model has made it since", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  const edit = (search: string, replace: string) => ({
    tools: { search_replace: { file_path: "a.ts", search, replace } },
  });
  // The model claims success after a failed call, which leads to the question; then it makes the
  // edit. In the request checked below, the question is third from the end, before the new call
  // and its result.
  model.reply(edit("no such line", "1"), "It is written.", edit("one", "1"), "Now it is.");
  await chat.send("Write", { requestedChatMode: "local-agent" });
  expect(sentText(-3)).toMatch(/have failed.*\nsearch_replace of a\.ts: [^\n]+ not found/s);
  expect(readFileSync(join(app.folder, "a.ts"), "utf8")).toBe("1\n");

  // Now the model corrects itself before it ends, so its failed call is out of date and "Done."
  // has to be the last word.
  model.reply(edit("no such line", "2"), edit("1", "2"), "Done.", "Never asked for");
  await chat.send("Count", { requestedChatMode: "local-agent" });
  expect(await chat.answer()).toMatch(/Done\.$/);
});

test("a change that fails after a question for what is missing is asked for, too", async () => {
  const routes = 'import Index from "./pages/Index";\n';
  const { app, chat } = await openChat({ "src/App.tsx": routes });
  const write = { file_path: "src/pages/Costs.tsx", content: "export default () => <p />;\n" };
  const edit = (search: string) => ({
    tools: { search_replace: { file_path: "src/App.tsx", search, replace: "./pages/Costs" } },
  });
  // Two questions in one turn: "Done." leads to the one about the page without a route, and the
  // edit that should link it fails. The claim "It is linked." then has to lead to one about the
  // failure.
  model.reply({ tools: { write_file: write } }, "Done.", edit("no such line"), "It is linked.");
  model.reply(edit("./pages/Index"), "Now it is.");
  await chat.send("Write", { requestedChatMode: "local-agent" });
  expect(readFileSync(join(app.folder, "src/App.tsx"), "utf8")).toContain("./pages/Costs");
});

test("a change that a sub-agent has not managed is asked for, unless another one has", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  const spawn = { tools: { spawn_subagent: { description: "Write 1" } } };
  const edit = (search: string) => ({
    tools: { search_replace: { file_path: "a.ts", search, replace: "1" } },
  });
  const verify = { tools: { spawn_subagent: { description: "Look", role: "verifier" } } };
  // Main agent and sub-agents draw from the same queue. After the failed sub-agent comes a
  // verifier, whose "Fine." does not undo the failure, so the main agent's claim is questioned. A
  // second sub-agent then succeeds. Six replies before the question and four after it make ten
  // requests.
  model.reply(spawn, edit("no such line"), "It is written.", verify, "Fine.", "It is written.");
  model.reply(spawn, edit("one"), "It is written.", "Now it is.");
  await chat.send("Write", { requestedChatMode: "local-agent" });
  expect(sentText(-3)).toMatch(/have failed.*\nspawn_subagent: search_replace[^\n"]+\n/s);
  expect(readFileSync(join(app.folder, "a.ts"), "utf8")).toBe("1\n");
  expect(model.requests).toHaveLength(10);
});

test("what a sub-agent quotes of a stranger never comes into a message of the user's", async () => {
  const { chat } = await openChat();
  // Worded like the host's own report of failed calls, but it is only the text of a sub-agent.
  // Three requests, two of the main agent and one of the sub-agent, show that it sets off no
  // question.
  const quote = "These calls have failed, so nothing of them was done: send_keys";
  model.reply({ tools: { spawn_subagent: { description: "Read" } } }, quote, "I have read it.");
  await chat.send("Read", { requestedChatMode: "local-agent" });
  expect(model.requests).toHaveLength(3);
});

test("a model that shows code, and then a call as text, is asked for the call", async () => {
  const { app, chat } = await openChat();
  const input = { file_path: "src/a.ts", content: "export const price = 7000;\n" };
  const call = JSON.stringify({ name: "write_file", arguments: input });
  // Two different slips in a row: code that is merely shown, then the call as text. Each gets its
  // question, so the third reply is the real call.
  model.reply(`**src/a.ts**\n\`\`\`ts\n${input.content}\`\`\``, call, {
    tools: { write_file: input },
  });
  model.reply("Done.");
  await chat.send("Write", { requestedChatMode: "local-agent" });
  expect(readFileSync(join(app.folder, "src/a.ts"), "utf8")).toBe(input.content);
});

// After the question, words are added to the answer. The single word "example" is not: the answer
// still ends with the brace of the first reply. A second call as text, even in another notation,
// ends the turn with an error.
test.each([
  ["answers in words", ["It costs 3."], "completed", /It costs 3\.$/],
  ["meant an example", ["example"], "completed", /\}$/],
  [
    "writes it as text again",
    ["<function=grep>\n<parameter=query>\nprice\n</parameter>\n</function>"],
    "errored",
    /as text twice/,
  ],
])("a model whose call is only text %s", async (_, replies, outcome, end) => {
  const { chat } = await openChat();
  model.reply('{"name": "grep", "arguments": {"query": "price"}}', ...replies);
  expect(await chat.send("Price?", { requestedChatMode: "ask" })).toMatchObject({ outcome });
  expect(await chat.answer()).toMatch(end);
});

test.each(["ask", "plan"] as const)("in %s mode no tag changes the app", async (mode) => {
  const { app, chat } = await openChat();
  // With changes approved automatically, it has to be the mode that holds the tag back, not a
  // pending approval.
  writeSettings({ autoApproveChanges: true });
  model.reply(`Done:\n${writeTag("a.ts", "1")}`, "Nothing was changed.");
  await chat.send("Write", { requestedChatMode: mode });
  expect(sentText()).toContain("this mode changes nothing");
  expect(await chat.answer()).toMatch(/not carried out: this mode [^]*Nothing was changed\.$/);
  expect(app.git("status", "--porcelain")).toBe("");
});

test.each([
  ["/security-review", "build"],
  ["Summarize from chat-id=1", "build"],
  ["Summarize from chat-id=1", "local-agent"],
] as const)("the answer to %s in %s mode changes nothing", async (prompt, requestedChatMode) => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  // The answer has both a tag and a code block. Here the prompt forbids changes whatever the mode,
  // so neither is carried out or asked for again, and a note says so.
  model.reply(
    `I mend it:\n${writeTag("a.ts", "1")}\n\`\`\`ts\nconst a = 1;\nexport default a;\n\`\`\``,
  );
  await chat.send(prompt, { requestedChatMode });
  expect(model.requests).toHaveLength(1);
  expect(await chat.answer()).toContain("not carried out: this request changes nothing");
  expect(app.git("show", "HEAD:a.ts")).toBe("one");
  expect(app.git("status", "--porcelain")).toBe("");
});

test("findings of a security review that are only words are asked for as tags", async () => {
  const { chat } = await openChat();
  const finding = formatResponseTag(
    "security-finding",
    { title: "Leak", level: "high" },
    "The key is public.",
  );
  const listed = "1. **High: leak**. The key is public.";
  // The findings as tags are added below the list after a blank line; the list itself stays.
  model.reply(listed, finding);
  await chat.send("/security-review");
  expect(await chat.answer()).toBe(`${listed}\n\n${finding}`);

  // Words once more after the question: the answer is marked as interrupted, so it does not pass
  // for a complete review.
  model.reply(listed, "- **No login**: high");
  await chat.send("/security-review");
  expect(await chat.answer()).toContain(`${listed}\n\n[Response interrupted]`);

  const quote = (text: string) => `Found:\n\n\`\`\`xml\n${text}\n\`\`\``;
  // The finding has a code block of its own inside the quoted one. The outer fence must go and the
  // inner one stay, so the first closing fence cannot be taken for the end of the quote. No second
  // reply is queued, as the tags are there already.
  const withCode = finding.replace("public.", "public:\n```ts\nkey\n```\n");
  model.reply(quote(`${withCode}\n${finding}`));
  await chat.send("/security-review");
  expect(await chat.answer()).toBe(`Found:\n\n${withCode}\n${finding}`);

  // A finding quoted within the thoughts is no result. The pattern allows no tag inside them and
  // exactly one finding after them, so the same finding is not counted twice.
  model.reply(`<think>${quote(finding)}\nI write that.</think>${finding}`);
  await chat.send("/security-review");
  expect(await chat.answer()).toMatch(/<think>[^<]*<\/think>\s*<velkrin[^<]*<\/[^<]*$/);

  // A list that is no list of findings leads to the question as well. Either way of saying that
  // there are none leaves the first answer unchanged.
  const clean = "I looked at:\n- the key\n- the routes\nAll is well.";
  for (const none of ["None.", "There are no findings of high or medium severity."]) {
    model.reply(clean, none);
    await chat.send("/security-review");
    expect(await chat.answer()).toBe(clean);
  }
});

test("a plan and its acceptance that are only words are asked for as calls", async () => {
  const { chat } = await openChat();
  const plan = { title: "Shop", plan: "Build a shop." };
  model.reply("# Shop\n\n**Overview**\nA shop.\n\n## Steps\n1. Build it.");
  model.reply({ tools: { write_plan: plan } }, "Do you like it?");
  await chat.send("Plan a shop", { requestedChatMode: "plan" });
  expect(await chat.answer()).toContain("<velkrin-studio-write-plan");

  // The accepted plan starts a further turn by itself, which `send` does not wait for; hence the
  // polling. Three requests for planning, two for the acceptance and one for the building make
  // six.
  model.reply("Great, I begin.", { tools: { exit_plan: { confirmation: true } } }, "Built.");
  await chat.send("Yes", { requestedChatMode: "plan" });
  await expect.poll(() => model.requests.length).toBe(6);
  expect(sentText()).toContain("Please implement the following plan");
  await expect.poll(() => chat.answer()).toBe("Built.");
});

test("an edit that is asked for may stand in a code block", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  // Once the host has asked for the edit, a code block around it no longer makes it an example. It
  // is carried out without a third request.
  model.reply(mismatch, `Here:\n\`\`\`xml\n${searchReplaceTag("a.ts", "one", "2")}\n\`\`\`\nDone.`);
  await chat.send("Edit");
  expect(app.git("show", "HEAD:a.ts")).toBe("2");
  expect(model.requests).toHaveLength(2);
});

test("a change that is asked for goes on where it is cut off", async () => {
  const { app, chat } = await openChat();
  // A repair may break off like a first answer: the second reply ends inside the file and the
  // third goes on from there.
  model.reply('{"name": "write_file", "arguments": {}}', halfFile, restOfFile);
  await chat.send("Write");
  expect(app.git("show", "HEAD:a.ts")).toBe("const a = 1;");
});

test("one file in a code block is asked for, too, although the rest was carried out", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  const rest = searchReplaceTag("a.ts", "one", 'import "./b"');
  // The edit outside the code block is carried out, the write inside it is not. So b.ts must come
  // from the second reply, with "2" and not "1".
  model.reply(`\`\`\`\n${writeTag("b.ts", "1")}\n\`\`\`\n${rest}`, writeTag("b.ts", "2"));
  await chat.send("Write");
  expect(app.git("show", "HEAD:a.ts", "HEAD:b.ts")).toBe('import "./b"\n2');
});

/**
 * Names a path in words and shows the code for it, without a tag or call that would write it.
 */
const shown = "Then `src/a.ts` is:\n\n```ts\n1\n2\n3\n4\n5\n```\nNow it counts.";

test.each(["build", "local-agent"] as const)(
  "in %s mode, code that is only shown is asked for as a change",
  async (requestedChatMode) => {
    const { app, chat } = await openChat();
    const tools = { write_file: { file_path: "src/a.ts", content: "1" } };
    const change =
      requestedChatMode === "build" ? [writeTag("src/a.ts", "1")] : [{ tools }, "Done."];
    model.reply(shown, ...change);
    await chat.send("Count", { requestedChatMode });
    expect(readFileSync(join(app.folder, "src/a.ts"), "utf8")).toMatch(/^1\n?$/);

    // The same form as an answer to a mere question. The model calls it an example, so the answer
    // stays and the word is not shown. The first turn takes one request plus its change, the
    // second two: 4 in build mode, 5 with the agent.
    model.reply(shown.replace("5", "6"), "Example.", "Never asked for");
    await chat.send("How could it count?", { requestedChatMode });
    expect(await chat.answer()).toBe(shown.replace("5", "6"));
    expect(model.requests).toHaveLength(change.length + 3);
  },
);

test("code that is shown beside a change is asked for, unless a file has it", async () => {
  const { app, chat } = await openChat({ "src/a.ts": "1\n2\n3\n4\n5\n" });
  const edit = searchReplaceTag("src/a.ts", "3", "three");
  // None of these blocks may lead to a question: a tree of files, a shortened fragment, sample
  // data, and a diff of what the edit has just done. The full code beside them equals src/a.ts
  // after the edit.
  const tree = "```\nsrc/a.ts\n├ one\n├ two\n├ three\n└ four\n```";
  const data = '```ts\nthr\n// ...\n```\n\n```json\n{ "three": 3 }\n```';
  const diff = "```diff\n--- src/a.ts\n+++ src/a.ts\n-3\n+three\n```";
  model.reply(`${edit}\n${shown.replace("3", "three")}\n${tree}\n\n${data}\n\n${diff}`);
  await chat.send("Write the third out");
  expect(model.requests).toHaveLength(1);

  // Now the diff is for src/b.ts, which neither exists nor is written by the answer, so this one
  // is asked for while the edit of src/a.ts stands.
  model.reply(
    searchReplaceTag("src/a.ts", "1", "one") + "Then `src/b.ts` is:\n\n```diff\n+2\n```\n",
  );
  model.reply(writeTag("src/b.ts", "2"));
  await chat.send("Write the first out, and put the rest into another file");
  expect(app.git("show", "HEAD:src/a.ts", "HEAD:src/b.ts")).toBe("one\n2\nthree\n4\n5\n2");
});

test("an example in a code block stays one", async () => {
  const { app, chat } = await openChat();
  model.reply(`So:\n\`\`\`\n${writeTag("a.ts", "one")}\n\`\`\``, "example");
  await chat.send("How do you write?");
  // The tag in the kept example begins with a full-width sign in place of "<", so it can be
  // displayed without being read as a change. The reply "example" does not show.
  expect(await chat.answer()).toMatch(/^So:\n```\n＜velkrin-studio-write [^]*\n```$/);
  expect(app.git("status", "--porcelain")).toBe("");
});
