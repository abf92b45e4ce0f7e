/*
 * Runs whole chat turns against a scripted model and checks what it hears of files that it has
 * read or written, and when it may replace one. Each test queues the model's answers and sends a
 * prompt. Many change the app's folder between two turns, or while an answer is still being
 * written, as somebody else would. The tests then look at the messages in the recorded requests
 * and at the files on disk. One model serves them all, so they count its requests from the end.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { applicationFolder } from "#host/core/project-files.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { generateOfficeWorkbook, parseOfficeWorkbook } from "#host/office/documents/codec/index.ts";
import { changeWorkbook } from "#host/office/documents/edits/workbook.ts";
import { readForeignFile } from "#host/office/documents/test-support/office-files.ts";
import { NpmRegistry } from "#testing/services/npm-registry.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { startTurnHost } from "../test-support/turn-host.ts";

serveForTests(new NpmRegistry({ "tide-tables": ["1.2.0"] }));
const { model, openChat } = startTurnHost();

beforeEach(() => writeSettings({ defaultChatMode: "local-agent" }));

/**
 * One such object is one answer of the model. Several in a row come one after another, each with
 * the result of the former in sight, while several tools in one object are called before the model
 * sees any result.
 */
const write = (file_path: string, content: string) => ({
  tools: { write_file: { file_path, content } },
});
const read = (file_path: string) => ({ tools: { read_file: { file_path } } });
/**
 * As JSON a line break becomes a backslash and an n, so a pattern can reach across the lines of a
 * message with a plain dot.
 */
const newestMessage = () => JSON.stringify(model.requests.at(-1)?.messages.at(-1));

test("a model hears what others have done since its last answer, and keeps it", async () => {
  const { app, chat } = await openChat({ "page.tsx": "", "gone.ts": "1\n", "long.ts": "1\n" });
  const inApp = (path: string) => readFileSync(join(app.folder, path), "utf8");
  model.reply(write("page.tsx", "<h1>Hi</h1>\n<p />\n"), read("gone.ts"), read("long.ts"), "Done.");
  await chat.send("Build");

  // Others change the heading, but also the line ending, and they drop the last line break. The
  // pattern for `told` has `<p />` as an unchanged line, so neither of these counts as a
  // difference.
  app.write({ "page.tsx": "<h1>My shop</h1>\r\n<p />", "long.ts": "const a = 1;\n".repeat(500) });
  rmSync(join(app.folder, "gone.ts"));
  const fromMemory = write("page.tsx", "<h1>Hi there</h1>\n<p />\n");
  // The first write is refused because the model has not seen the new text. It reads it, and the
  // next write goes through. The last one changes the heading, which others have changed too, so
  // it is refused and the model is shown their line.
  const steps = [write("long.ts", "2"), read("long.ts"), write("long.ts", "3"), fromMemory];
  model.reply(...steps, "Done.");
  await chat.send("Go on");
  // The last one asks about what was refused.
  const [told, refused, , written, forgotten] = model.requests
    .slice(-6)
    .map(({ messages }) => JSON.stringify(messages.at(-1)));
  expect(told).toMatch(
    /page\.tsx\\n@@ line 1\\n-<h1>Hi<\/h1>\\n\+<h1>My shop<\/h1>\\n <p \/>\\n.*again.*: long\.ts\\n.*gone: gone\.ts/,
  );
  expect(refused).toContain("Read all of it first");
  expect(written).toContain("Wrote long.ts");
  expect(inApp("long.ts")).toBe("3\n");
  expect(forgotten).toMatch(/nothing was written.*-<h1>Hi<\/h1>\\n\+<h1>My shop/);

  // While it works, and by one who only hears of it by the refusal.
  const slow = model.stream("Now");
  // Not awaited yet: the prompt has to be on its way before the file changes, so that nothing but
  // the refusal can tell the model of it.
  const turn = chat.send("And");
  await slow.requested;
  app.write({ "page.tsx": "<h1>Our shop</h1>\n<p />\n" });
  slow.endWithToolCall("write_file", { file_path: "page.tsx", content: "<h1>Mine</h1>\n" });
  model.reply(write("page.tsx", "<h1>Ours</h1>\n"), "Done.");
  await turn;
  expect(JSON.stringify(model.requests.at(-2))).toMatch(/-<h1>My shop.*\+<h1>Our shop/);
  expect(inApp("page.tsx")).toBe("<h1>Ours</h1>\n");

  model.reply("Nothing.");
  await chat.send("Thanks");
  // Its own accepted write counts as known, so the next prompt has nothing to tell.
  expect(newestMessage()).not.toContain("no longer as you last saw them");
  // Each request repeats what the prompts before it have told.
  expect(JSON.stringify(model.requests.at(-1))).toContain(told!.slice(1, -1));
});

