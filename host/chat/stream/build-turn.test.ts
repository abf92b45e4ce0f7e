import { readFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTestHost } from "#testing/host.ts";
import { scriptModel } from "#testing/scripted-model.ts";

const model = scriptModel();
const host = startTestHost();

beforeEach(() => writeSettings({ autoApproveChanges: true }));

async function openChat(files?: Record<string, string>) {
  const app = host.addApp(files);
  const chat = await TestChat.open(host.window, host.addChat(app.id, { chatMode: "build" }));
  return { app, chat };
}

const write = (path: string, content: string) =>
  `<velkrin-studio-write path="${path}">\n${content}\n</velkrin-studio-write>`;

test("an answer becomes files and one commit", async () => {
  const { app, chat } = await openChat({
    "src/old.ts": "export const old = 1;\n",
    "src/gone.ts": "export {};\n",
    "src/shop.ts": 'export const name = "Shop";\n',
  });
  const before = app.git("rev-parse", "HEAD");
  const text = [
    write("src/cart.ts", "export const cart = [];"),
    '<velkrin-studio-rename from="src/old.ts" to="src/new.ts"></velkrin-studio-rename>',
    '<velkrin-studio-delete path="src/gone.ts"></velkrin-studio-delete>',
    '<velkrin-studio-search-replace path="src/shop.ts">\n<<<<<<< SEARCH\nexport const name = "Shop";\n=======\nexport const name = "Store";\n>>>>>>> REPLACE\n</velkrin-studio-search-replace>',
    "<velkrin-studio-chat-summary>Add a cart</velkrin-studio-chat-summary>",
  ].join("\n");
  const reasoning = `I could ${write("src/never.ts", "")}`;
  model.reply({ text, reasoning, usage: { input: 900, output: 100 } });

  expect(await chat.send("Add a cart, please")).toMatchObject({
    outcome: "completed",
    updatedFiles: true,
    chatSummary: "Add a cart",
    targetAppId: app.id,
  });
  expect(app.git("diff", "--name-status", "--no-renames", before, "HEAD").split("\n")).toEqual([
    "A\tsrc/cart.ts",
    "D\tsrc/gone.ts",
    "A\tsrc/new.ts",
    "D\tsrc/old.ts",
    "M\tsrc/shop.ts",
  ]);
  expect(app.git("rev-parse", "HEAD~1")).toBe(before);
  expect(readFileSync(join(app.folder, "src/shop.ts"), "utf8")).toContain("Store");

  const stored = await chat.load();
  expect(stored).toMatchObject({ title: "Add a cart", modelSelection: { name: "scripted" } });
  expect(stored.messages).toMatchObject([
    { role: "user", content: "Add a cart, please" },
    {
      content: `<think>${reasoning.replaceAll("<", "＜")}</think>${text}`,
      approvalState: "approved",
      sourceCommitHash: before,
      commitHash: app.git("rev-parse", "HEAD"),
      totalTokens: 1000,
      inputTokens: 900,
    },
  ]);
  expect(chat.shown).toEqual(stored.messages);
  expect(model.requests[0]?.messages).toMatchObject([
    { role: "system", content: expect.stringContaining("velkrin-studio-write") },
    { role: "user", content: expect.stringMatching(/^This is my codebase\. .*old = 1/s) },
    { role: "assistant", content: "OK, got it. I'm ready to help" },
    { role: "user", content: "Add a cart, please" },
  ]);
});

test("the answer streams to every window, also to one that comes late", async () => {
  const { chat } = await openChat();
  const stream = model.stream("One");
  const turn = await chat.submit("Count");
  await chat.shows("One");
  stream.write(', <velkrin-studio-output message="an <a> tag');
  await chat.shows("<a> tag");

  const late = await TestChat.open(host.openWindow(), chat.id);
  stream.write('">two');
  const expected = 'One, <velkrin-studio-output message="an ＜a＞ tag">two';
  await Promise.all([chat.shows(expected), late.shows(expected)]);
  stream.end();
  await late.completionOf(turn);
  expect(await chat.answer()).toBe(expected);
});

test.each([
  ["auto-approve is off", false, "build", ""],
  ["the mode is ask", true, "ask", ""],
  [
    "its SQL deletes data",
    true,
    "build",
    "<velkrin-studio-execute-sql>DROP TABLE orders;</velkrin-studio-execute-sql>",
  ],
] as const)("an answer is not applied when %s", async (_, autoApprove, requestedChatMode, more) => {
  writeSettings({ autoApproveChanges: autoApprove });
  const { app, chat } = await openChat();
  model.reply(write("src/cart.ts", "export {};") + more);
  const completion = await chat.send("Add a cart. Make it quick", { requestedChatMode });
  expect(completion).toMatchObject({ outcome: "completed", updatedFiles: false });
  expect([app.git("status", "--porcelain"), app.git("rev-list", "--count", "HEAD")]).toEqual([
    "",
    "1",
  ]);
  expect(await chat.load()).toMatchObject({ title: "Add a cart", chatMode: "build" });
});

test("a canned answer is paced by acknowledgements and applied like a model's", async () => {
  const { app, chat } = await openChat();
  await chat.send("[velkrin-studio-qa=write]");
  expect(app.git("show", "HEAD:src/hello.ts")).toContain("Hello world");

  const turn = await chat.submit("[velkrin-studio-qa=stress-many-writes-small]");
  await chat.until(() => chat.shown.at(-1)?.content.length === 1000);
  await host.window.request(chatContracts.responseAck, { chatId: chat.id, lastSeq: 2 });
  await chat.until(() => chat.shown.at(-1)!.content.length > 1000);
  await chat.cancel();
  await chat.completionOf(turn);
  expect(await chat.answer()).toBe("[Response cancelled by user]");
  expect(model.requests).toEqual([]);
});
