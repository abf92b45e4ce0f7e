import { beforeEach, expect, test } from "vitest";
import { writeSettings } from "#host/core/settings/index.ts";
import { searchReplaceTag, startTurnHost, writeTag } from "../test-support/turn-host.ts";

const { model, openChat, sentText } = startTurnHost();

beforeEach(() => writeSettings({ enableProLazyEditsMode: true, proLazyEditsMode: "v2" }));

const halfFile = '<velkrin-studio-write path="a.ts">\nconst a';
const restOfFile = " = 1;\n</velkrin-studio-write>";
const mismatch = searchReplaceTag("a.ts", "no such line", "two");

test("an edit that does not match is retried once, then asked for as a whole file", async () => {
  const { app, chat } = await openChat({ "a.ts": "one\n" });
  model.reply(mismatch, mismatch, writeTag("a.ts", "two"), "Never asked for");
  expect(await chat.send("Edit")).toMatchObject({ outcome: "completed", updatedFiles: true });

  expect(model.requests).toHaveLength(3);
  expect(sentText(-3)).toMatch(/velkrin-studio-read.*File path: a\.ts\nError: /s);
  expect(sentText(-2)).toBe(mismatch);
  expect(sentText(-1)).toContain("`velkrin-studio-write` tags instead");
  expect((await chat.answer()).match(/Could not apply Turbo Edits/g)).toHaveLength(2);
  expect(app.git("show", "HEAD:a.ts")).toBe("two");
});

test("an answer that ends inside a file is continued without reasoning", async () => {
  const { app, chat } = await openChat();
  model.reply(
    { text: halfFile, usage: { input: 10, output: 5 } },
    { text: restOfFile, reasoning: "Where was I?", usage: { input: 20, output: 2 } },
  );
  await chat.send("Write");
  expect([sentText(-2), sentText(-1)]).toEqual([
    halfFile,
    expect.stringContaining("Continue exactly"),
  ]);
  expect(app.git("show", "HEAD:a.ts")).toBe("const a = 1;");
  const { messages } = await chat.load();
  expect(messages[1]).toMatchObject({ inputTokens: 30, outputTokens: 7, totalTokens: 22 });
});

test("a continuation that begins the file again replaces the first try", async () => {
  const { app, chat } = await openChat();
  model.reply(`Here.\n${halfFile}`, `Once more:\n${halfFile}${restOfFile}`);
  await chat.send("Write");
  expect(app.git("show", "HEAD:a.ts")).toBe("const a = 1;");
  expect(await chat.answer()).toBe(`Here.\n${halfFile}${restOfFile}`);
});

test("a file that two continuations do not finish is not written, and the user is told", async () => {
  const { app, chat } = await openChat();
  model.reply(halfFile, " =", " 1", restOfFile);
  expect(await chat.send("Write")).toMatchObject({
    updatedFiles: false,
    warningMessages: [expect.stringContaining("which was not written")],
  });
  expect(model.requests).toHaveLength(3);
  expect(app.git("status", "--porcelain")).toBe("");
});

test.each([
  ["succeeds", 0, "completed", "a.ts"],
  ["fails too", 2, "errored", ""],
])("a stream is cut inside a file and its continuation %s", async (_, failures, outcome, files) => {
  const { app, chat } = await openChat({});
  const stream = model.stream(halfFile);
  model.fail(400, "Not now", { times: failures });
  model.reply(restOfFile);
  const turn = await chat.submit("Write");
  await chat.shows("const a");
  stream.cut();
  expect(await chat.completionOf(turn)).toMatchObject({ outcome });
  expect(app.git("ls-files", "--cached", "--others")).toBe(files);
  expect(await chat.answer()).toContain(halfFile);
});
