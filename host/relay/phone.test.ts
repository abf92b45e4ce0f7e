/*
 * Runs a host against a simulated cloud and a scripted model, and lets simulated phones talk to it
 * the way paired ones would. A phone's frame goes through the cloud to the host, which decrypts
 * it, acts on it and replies by the same way; the tests then compare what the phone received, what
 * the host stored and what the cloud saw. Cloud, server, model and host are shared by the whole
 * run, so a test that changes settings or the connection has to put them back. Login comes first,
 * then a connection, then pairing. Where a test expects that nothing happens, it first waits for
 * the answer to a later request, so that silence is not mistaken for slowness.
 */
import { randomUUID } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { beforeAll, beforeEach, describe, expect, onTestFinished, test } from "vitest";
import { appContracts } from "#bridge/contracts/app.ts";
import { morvintContracts as morvint } from "#bridge/contracts/morvint.ts";
import { systemReminder } from "#bridge/shared/response-tags/attachment-tags.ts";
import { requestMissionApproval } from "#host/agent/missions/approvals.ts";
import { createMissionLedger } from "#host/agent/missions/ledger.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { createCard, listCards } from "#host/automation/planner/cards.ts";
import { updateTask } from "#host/automation/tasks/records.ts";
import { runTaskNow } from "#host/automation/tasks/run-task.ts";
import { loadChat } from "#host/chat/records/load-chat.ts";
import { waitForChatActorIdle } from "#host/chat/turns/dispatch.ts";
import { db, languageModelProviders, languageModels, messages } from "#host/core/database/index.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { startTestHost } from "#testing/host.ts";
import { TestPhone } from "#testing/phone.ts";
import { scriptModel } from "#testing/scripted-model.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import {
  cloudAccount,
  deviceAccessToken,
  MobileCloud,
  pairingCode,
} from "#testing/services/mobile-cloud.ts";
import { KeyStore } from "./identity/key-store.ts";
import { E2eeSessionManager } from "./identity/sessions.ts";
import type { InboundFrame } from "./transport/frames.ts";

/**
 * Zero lifts the limit on listeners of a Node event emitter, which otherwise warns of a leak once
 * there are more than ten. Phones made by many tests share this one cloud.
 */
const cloud = new MobileCloud().setMaxListeners(0);
/**
 * The cloud is reached through this server, which records the requests that come in and can be
 * scripted to answer in the cloud's place.
 */
const server = serveForTests(cloud);
const model = scriptModel();
const host = startTestHost();

/**
 * The flag must be set before the host connects, since it decides which way the cloud offers.
 * Tests that switch it restore a socket connection afterwards.
 */
async function connect({ sockets }: { sockets: boolean }): Promise<void> {
  cloud.acceptsSockets = sockets;
  await host.window.request(morvint.connectRelay, undefined);
}

/** Pairs a phone, whose grant lasts for one test. */
async function pair(phone = new TestPhone(cloud)) {
  // The order is fixed: the phone has to ask first, because the host's window approves a pairing
  // by the id that this request yields.
  const input = { pairingId: phone.requestPairing(), verificationCode: pairingCode };
  const { grant } = await host.window.request(morvint.approvePairing, input);
  // A test may call this itself to cut off its phone early. The hook below then revokes the same
  // grant a second time, so the host has to accept that without an error.
  const revoke = () => host.window.request(morvint.revokeGrant, { grantId: grant.grantId });
  onTestFinished(async () => {
    await revoke();
  });
  // The function is put on the phone object itself, so pairing the same phone again replaces it:
  // `revoke` then names the latest grant and no longer the earlier one.
  return Object.assign(phone, { revoke });
}

/**
 * Returns the promise of the decision while it is still open. Callers keep it and await it later,
 * after a phone has answered or the signal was aborted; awaiting it at once would block the test.
 */
function holdPush(signal?: AbortSignal) {
  const { folder } = host.addApp();
  const { slug } = createMissionLedger(folder, {
    title: "Launch",
    objective: "Ship it",
    milestones: [],
    teamRoster: [],
  });
  const names = { toolName: "git_push", category: "git_push" } as const;
  const action = {
    ...names,
    command: "git_push({})",
    summary: "Push",
    projectFolder: () => folder,
    missionSlug: slug,
    requestingBot: "Scout",
  };
  return requestMissionApproval(action, signal);
}