test("what the user has emptied stays so, also where another file has the same text", async () => {
  const { app, chat } = await openChat({ "may.csv": "Name\n", "june.csv": "Name\nAnn\nBob\n" });
  model.reply(read("may.csv"), read("june.csv"), "Done.");
  await chat.send("Read");
  // This is now the very text of `may.csv`, which the model has read. Having seen it under another
  // name must not let a write from memory bring Ann and Bob back.
  app.write({ "june.csv": "Name\n" });
  model.reply(write("june.csv", "Name\nAnn\nBob\nCem\n"), "Done.");
  await chat.send("Add Cem");
  expect(readFileSync(join(app.folder, "june.csv"), "utf8")).not.toContain("Ann");
});

test("a model replaces a file once it has read all of its lines, in any order and turn", async () => {
  const line = "const boat = 1;\n";
  const { chat } = await openChat({
    "boats.tsx": Array.from({ length: 50 }, (_, index) => `boat(${index});\n`).join(""),
    "long.tsx": line.repeat(15_000),
  });
  const readLines = (first: number, last: number) => ({
    tools: {
      read_file: {
        file_path: "boats.tsx",
        start_line_one_indexed: first,
        end_line_one_indexed_inclusive: last,
      },
    },
  });
  const edit = { file_path: "boats.tsx", search: "boat(35);", replace: "boat(35);\nphone();" };
  const replace = write("boats.tsx", "phone();\n");
  model.reply(readLines(30, 40), replace, { tools: { search_replace: edit } }, "Done.");
  await chat.send("Add a phone number");
  const steps = [readLines(1, 12), replace, readLines(42, 51), readLines(13, 29), replace];
  model.reply(...steps, read("long.tsx"), write("long.tsx", "phone();\n"), "Done.");
  await chat.send("Only that");
  // The last request repeats the whole chat: results 0 to 2 are from the first turn, 3 to 9 from
  // the second.
  const results = model.requests.at(-1)?.messages.filter(({ role }) => role === "tool");
  const told = results?.map(({ content }) => JSON.stringify(content)) ?? [];
  expect(told[1]).toContain("Read these first, or");
  expect(told[1]).toContain(": 1 to 29, 41 to 50.");
  // With the line that it has added.
  expect(told[4]).toContain(": 13 to 29, 42 to 51.");
  expect(told[7]).toContain("Wrote boats.tsx");
  // Of which it was shown only the beginning.
  expect(told[8]).toContain("Read on with");
  expect(told[9]).toMatch(/: \d+ to 15000\./);
});

test("of a file that both edit at once, a model hears only what others have changed", async () => {
  const lines = Array.from({ length: 20 }, (_, index) => `line ${index}\n`);
  const { app, chat } = await openChat({ "page.tsx": lines.join("") });
  model.reply(read("page.tsx"), "Done.");
  await chat.send("Look");
  const slow = model.stream("Now");
  const turn = chat.send("Change the end");
  await slow.requested;
  app.write({ "page.tsx": lines.with(3, "theirs\n").join("") });
  const edit = { file_path: "page.tsx", search: "line 19", replace: "mine" };
  slow.endWithToolCall("search_replace", edit);
  model.reply("Done.");
  await turn;

  model.reply("Done.");
  await chat.send("Go on");
  expect(newestMessage()).toContain("-line 3\\n+theirs");
  expect(newestMessage()).not.toContain("mine");

  // A small model forgets what it was told, also in the turns after that.
  const inApp = () => readFileSync(join(app.folder, "page.tsx"), "utf8");
  const fromMemory = lines.with(19, "mine\n");
  for (const [at, line] of [
    [10, "new\n"],
    [10, "newer\n"],
    [10, lines[10]!],
    [4, "beside theirs\n"],
  ] as const) {
    fromMemory[at] = line;
    model.reply(write("page.tsx", fromMemory.join("")), "Done.");
    await chat.send("Name it");
    expect(newestMessage()).toMatch(/Wrote page\.tsx.*also has.*\+theirs/);
    expect(inApp()).toBe(fromMemory.with(3, "theirs\n").join(""));
  }
  // A good one may make more of theirs.
  const more = fromMemory.with(3, "all of theirs\n").join("");
  model.reply(write("page.tsx", more), "Done.");
  await chat.send("More");
  expect(inApp()).toBe(more);
  app.write({ "page.tsx": fromMemory.with(3, "theirs\n").join("") });
  // One that repeats its text means it.
  const repeated = write("page.tsx", fromMemory.join(""));
  // In the loop above, one write without their line kept it. The same text sent twice in a turn
  // removes it.
  model.reply(repeated, repeated, "Done.");
  await chat.send("Without theirs");
  expect(inApp()).toBe(fromMemory.join(""));
});

