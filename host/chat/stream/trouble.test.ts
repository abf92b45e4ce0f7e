import { existsSync, readdirSync, readFileSync, renameSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import type { ChatResponseChunk } from "#bridge/contracts/chat-stream.ts";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { chatActorKey } from "#bridge/shared/chat-turns/chat-stream.ts";
import { remedyFor } from "#bridge/shared/models/turn-errors.ts";
import { closeLogFile, openLogFile } from "#host/base/logging.ts";
import { db, messages } from "#host/core/database/index.ts";
import { writeSettings } from "#host/core/settings/index.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { hang } from "#testing/services/server.ts";
import { loadChatBacklog } from "../records/load-messages.ts";
import { updateMessage } from "../records/update-message.ts";
import { startTurnHost, writeTag } from "../test-support/turn-host.ts";
import { TokenUsage } from "./token-usage.ts";
import {
  markInterruptedAnswers,
  noteBegunCall,
  recordUnfinishedAnswer,
} from "./unfinished-answers.ts";

const { model, host, openChat } = startTurnHost();

const events = (...list: object[]) =>
  list.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");

const useAnthropic = (value: string) =>
  writeSettings({
    selectedModel: { provider: "anthropic", name: "any" },
    providerSettings: { anthropic: { apiKey: { value } } },
  });

test.each([
  ["refuses the request", 400, "Too long"],
  ["has no quota left for the day", 429, "Quota exceeded: 50 requests per day"],
])("a provider that %s fails the turn, and the chat goes on", async (_, status, message) => {
  const { chat } = await openChat();
  model.fail(status, message);
  const { outcome, error } = await chat.send("First");
  expect([outcome, model.requests.length]).toEqual(["errored", 1]);
  expect(error).toBe(`Sorry, there was an error from the AI: ${message}`);

  model.reply("Fine");
  await chat.send("Second");
  expect(await chat.texts()).toEqual(["First", `[No response] ${error}`, "Second", "Fine"]);
  const request = JSON.stringify(model.requests.at(-1));
  expect(request).not.toContain("No response");
  expect(request).toMatch(/First[^]*Second[^]*only if this one still wants it/);
  expect(chat.snapshot.error).toBeNull();
});

test.each([
  [404, "No endpoints found that support tool use. To learn more, visit the documentation."],
  [400, "`tool calling` is not supported with this model"],
  [400, "registry.ollama.ai/library/gemma3:latest does not support tools"],
  [400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'],
])("after a %i that says %j the chat offers Build mode", async (status, message) => {
  writeSettings({ defaultChatMode: "local-agent" });
  const { chat } = await openChat();
  model.fail(status, message);
  const { error = "" } = await chat.send("Hello");
  expect(error).toContain(message);
  expect(remedyFor(error)).toBe("build-mode");
});

test("nothing is asked about an app whose folder is missing", async () => {
  const { chat, app } = await openChat();
  renameSync(app.folder, `${app.folder} moved`);
  const { error } = await chat.send("Rooms in red");
  expect(error).toContain(`folder is missing: ${app.folder}`);
  expect([model.requests.length, await chat.texts()]).toEqual([0, []]);

  renameSync(`${app.folder} moved`, app.folder);
  model.reply("Fine");
  await chat.send("Rooms in red");
  expect(await chat.texts()).toEqual(["Rooms in red", "Fine"]);
});

test("a turn waits as long as its provider asks, and shows it", async () => {
  const { chat } = await openChat();
  model.fail(429, "Slow down", { times: 4 });
  model.reply("Fine");
  await chat.send("Hello");
  expect([await chat.answer(), model.requests.length]).toEqual(["Fine", 5]);
  const shown = host.window
    .received("chat:response:chunk")
    .flatMap((chunk) => (chunk as ChatResponseChunk).streamingPreview?.content ?? []);
  expect(shown.slice(-2)).toEqual([expect.stringContaining("rate limit"), ""]);
});

test("a window that joins a waiting turn is told of the wait", async () => {
  const { chat } = await openChat();
  const headers = { "retry-after": "600" };
  model.server.script(/completions$/, () => Response.json({}, { status: 429, headers }));
  const turn = await chat.submit("Hello");
  const notice = async () => (await loadChatBacklog(chat.id))?.streamingPreview?.content;
  await expect.poll(notice).toContain("Waiting for the provider");
  await host.window.request(chatContracts.cancelStream, chat.id);
  await chat.completionOf(turn);
  expect(await notice()).toBe("");
});

test.each([
  ["a refusal", (body: object) => Response.json(body, { status: 401 })],
  ["a stream", (body: object) => new Response(events(body))],
])("no error or log holds the wrong key that %s quotes", async (_, respond) => {
  const key = "sk-ant-a-very-wrong-key";
  const log = join(host.home, "turn.log");
  openLogFile(log);
  useAnthropic(key);
  const error = { type: "authentication_error", message: `Invalid key ${key}` };
  model.server.script(/messages$/, () => respond({ type: "error", error }));
  const completion = await (await openChat()).chat.send("Hello");
  closeLogFile();

  for (const text of [completion.error, readFileSync(log, "utf8")]) {
    expect(text).toContain("Invalid key");
    expect(text).not.toContain(key);
  }
  expect(remedyFor(completion.error ?? "")).toBe("connect");
});

const geminiText = (finishReason?: string) =>
  events({ candidates: [{ content: { parts: [{ text: "Half" }] }, finishReason }] });
const interrupted = expect.stringMatching(/^(Half)+\n\n\[Response interrupted\] Sorry, .*error/);
const missing = expect.stringMatching(/^\[No response\] Sorry/);

test.each([
  ["closes the stream early", geminiText(), "before it was finished", interrupted],
  ["reaches its output limit", geminiText("MAX_TOKENS"), "output limit", interrupted],
  ["filters the answer", geminiText("SAFETY"), "filter stopped the answer (SAFETY)", interrupted],
  ["hides behind a login page", "<html>Sign in</html>", "before it was finished", missing],
])("the turn of a provider that %s is no success", async (_, body, reason, answer) => {
  writeSettings({
    selectedModel: { provider: "google", name: "gemini-2.5-pro" },
    providerSettings: { google: { apiKey: { value: "key" } } },
  });
  const { chat } = await openChat();
  model.server.script(/streamGenerateContent/, () => new Response(body), { times: 3 });
  expect((await chat.send("Hello")).error).toContain(reason);
  expect(await chat.answer()).toEqual(answer);
});

test("a provider without configuration leaves the user's message", async () => {
  writeSettings({ selectedModel: { provider: "gone", name: "any" } });
  const { chat } = await openChat();
  expect((await chat.send("Hello")).error).toBe(
    "Sorry, there was an error processing your request: Configuration not found for provider: gone",
  );
  expect(await chat.texts()).toEqual(["Hello", missing]);
});

test("a provider that hangs can be cancelled", async () => {
  const { chat } = await openChat();
  model.server.script(/completions$/, hang);
  const turn = await chat.submit("Hello");
  await expect.poll(() => model.requests.length).toBe(1);
  expect(host.subsystems.activity().activeStreams).toBe(1);
  await host.window.request(chatContracts.cancelStream, chat.id);
  expect(await chat.texts()).toEqual(["Hello", "[Response cancelled by user]"]);
  expect(await chat.completionOf(turn)).toMatchObject({ outcome: "cancelled" });
  expect(host.subsystems.activity().activeStreams).toBe(0);

  // As after a host that ended before it could forget the answer.
  recordUnfinishedAnswer(db.select().from(messages).all().at(-1)?.requestId ?? "");
  markInterruptedAnswers();
  expect(await chat.texts()).toEqual(["Hello", "[Response cancelled by user]"]);
});

test("after a kill, a call that had just begun is not told as one that has not", async () => {
  const { chat } = await openChat();
  model.reply("Fine");
  await chat.send("Hello");
  const { id, requestId } = db.select().from(messages).all().at(-1)!;
  const calls = ["1", "2"].map(
    (call) => `<velkrin-studio-mcp-tool-call tool="write_file" call-id="${call}" not-begun="true">`,
  );
  updateMessage(id, { content: calls.join("\n") });
  recordUnfinishedAnswer(requestId!);
  noteBegunCall(requestId!, "1");
  markInterruptedAnswers();
  expect(await chat.answer()).toMatch(/call-id="1">\n.* call-id="2" not-begun="true">/);
});

test("a connection that breaks is named as that", async () => {
  const { chat } = await openChat();
  const stream = model.stream("Half");
  const turn = await chat.submit("Hello");
  await chat.shows("Half");
  stream.cut();
  expect((await chat.completionOf(turn)).error).toContain("connection to the provider was lost");
  expect(await chat.answer()).toEqual(interrupted);
});

test("a local model that cannot think is asked again without an effort", async () => {
  const { chat } = await openChat();
  model.fail(400, '"scripted" does not support thinking');
  model.reply("Fine");
  await chat.send("Hello");
  expect(model.requests.map((request) => "reasoning_effort" in request)).toEqual([true, false]);
  expect(await chat.answer()).toBe("Fine");
});

test("a refusal takes back what was streamed", async () => {
  useAnthropic("sk-ant-key");
  const { app, chat } = await openChat();
  model.service.mock.prependFixture({
    match: { userMessage: "Forbidden" },
    response: { content: writeTag("a.ts", "bad"), finishReason: "refusal" },
  });
  await chat.send("Forbidden");
  expect(await chat.answer()).toMatch(
    /^<velkrin-studio-output type="warning" message="Model refused/,
  );
  expect(chat.shown.at(-1)?.content).toBe(await chat.answer());
  expect(existsSync(join(app.folder, "a.ts"))).toBe(false);
});

test.each(["../outside.ts", "link/outside.ts"])(
  "writing %s is reported, not done",
  async (path) => {
    const { app, chat } = await openChat();
    symlinkSync("..", join(app.folder, "link"));
    model.reply(writeTag(path, "export {};"));
    const { error } = await chat.send("Write");
    expect(error ?? (await chat.answer())).toMatch(/error applying|type="error"/);
    expect(readdirSync(join(app.folder, ".."))).not.toContain("outside.ts");
  },
);

test("an answer that cannot be stored fails its turn, is not applied and is stored once that works", async () => {
  const { app, chat } = await openChat();
  db.$client.exec(`CREATE TRIGGER full BEFORE UPDATE OF content ON messages
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  model.reply(writeTag("a.ts", "export {};"));
  expect((await chat.send("Write")).error).toContain("disk is full");
  expect(await chat.answer()).toBe("");
  db.$client.exec("DROP TRIGGER full");
  await expect.poll(() => chat.answer()).toContain("export {};");
  expect(app.git("status", "--porcelain")).toBe("");
});

test("a turn that fails in an unexpected way keeps what was streamed", async () => {
  const { chat } = await openChat();
  const storeUsage = vi.spyOn(TokenUsage.prototype, "store").mockImplementation(() => {
    throw new Error("A bug");
  });
  onTestFinished(() => storeUsage.mockRestore());
  model.reply(`${"word ".repeat(1000)}last`);
  expect((await chat.send("Write")).error).toContain("A bug");
  expect(await chat.answer()).toContain("last");
});

test.each(["chat", "app"])(
  "a %s that is deleted in mid-turn leaves nothing running",
  async (kind) => {
    const { app, chat } = await openChat();
    model.stream(writeTag("a.ts", "export {};"));
    await chat.submit("Write");
    await chat.shows("export");
    await chat.submit("Queued");
    if (kind === "chat") await host.window.request(chatContracts.deleteChat, chat.id);
    else await host.window.request(appContracts.deleteApp, { appId: app.id });

    expect(mainActorHost.peek("chat_stream", chatActorKey(chat.id))).toBeUndefined();
    expect(host.subsystems.activity().activeStreams).toBe(0);
    expect(existsSync(join(app.folder, "a.ts"))).toBe(false);
    expect(model.requests).toHaveLength(1);
  },
);

test("a chat that is emptied in mid-turn stays empty", async () => {
  const { chat } = await openChat();
  model.stream("Working");
  await chat.submit("Write");
  await chat.shows("Working");
  await host.window.request(chatContracts.deleteMessages, chat.id);
  expect([chat.snapshot.phase, await chat.texts()]).toEqual(["idle", []]);
});