// This hook stands outside the groups, so it runs before their own `beforeAll` hooks, and the
// account is logged in by the time they connect. The shell is set so that terminal output does not
// depend on whoever runs the tests.
beforeAll(async () => {
  process.env.SHELL = "/bin/sh";
  await host.window.request(morvint.directLogin, cloudAccount);
});

// The whole group runs once for each way of transport, so what it checks has to hold for both.
describe.each([
  ["a WebSocket", true],
  ["the HTTP fallback", false],
])("over %s", (_name, sockets) => {
  beforeAll(() => connect({ sockets }));

  test("a phone lists chats and receives the exact answer, of which the relay sees nothing", async () => {
    const phone = await pair();
    // The title has spaces around it on purpose: the snapshot further down must show it trimmed,
    // as "Pantry".
    const chatId = `chat_${host.addChat(host.addApp().id, { title: " Pantry " })}`;
    // The emoji takes four bytes in UTF-8 and two units in a JavaScript string. Repeated 40 times,
    // it would reveal an answer that was cut inside a character or joined wrongly on its way.
    const answer = "A pantry needs shelves 🥫 and a list. ".repeat(40);
    model.reply({ text: answer, usage: { input: 70, output: 30 } });

    expect(await phone.prompt({ chatId, prompt: "Plan a pantry", mode: "build" })).toMatchObject({
      text: answer,
      finishReason: "stop",
      inputTokens: 70,
      outputTokens: 30,
    });
    // The count of 2 stands for the prompt and its answer, so both must be stored by the time the
    // phone has the end of the turn.
    expect((await phone.request("desktop.snapshot.request")).chats).toContainEqual(
      expect.objectContaining({ id: chatId, title: "Pantry", messageCount: 2, model: "scripted" }),
    );
    // The field is Base64 around a JSON record. It is decoded first, since a readable word inside
    // would otherwise escape the search. Title, prompt and answer all contain "pantry", so one
    // pattern covers the three.
    const seen = cloud.frames.map(({ ciphertext }) => atob(ciphertext));
    expect(JSON.stringify([seen, cloud.frames, server.requests])).not.toMatch(/pantry/i);
  });

  test("an approval waits for a phone's next frame, and the phone's answer settles it", async () => {
    // The approval is raised before the phone is paired. A broadcast that reaches no session has
    // no fulfilled send, so PhoneLink keeps the approval, and the phone's first frame makes it
    // send what it holds.
    const answer = holdPush();
    const phone = await pair();
    phone.send("session.hello");
    const { approvalId } = await phone.waitFor({ messageType: "approval.pending" });
    phone.send("approval.respond", { approvalId, decision: "no", feedback: "Not today" });
    expect(await answer).toEqual({ approved: false, reason: "Not today" });
  });

  test("commands share one shell in the app's folder until it exits", async () => {
    const phone = await pair();
    const app = host.addApp({ "src/a.txt": "in the folder\n" });
    const workspaceId = `app_${app.id}`;
    // Both commands are sent without waiting for the first. The file is found by its bare name
    // only if `cd src` still applies to the second command, and the code 3 shows that `exit` ended
    // that same shell.
    for (const command of ["cd src", "cat a.txt; exit 3"])
      phone.send("terminal.exec", { workspaceId, command });
    await expect
      .poll(() => phone.terminalText())
      .toMatch(/in the folder.*Shell exited with code 3$/s);
  });
});

test("a phone's shell ends before its app's folder moves, and the next one is in the new folder", async () => {
  await connect({ sockets: true });
  const phone = await pair();
  const app = host.addApp();
  const run = (command: string) =>
    phone.send("terminal.exec", { workspaceId: `app_${app.id}`, command });
  // The result, 42, does not occur in the command, so output that merely repeats the command could
  // not satisfy the check. Waiting for it also makes sure that the shell runs before the folder
  // moves.
  run("echo $((6 * 7))");
  await expect.poll(() => phone.terminalText()).toContain("42");
  const names = { appId: app.id, appName: "Renamed", appPath: "renamed-for-phone" };
  await host.window.request(appContracts.renameApp, names);
  // The old shell has to be gone before the next command is sent; otherwise `pwd` could still
  // reach it and print the former folder.
  await expect.poll(() => phone.terminalText()).toContain("Shell exited");
  run("pwd");
  await expect
    .poll(() => phone.terminalText())
    .toContain(join(dirname(app.folder), "renamed-for-phone"));
});