test.each<[string, object]>([
  ["copy_file", { from: "draft.md", to: "notes.md" }],
  ["read_file", { file_path: "notes.md" }],
])("what %s shows is not yet known to the rest of the answer", async (tool, input) => {
  const { app, chat } = await openChat({ "notes.md": "", "draft.md": "new\n" });
  app.write({ "notes.md": "mine\n" });
  const write_file = { file_path: "notes.md", content: "new\n" };
  // Both calls belong to one answer, so the content was written before the result of the first
  // could be read. For `copy_file` the text `mine` also shows that the copy itself has not
  // replaced the file.
  model.reply({ tools: { [tool]: input, write_file } }, "Done.");
  await chat.send("Take notes");
  expect(readFileSync(join(app.folder, "notes.md"), "utf8")).toBe("mine\n");
});

test("a file that is read, moved and written within one answer keeps its text", async () => {
  const { app, chat } = await openChat({});
  app.write({ "old.md": "mine\n" });
  const read_file = { file_path: "old.md" };
  const rename_file = { from: "old.md", to: "new.md" };
  const write_file = { file_path: "new.md", content: "new\n" };
  // The read shows `old.md` too late for this answer, and the rename has to carry that over to
  // `new.md`. Otherwise the file would count as known under its new name and the write would
  // replace it.
  model.reply({ tools: { read_file, rename_file, write_file } }, "Done.");
  await chat.send("Move and write");
  expect(readFileSync(join(app.folder, "new.md"), "utf8")).toBe("mine\n");
});

test("to read a file first refuses nothing in an answer that may be written without", async () => {
  const { app, chat } = await openChat({ "list.md": "" });
  model.reply(write("list.md", "bread\nmilk\n"), "Done.");
  await chat.send("List");
  app.write({ "list.md": "bread\nmilk\ntea\n", "empty.md": "" });
  const readAndWrite = (file_path: string, content: string) => ({
    tools: { read_file: { file_path }, write_file: { file_path, content } },
  });
  // The model last saw bread and milk. Its rice and the tea of the others are in different places,
  // so both are kept, and the read in the same answer must not turn this into a refusal.
  const own = readAndWrite("list.md", "rice\nbread\nmilk\n");
  model.reply(own, readAndWrite("empty.md", "new\n"), "Done.");
  await chat.send("Rice, too");
  const inApp = (path: string) => readFileSync(join(app.folder, path), "utf8");
  expect(inApp("list.md")).toBe("rice\nbread\nmilk\ntea\n");
  expect(inApp("empty.md")).toBe("new\n");
});

test("a model may replace what a refusal has shown it, and hears when its edit is gone", async () => {
  const { app, chat } = await openChat({ "routes.ts": "home\n" });
  // An edit without a read makes the file known by name, but not as seen, so the complete write
  // after it is refused.
  const edit = { file_path: "routes.ts", search: "home", replace: "home\nrota\nbeds" };
  model.reply({ tools: { search_replace: edit } }, write("routes.ts", "all anew"), "Done.");
  await chat.send("Add a page");
  // The last message asks about the failed call, without the text.
  const heard = JSON.stringify(model.requests.at(-2)?.messages.at(-1));
  expect(heard).toMatch(/not seen.*:\\nhome\\nrota/);
  // The refusal has shown the whole text, which now counts as seen, so no read is needed.
  model.reply(write("routes.ts", "home\nrota\n"), "Done.");
  await chat.send("Tidy up");
  expect(newestMessage()).toContain("Wrote routes.ts");

  app.write({ "routes.ts": "home\n" });
  model.reply("Done.");
  await chat.send("Go on");
  expect(newestMessage()).toContain("routes.ts\\n@@ line 1\\n home\\n-rota");
});

test("a model hears when a package or a picture that it has added is gone", async () => {
  writeSettings({ blockUnsafeNpmPackages: false });
  const packages = { "package.json": "{}", "package-lock.json": "{}" };
  const { app, chat } = await openChat({ ...packages, "lake.png": "picture" });
  model.reply(
    { tools: { add_dependency: { packages: ["tide-tables"] } } },
    { tools: { copy_file: { from: "lake.png", to: "public/lake.png" } } },
    "Done.",
  );
  await chat.send("Show the tides below our picture");

  // The model has read neither file. It hears of them because its own tools have changed them.
  app.write({ "package.json": "{}" });
  rmSync(join(app.folder, "public"), { recursive: true });
  model.reply("Done.");
  await chat.send("Go on");
  expect(newestMessage()).toMatch(/-.*tide-tables.*gone: public\/lake\.png/);
});