describe("what a phone asks for", () => {
  let phone: TestPhone;
  beforeAll(() => connect({ sockets: true }));
  // A new phone for each test starts with no received messages, so checks that count payloads or
  // expect none are not disturbed by earlier tests.
  beforeEach(async () => {
    phone = await pair();
  });

  test("a turn that fails or is cancelled never ends as a success", async () => {
    const id = host.addChat(host.addApp().id);
    const prompt = { chatId: `chat_${id}`, prompt: "Hello" };
    model.fail(401, "Bad key");
    expect(await phone.prompt(prompt)).toMatchObject({
      finishReason: "error",
      error: expect.stringContaining("Bad key"),
      text: expect.stringMatching(/^⚠️ .*Bad key/s),
    });

    // Waiting until the model was asked makes sure that the cancellation meets a running turn and
    // not one that has yet to begin.
    const { requested } = model.stream("Wait");
    const cancelled = phone.prompt(prompt);
    await requested;
    await waitForChatActorIdle(id, { cancelActive: true });
    expect(await cancelled).toMatchObject({ finishReason: "cancelled" });
    // A prompt without any fields must still get an end, with an error, because the phone waits
    // for one.
    expect(await phone.prompt({})).toMatchObject({ finishReason: "error" });
  });

  test("what is meant for a deleted project reaches no other one", async () => {
    const chatId = `chat_${host.addChat(host.addApp().id)}`;
    // Neither id exists. The prompt asks for something destructive, so falling back to some other
    // project or chat would do real harm.
    const gone = { workspaceId: "app_99999", chatId: "chat_99999", prompt: "Delete the drafts" };
    const refused = { finishReason: "error", error: expect.stringContaining("not found") };
    expect(await phone.prompt(gone)).toMatchObject(refused);
    // Without a project the missing chat has to be refused too, and not replaced by a new or a
    // default one.
    expect(await phone.prompt({ ...gone, workspaceId: null })).toMatchObject(refused);
    // The pattern below must match up to the end of the text, so a shell that opened elsewhere and
    // printed 42 after the refusal would break it.
    phone.send("terminal.exec", { workspaceId: gone.workspaceId, command: "echo $((6 * 7))" });
    await expect.poll(() => phone.terminalText()).toMatch(/Failed.*not found$/);
    model.reply("Deleted.");
    // The project is still the missing one, but the chat exists. The chat decides, and the prompt
    // is answered there.
    const named = { ...gone, chatId };
    expect(await phone.prompt(named)).toMatchObject({ finishReason: "stop", text: "Deleted." });
  });

  test("prompts for one chat take turns, also after one that fails", async () => {
    const chatId = `chat_${host.addChat(host.addApp().id)}`;
    const first = model.stream("First. ");
    model.reply("Second.");
    const ends = Promise.all(["1", "2", "3"].map((prompt) => phone.prompt({ chatId, prompt })));
    await first.requested;
    // The answer to this later request shows that the host goes on handling frames while the first
    // turn is open. One model request at that point means that the other two prompts are waiting.
    await phone.request("session.hello");
    expect(model.requests).toHaveLength(1);
    // The failure meets the second prompt, although "Second." was scripted earlier; that reply is
    // left for the third. The expected ends are therefore stop, error, stop, and a failed turn
    // does not block the queue.
    model.fail(401, "Bad key");
    first.end();
    expect(await ends).toMatchObject([
      { finishReason: "stop", text: "First. " },
      { finishReason: "error" },
      { finishReason: "stop", text: "Second." },
    ]);
  });

  test.each([
    ["the connection", true],
    ["the way without sockets", false],
  ])("the end of an answer arrives, although %s was lost for some time", async (_, sockets) => {
    // Registered before the connection is changed, so later tests get their sockets back even if
    // this one fails halfway.
    onTestFinished(() => connect({ sockets: true }));
    await connect({ sockets });
    const id = host.addChat(host.addApp().id);
    const answer = model.stream("Done.");
    const correlationId = phone.send("chat.prompt", { chatId: `chat_${id}`, prompt: "Hello" });
    // With the first chunk received, the answer is known to be under way, so the loss falls
    // between its beginning and its end.
    await phone.waitFor({ correlationId, messageType: "chat.response.chunk" });
    // A function and not one shared response, because the body of a `Response` can be read only
    // once and the retries ask repeatedly.
    const isDown = () => new Response("Down", { status: 503 });
    if (sockets) cloud.dropSockets();
    else server.script(/relay\/messages/, isDown, { times: Infinity });
    // The answer ends while the relay cannot be reached. The fixed pauses add up to 250 + 500 =
    // 750 ms, well below the two seconds waited here, so with sockets the end arrives only because
    // the sender also waits for a connection.
    answer.end();
    await waitForChatActorIdle(id);
    // Longer than the pauses between the attempts.
    await setTimeout(2_000);
    // Takes away the scripted 503 answers. Without sockets this alone restores the way; with them
    // the host has to connect again.
    server.reset();
    if (sockets) await connect({ sockets });
    const end = await phone.waitFor({ correlationId, messageType: "chat.response.end" });
    expect(end).toMatchObject({ finishReason: "stop" });
  });

  test("a request that waited in the relay is answered when the host connects", async () => {
    await host.window.request(morvint.disconnectRelay, undefined);
    cloud.dropSockets();
    // The promise is kept and awaited after connecting. Awaiting it here would hang, since the
    // host that should answer is not connected.
    const reply = phone.request("session.hello");
    await connect({ sockets: true });
    expect(await reply).toMatchObject({ status: "ready" });
  });

  test("an approval that came up without a connection reaches a silent phone with the next one", async () => {
    // This exchange makes the host know the phone's session. From here on the phone sends nothing
    // until it has the approval, so the new connection itself must trigger the sending.
    await phone.request("session.hello");
    await host.window.request(morvint.disconnectRelay, undefined);
    const answer = holdPush();
    await connect({ sockets: true });
    const { approvalId } = await phone.waitFor({ messageType: "approval.pending" });
    phone.send("approval.respond", { approvalId, decision: "approved" });
    expect(await answer).toEqual({ approved: true });
  });

  test("an approval that no longer waits is not sent to a phone that comes later", async () => {
    const turn = new AbortController();
    const answer = holdPush(turn.signal);
    turn.abort();
    expect(await answer).toMatchObject({ approved: false });
    // PhoneLink goes through its held approvals before the engine handles the request. Once this
    // reply has arrived, an approval that was still held would have been sent ahead of it.
    await phone.request("session.hello");
    expect(phone.payloads({ messageType: "approval.pending" })).toEqual([]);
  });

  test("history is paged by size, and gets past a message that is too long", async () => {
    const id = host.addChat(host.addApp().id);
    // The middle message exceeds what a page may carry and is expected cut to 140,000 characters.
    // It must neither stop the paging nor hide the message before it.
    const contents = ["first", "x".repeat(150_000), "last"];
    db.insert(messages)
      .values(contents.map((content) => ({ chatId: id, role: "user" as const, content })))
      .run();
    const pages: unknown[] = [];
    // The made-up first page starts the loop. It has no `oldestMessageId`, so the first request
    // goes without a cursor and gets the newest page.
    let page: Record<string, unknown> = { hasMore: true };
    while (page.hasMore) {
      const cursor = { beforeMessageId: page.oldestMessageId };
      page = await phone.request("chat.history.request", { chatId: `chat_${id}`, ...cursor });
      pages.push(page.messages);
    }
    // Pages come newest first, with one message each: the short ones do not share a page with the
    // long one.
    expect(pages).toMatchObject(["last", "x".repeat(140_000), "first"].map((text) => [{ text }]));
  });

  test("the summary of a long chat stands before its prompt, which is as the user wrote it", async () => {
    const chatId = host.addChat(host.addApp().id);
    const at = (seconds: number) => new Date(seconds * 1000);
    // The summary is inserted last but has the earliest time, 1 against 2 and 3 seconds, so the
    // expected order follows the time and not the insertion. The reminder appended to the prompt
    // must be gone from the history.
    const rows = [
      { role: "user", content: `Prompt\n\n${systemReminder("Cards")}`, createdAt: at(2) },
      { role: "assistant", content: "Answer", createdAt: at(3) },
      { role: "assistant", content: "Summary", createdAt: at(1), isCompactionSummary: true },
    ] as const;
    for (const row of rows)
      db.insert(messages)
        .values({ ...row, chatId })
        .run();
    const history = await phone.request("chat.history.request", { chatId: `chat_${chatId}` });
    expect(history.messages).toMatchObject(
      ["Summary", "Prompt", "Answer"].map((text) => ({ text })),
    );
  });

  test.each(["chat's", "default"])(
    "a phone that names only the %s local model takes nothing to the cloud",
    async (which) => {
      // The settings belong to the shared host. They are put back after the test, or its key and
      // model would influence the ones that follow.
      const before = readSettings();
      onTestFinished(() => writeSettings(before));
      const selectedModel = { provider: "lmstudio", name: "gpt-oss" };
      const modelSelection = { ...selectedModel, effortLevel: "medium" } as const;
      // A key for a cloud provider gives the host somewhere else to send the prompt. Without it,
      // the test could not tell a right choice from the only possible one.
      writeSettings({ providerSettings: { openai: { apiKey: { value: "key" } } } });
      if (which === "default") writeSettings({ selectedModel });
      const id = host.addChat(host.addApp().id, which === "default" ? {} : { modelSelection });
      const prompt = { chatId: `chat_${id}`, prompt: "Hello", model: "gpt-oss" };
      const correlationId = phone.send("chat.prompt", prompt);
      const end = await phone.waitFor({ correlationId, messageType: "chat.response.end" });
      expect(end).toMatchObject({ finishReason: "stop" });
      // The chat must still name the local provider, whether the selection came from the chat or
      // from the default. The phone's bare model name may not change it.
      expect(loadChat(id).modelSelection).toEqual(modelSelection);
    },
  );

  test("a new chat takes a mode and a model, which also becomes the desktop's", async () => {
    const before = readSettings();
    onTestFinished(() => writeSettings(before));
    writeSettings({ providerSettings: { openai: { apiKey: { value: "key" } } } });
    const workspaceId = `app_${host.addApp().id}`;
    const { chatId } = await phone.request("chat.create.request", { workspaceId, mode: "ask" });
    const window = host.openWindow();
    // Notes how many invalidations the window had before the request and returns only later ones,
    // so each change is checked by its own announcements. It polls, because they may come after
    // the phone's reply.
    const announced = async (messageType: string, change: object) => {
      const heardBefore = window.received("window:query-invalidations").length;
      await phone.request(messageType, { chatId, ...change });
      const heard = () => window.received("window:query-invalidations").slice(heardBefore);
      await expect.poll(heard).not.toEqual([]);
      return JSON.stringify(heard());
    };
    expect(await announced("chat.mode.update", { mode: "plan" })).toContain('"chats"');
    expect(await announced("chat.model.update", { model: "gpt-4o" })).toMatch(
      /"chats".*"settings"/,
    );
    expect(await phone.request("chat.history.request", { chatId })).toMatchObject({
      mode: "plan",
      model: "gpt-4o",
      oldestMessageId: null,
    });
    const selected = { name: "gpt-4o", provider: "openai" };
    expect(readSettings().selectedModel).toEqual(selected);
    // There is no such provider, and a prompt on the desktop would fail.
    expect(await phone.request("desktop.model.update", { model: "deepseek-chat" })).toMatchObject({
      model: "gpt-4o",
      provider: "openai",
    });
    // The user has deleted it there, after the phone was shown it.
    const id = "custom::office";
    db.insert(languageModelProviders)
      .values({ id, name: "Office", api_base_url: "http://a" })
      .run();
    // The provider exists now but has no such model, and the next request names a custom model id
    // that does not exist. Both get an answer, yet the selection must stay as it was.
    await phone.request("desktop.model.update", { model: "deleted", provider: id });
    const added = { model: "deleted", provider: "openai", customModelId: 99 };
    await phone.request("desktop.model.update", added);
    expect(readSettings().selectedModel).toEqual(selected);

    // Written directly, past the checks of a phone's request, so the settings do name the model;
    // the list offered to the phone must leave it out all the same.
    writeSettings({ selectedModel: { name: "deleted", provider: id } });
    const { availableModels } = await phone.request("desktop.snapshot.request");
    expect(JSON.stringify(availableModels)).not.toContain("deleted");
  });

  test("a model is that of the provider from which it was chosen, whoever else has one of its name", async () => {
    const before = readSettings();
    onTestFinished(() => writeSettings(before));
    writeSettings({ providerSettings: { openai: { apiKey: { value: "key" } } } });
    const customProviderId = "custom::router";
    db.insert(languageModelProviders)
      .values({ id: customProviderId, name: "Router", api_base_url: "http://a" })
      .run();
    const name = { displayName: "Mini", apiName: "gpt-mini" };
    const { id: customModelId } = db
      .insert(languageModels)
      .values({ ...name, customProviderId })
      .returning()
      .get();
    const choose = (provider?: string) =>
      phone.request("desktop.model.update", { model: "gpt-mini", provider });
    expect(await choose("openai")).toEqual({ model: "gpt-mini", provider: "openai" });
    const own = { model: "gpt-mini", provider: customProviderId, customModelId };
    expect(await choose(customProviderId)).toEqual(own);
    // The bare name fits two providers. Expected is the custom one, which the call before had
    // selected, so the order of these three calls matters.
    expect(await choose()).toEqual(own);
  });

  test("a model that its provider has switched off is not offered", async () => {
    const before = readSettings();
    onTestFinished(() => writeSettings(before));
    const google = { apiKey: { value: "key" } };
    const selectedModel = { provider: "google", name: "gemini-2.5-pro" };
    writeSettings({ selectedModel, providerSettings: { google } });
    // The settings name a model that is no longer offered. The snapshot must give another one as
    // current and not repeat the stored name.
    const snapshot = await phone.request("desktop.snapshot.request");
    expect(snapshot.currentDesktopModel).toMatchObject({ name: "gemini-3.1-pro-preview" });
    expect(JSON.stringify(snapshot.availableModels)).not.toContain("gemini-2.5-pro");
  });

  test("cards are created, moved and deleted; an invalid request writes nothing", async () => {
    const appId = host.addApp().id;
    const card = { title: " Shelves ", workspaceId: `app_${appId}` };
    // Each of the three spoils one field of an otherwise valid card. They are sent without
    // waiting, and the list further down must hold exactly the one valid card.
    for (const wrong of [{ title: "x".repeat(181) }, { status: "blocked" }, { dueAt: "soon" }])
      phone.send("planner.task.create", { ...card, ...wrong });
    const { id: taskId } = await phone.request("planner.task.create", card);
    await phone.request("planner.task.update", { taskId, status: "done", dueAt: "2030-01-02" });
    // A due date without a time means the end of that day in local time: "2030-01-02" becomes
    // 23:59 on 2 January. Months count from zero in `Date`, hence the 0.
    expect(listCards(appId)).toMatchObject([
      { title: "Shelves", status: "done", dueAt: new Date(2030, 0, 2, 23, 59) },
    ]);
    createCard({ title: "First", status: "done" });
    // The default chat project stands for having no project, so a card moved there is listed under
    // `null`, behind the one that was there already.
    const withoutProject = `app_${ensureDefaultChatProject().id}`;
    await phone.request("planner.task.update", { taskId, workspaceId: withoutProject });
    expect(listCards(null).map(({ title }) => title)).toEqual(["First", "Shelves"]);
    await phone.request("planner.task.delete", { taskId: String(taskId) });
    expect(listCards(appId)).toEqual([]);
  });

  test("a scheduled task is created, changed, run and deleted", async () => {
    const workspaceId = `app_${host.addApp().id}`;
    const { id, ...task } = await phone.request("scheduled_task.create", { workspaceId });
    expect(task).toMatchObject({ title: "Scheduled Agent Task", scheduleMinutes: 60 });
    // The description becomes the task's prompt, and an interval of 0 turns the schedule off,
    // which is reported as `null`.
    const changes = { id, description: "Tidy up", scheduleMinutes: 0 };
    expect(await phone.request("task.schedule.update", changes)).toMatchObject({
      prompt: "Tidy up",
      scheduleMinutes: null,
      workspaceId,
    });
    const { chatId } = await phone.request("task.schedule.run_now", { id });
    await waitForChatActorIdle(Number(String(chatId).replace("chat_", "")));
    const list = () => phone.request("task.schedule.list");
    expect(await list()).toMatchObject({ tasks: [{ id, chatId, status: "completed" }] });
    // Neither a failed nor a running task may look finished to the phone: both are reported as
    // scheduled, without a completion time, although an earlier run had completed.
    for (const lastStatus of ["failed", "running"] as const) {
      updateTask(Number(task.taskId), { lastStatus });
      expect(await list()).toMatchObject({ tasks: [{ status: "scheduled", completedAt: null }] });
    }
    await phone.request("task.schedule.delete", { id });
    expect(await list()).toEqual({ tasks: [] });
  });

  test("a task whose project was deleted stays paused until another one is chosen", async () => {
    const app = host.addApp();
    const { id, taskId } = await phone.request("task.schedule.create", {
      workspaceId: `app_${app.id}`,
    });
    await host.window.request(appContracts.deleteApp, { appId: app.id });
    const resume = { id, enabled: true };
    // The request is answered and not refused, but the answer says that the task is still off.
    // Running it by hand fails too, until a project is named along with `enabled`.
    expect(await phone.request("task.schedule.update", resume)).toMatchObject({ enabled: false });
    await expect(runTaskNow(Number(taskId))).rejects.toThrow("choose another");
    const workspaceId = `app_${host.addApp().id}`;
    const changes = { ...resume, workspaceId };
    expect(await phone.request("task.schedule.update", changes)).toMatchObject(changes);
  });
});