test("a model hears what others have changed in an office file, and which row", async () => {
  const { app, chat } = await openChat({});
  const path = join(app.folder, "Kosten.xlsx");
  const costs = await readForeignFile("costs.xlsx");
  writeFileSync(path, costs);
  model.reply(read("Kosten.xlsx"), "Done.");
  await chat.send("Look");
  // The new row becomes row 6 and the total moves down, so the news names A6 for `Gas` and A7 for
  // `Gesamt`.
  const changes = [{ after_row: 5, cells: ["Gas", 1, 10] }];
  const { tree } = changeWorkbook(await parseOfficeWorkbook(costs), changes);
  writeFileSync(path, await generateOfficeWorkbook(tree));
  model.reply("Done.");
  await chat.send("Go on");
  expect(newestMessage()).toMatch(
    /Kosten\.xlsx\\n@@ line 5.*\\n\+A6: Gas \| B6: 1 .*\\n\+A7: Gesamt/,
  );
});

test("a model hears what the answer that it replaces has left", async () => {
  const { chat } = await openChat({ "prices.csv": "granite;100\nmarble;200\n" });
  const raise = { file_path: "prices.csv", search: "granite;100", replace: "granite;110" };
  // The edit is carried out before the next request fails, so the price stays at 110 although the
  // answer ends in an error. A second raise by 10 % would make it 121.
  model.stream().endWithToolCall("search_replace", raise);
  model.fail(400, "Not now");
  await chat.send("Raise all prices by 10 %");
  model.reply("Done.");
  await chat.send("Raise all prices by 10 %", { redo: true });
  expect(newestMessage()).toMatch(/still there.*prices\.csv\\n.*-granite;100\\n\+granite;110/);
  // A file that the replaced answer has changed is left out of the comparison with what the model
  // knew, so it is not told twice.
  expect(newestMessage()).not.toContain("as you last saw them");
});

test("a text that has left the conversation is not replaced from memory", async () => {
  const prices = "export const prices = [250, 460];\n".repeat(12);
  const { app, chat } = await openChat({});
  model.reply(write("prices.ts", prices), "Done.");
  await chat.send("Build");
  // Four more turns, after which the text from the first one is no longer sent to the model.
  for (let turn = 1; turn < 5; turn++) {
    model.reply("Done.");
    await chat.send("And now?");
  }
  // Its result tells no more than the edit.
  const edit = { file_path: "prices.ts", search: prices, replace: `${prices}// In pesos\n` };
  model.reply({ tools: { search_replace: edit } }, "Done.");
  await chat.send("Name the currency");
  const fromMemory = write("prices.ts", "export const prices = [200];\n");
  model.reply(fromMemory, read(join(app.folder, "prices.ts")), "Which ones?");
  await chat.send("Round them");
  // Without a quote in between, the match stays within one string, so it is the refusal itself
  // that shows the text.
  expect(JSON.stringify(model.requests.at(-2))).toMatch(/not seen[^"]*In pesos/);
  // The same write as before, which passes now that the text has been shown.
  model.reply(fromMemory, "Done.");
  await chat.send("All");
  expect(newestMessage()).toContain("Wrote prices.ts");
});

const firstPage = "src/pages/Index.tsx";
const inScaffold = (path: string) =>
  readFileSync(join(applicationFolder, "scaffold", path), "utf8");

test("a text that is long, or that no commit holds, is not replaced unseen", async () => {
  const { app, chat } = await openChat({
    "old.md": "committed",
    "theme.css": "committed\n".repeat(500),
    [firstPage]: inScaffold(firstPage),
    "src/App.tsx": inScaffold("src/App.tsx"),
    ".gitignore": ".env",
  });
  // Written after the chat was opened, so no commit holds these.
  app.write({ "notes.md": "mine", ".env": "KEY=secret", "empty.md": "" });
  const texts = ["old.md", firstPage, "src/App.tsx", "theme.css", "notes.md", ".env", "empty.md"];
  model.reply(
    ...texts.map((path) => write(path, "export default 1;")),
    read(".env"),
    write(".env", "new"),
    "Done.",
  );
  await chat.send("Write");
  const results = model.requests.at(-1)?.messages.filter(({ role }) => role === "tool");
  // In the order of the calls. A file with no text has nothing to lose and is replaced. `.env` is
  // refused even after the read, because that shows a placeholder for the value, which a complete
  // write would put into the file.
  expect(results?.map(({ content }) => JSON.stringify(content))).toEqual([
    expect.stringContaining("Wrote"),
    expect.stringContaining("Wrote"),
    expect.stringMatching(/not seen.*<Toaster \/>/),
    expect.stringContaining("Read all of it first"),
    expect.stringMatching(/not seen.*mine/),
    expect.stringContaining("search_replace"),
    expect.stringContaining("Wrote"),
    expect.stringContaining("KEY=[redacted-"),
    expect.stringContaining("search_replace"),
  ]);
});