describe("a relay that is not honest", () => {
  beforeAll(() => connect({ sockets: true }));

  type Forge = (phone: TestPhone, card: object) => InboundFrame | Promise<InboundFrame>;
  const create = "planner.task.create";
  // The keys complete the title of the test below. Each function gets a paired phone and a card,
  // and returns a frame that the host must ignore.
  const forgeries: Record<string, Forge> = {
    "that was changed"(phone, card) {
      // Flips the lowest bit of one byte in the inner ciphertext and wraps it up again as before.
      // The envelope stays well formed, so the refusal has to come from decryption and not from
      // parsing.
      const frame = phone.frame(create, card);
      const record = JSON.parse(atob(frame.ciphertext)) as { ciphertext: string };
      const bytes = Buffer.from(record.ciphertext, "base64");
      bytes.writeUInt8(bytes.readUInt8(bytes.length - 5) ^ 1, bytes.length - 5);
      const ciphertext = btoa(JSON.stringify({ ...record, ciphertext: bytes.toString("base64") }));
      return { ...frame, ciphertext };
    },
    "of a phone that is not paired": (_phone, card) => new TestPhone(cloud).frame(create, card),
    "with the relay's key under a paired phone's name": ({ deviceId, sessionId }, card) => ({
      ...new TestPhone(cloud).frame(create, card),
      sourceDeviceId: deviceId,
      sessionId,
    }),
    // The session was valid and the host has used it. Only the outer sender name is changed to a
    // phone that is still allowed, so checking that name alone would let the frame through.
    async "of a revoked phone, in its session, under a paired phone's name"({ deviceId }, card) {
      const revoked = await pair();
      await revoked.request("session.hello");
      await revoked.revoke();
      return { ...revoked.frame(create, card), sourceDeviceId: deviceId };
    },
  };

  test.each(Object.entries(forgeries))("a frame %s does nothing", async (_name, forge) => {
    const phone = await pair();
    const appId = host.addApp().id;
    cloud.deliverToHost(await forge(phone, { title: "Forged", workspaceId: `app_${appId}` }));
    // The answer to this later request gives the host time to handle the forged frame first;
    // without it, an empty list could just mean that it had not arrived yet.
    await phone.request("session.hello");
    expect(listCards(appId)).toEqual([]);
  });

  test("a replayed frame does nothing, also in a new session and after a restart", async () => {
    const phone = await pair();
    const appId = host.addApp().id;
    const frame = phone.frame(create, { title: "Once", workspaceId: `app_${appId}` });
    // Twice in its own session and once under a new session id: a record of received frames kept
    // per session would let the third one through.
    for (const sessionId of [frame.sessionId, frame.sessionId, randomUUID()])
      cloud.deliverToHost({ ...frame, sessionId });
    await phone.request("session.hello");
    expect(listCards(appId)).toHaveLength(1);

    // New objects share no memory with the running host, so they can know the earlier frame only
    // from what was stored.
    const restart = () => new E2eeSessionManager(new KeyStore());
    expect(() => restart().decryptInboundFrame(frame)).toThrow("was received before");
    // This frame never goes through the cloud. The first new manager accepts it and the second
    // refuses it, so accepting a frame must already store that it was received.
    const newest = phone.frame(create, {});
    restart().decryptInboundFrame(newest);
    expect(() => restart().decryptInboundFrame(newest)).toThrow("was received before");
  });

  test("frames that change places each count once", async () => {
    const phone = await pair();
    const appId = host.addApp().id;
    const frames = ["A", "B"].map((title) =>
      phone.frame(create, { title, workspaceId: `app_${appId}` }),
    );
    // Delivers B, A, A, B. Remembering just the highest number would lose A, which comes after B,
    // and remembering nothing would create four cards.
    for (const frame of [...frames.toReversed(), ...frames]) cloud.deliverToHost(frame);
    await phone.request("session.hello");
    expect(listCards(appId)).toMatchObject([{ title: "B" }, { title: "A" }]);
  });

  test("the host's own reply, sent back as a request, is not answered", async () => {
    const phone = await pair();
    await phone.request("task.schedule.list");
    // The last frame that the cloud saw is the host's reply to the list request. Here it returns
    // with the phone named as its sender; a second list among the phone's payloads would mean that
    // the host had answered itself.
    cloud.deliverToHost({ ...cloud.frames.at(-1)!, sourceDeviceId: phone.deviceId });
    await phone.request("session.hello");
    expect(phone.payloads({ messageType: "task.schedule.list" })).toHaveLength(1);
  });

  test("pairing a phone again revives none of its earlier frames", async () => {
    const phone = await pair();
    const card = { title: "Old", workspaceId: `app_${host.addApp().id}` };
    const delivered = phone.frame(create, card);
    cloud.deliverToHost(delivered);
    await phone.request("session.hello");
    await phone.revoke();
    // Dated one hour back, 3,600,000 ms, so it lies clearly before the new pairing, which must not
    // make it valid.
    const sentWhileRevoked = phone.frame(create, card, new Date(Date.now() - 3_600_000));
    await pair(phone);

    cloud.deliverToHost(sentWhileRevoked);
    const restarted = new E2eeSessionManager(new KeyStore());
    expect(() => restarted.decryptInboundFrame(delivered)).toThrow("was received before");
    await phone.request("session.hello");
    // The one card comes from the delivery before the revocation. A second would mean that the new
    // grant had let an old frame in.
    expect(phone.payloads({ messageType: "planner.task.created" })).toHaveLength(1);
  });

  test("one revocation shuts out a phone that was paired twice", async () => {
    // The second pairing replaced the phone's `revoke`, so the next line names just the newer
    // grant. The older one must not keep the phone allowed.
    const phone = await pair(await pair());
    await phone.revoke();
    expect(new KeyStore().isControllerAllowed(phone.deviceId)).toBe(false);
  });

  test("a revoked phone receives nothing more of the answer that it waits for", async () => {
    // The second phone is needed to see the chat after the first was shut out: its history shows
    // when the answer is complete.
    const [phone, other] = [await pair(), await pair()];
    const chatId = `chat_${host.addChat(host.addApp().id)}`;
    const answer = model.stream("Before. ");
    const correlationId = phone.send("chat.prompt", { chatId, prompt: "Hello" });
    await phone.waitFor({ correlationId, messageType: "chat.response.chunk" });
    await phone.revoke();
    phone.send("session.hello");
    answer.write("After.");
    answer.end();
    await expect
      .poll(() => other.request("chat.history.request", { chatId }))
      .toMatchObject({ messages: [{}, { text: "Before. After." }] });
    // Checked after the whole answer was stored, so the missing text is not merely late. The
    // pattern also covers the reply to the greeting that was sent after the revocation.
    expect(JSON.stringify(phone.received)).not.toMatch(/After|session\.ready|response\.end/);
  });

  test("private keys and the token are not in clear on disk", () => {
    const path = join(host.userData, "keystore", "device-identity.json");
    const text = readFileSync(path, "utf8");
    for (const secret of ["-priv:", "plain:", deviceAccessToken])
      expect(text).not.toContain(secret);
    // The mask drops the bits for the file type and keeps the permissions: 0o100600 becomes 0o600,
    // readable and writable by the owner alone.
    expect(statSync(path).mode & 0o777).toBe(0o600);
  });
});
