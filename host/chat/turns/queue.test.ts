/*
 * Tests the turn queue from the window's side and from host code, against one test host with a
 * scripted model. Most tests open a chat whose first turn is kept streaming, so that whatever is
 * submitted next has to queue. They then change the queue, take a hold or cancel, let the stream
 * end, and compare the snapshot, the stored messages and the drafts with what should have run.
 * Scripted answers are set up before the running stream ends, because the next turn may ask the
 * model straight away.
 */
import { setTimeout as delay } from "node:timers/promises";
import { and, eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { ErrorKind } from "#bridge/shared/errors.ts";
import { db, drafts, messages } from "#host/core/database/index.ts";
import { TestChat } from "#testing/chat.ts";
import { startTurnHost } from "../test-support/turn-host.ts";
import { beginAppChatActorMutation, waitForAppChatActorsIdle } from "./coordination.ts";
import {
  dispatchPlanImplementationTurn,
  dispatchScheduledTaskTurn,
  waitForChatActorIdle,
} from "./dispatch.ts";
import { holdAppStreamStarts, holdChatStreamStarts, holdChatUnavailable } from "./holds.ts";
import { abortStartedAppChatStreams } from "./running-streams.ts";

const { model, host, openChat } = startTurnHost();

/** A chat whose turn "Busy" streams until the test ends it. */
async function openBusyChat() {
  const { app, chat } = await openChat();
  const stream = model.stream("Working");
  const running = await chat.submit("Busy");
  // The turn must be streaming before a test goes on; a prompt submitted from here on has to wait
  // in the queue.
  await chat.shows("Working");
  const queued = () => chat.snapshot.queue.map(({ prompt }) => prompt);
  // User messages and answers alternate, so the even positions hold the prompts: of "Busy",
  // "Working", "A", "Done" it keeps "Busy" and "A".
  const prompts = async () => (await chat.texts()).filter((_, index) => index % 2 === 0);
  return { app, chat, stream, running, queued, prompts };
}

test("queued turns run one after another as another window has edited them", async () => {
  const { chat, stream, queued, prompts } = await openBusyChat();
  // The array's awaits run from left to right, which makes the order of the queue certain: A, B,
  // C.
  const [a, b, c] = [await chat.submit("A"), await chat.submit("B"), await chat.submit("C")];
  const other = await TestChat.open(host.openWindow(), chat.id);
  await other.changeQueue({ type: "REORDER_QUEUE_ENTRY", itemId: c.intentId, toIndex: 0 });
  // The first move gave C, A, B. Taking A out leaves C, B, and putting it at index 2 gives C, B,
  // A.
  await other.changeQueue({ type: "REORDER_QUEUE_ENTRY", itemId: a.intentId, toIndex: 2 });
  expect(queued()).toEqual(["C", "B", "A"]);
  // Found in the composer if this run ends now.
  const kept = () => db.select().from(drafts).orderBy(drafts.id).all();
  expect(kept().map(({ text }) => text)).toEqual(["C", "B", "A"]);
  const data = "data:text/plain;base64,QQ==";
  const file = { name: "a.txt", type: "text/plain", data, attachmentType: "chat-context" } as const;
  const edit = { itemId: c.intentId, prompt: "C, edited", attachments: [file] };
  await other.changeQueue({ type: "EDIT_QUEUE_ENTRY", ...edit });
  await other.changeQueue({ type: "REMOVE_QUEUE_ENTRY", itemId: b.intentId });
  expect(queued()).toEqual(["C, edited", "A"]);
  expect(kept()).toMatchObject([
    { text: "C, edited", attachments: [file] },
    { text: "A", attachments: null },
  ]);

  stream.end();
  // A is last in the queue, so its completion means that the edited C has run as well.
  await chat.completionOf(a);
  // Only the start of the second prompt is compared, since it was sent with an attachment and its
  // stored text may hold more than the prompt.
  expect(await prompts()).toMatchObject(["Busy", expect.stringMatching(/^C, edited/), "A"]);
  expect(kept()).toEqual([]);
  // Removing B from the queue settled its id as rejected, so delivering the same intent again must
  // not bring it back.
  await chat.dispatch({ type: "SUBMIT", intent: b });
  expect(chat.snapshot.error).toBe("Chat submission was previously rejected");
});

// Guards against matching drafts by their text: that would drop both drafts as soon as the first
// prompt starts.
test("of two queued prompts with one text, the second is kept while the first runs", async () => {
  const { chat, stream } = await openBusyChat();
  const [first, second] = [await chat.submit("Go on"), await chat.submit("Go on")];
  const answer = model.stream("More");
  stream.end();
  // Once "More" shows, the first prompt is running and the second still waits, so exactly one
  // draft should be left.
  await chat.shows("More");
  expect(db.select({ text: drafts.text }).from(drafts).all()).toEqual([{ text: "Go on" }]);
  answer.end();
  await Promise.all([chat.completionOf(first), chat.completionOf(second)]);
  expect(db.select().from(drafts).all()).toEqual([]);
});

// The third column is the phase in which the chat comes to rest. After a failure the queue stops
// without any PAUSE_QUEUE.
test.each([
  ["a pause", "end", "idle"],
  ["a failure", "cut", "errored"],
] as const)("after %s the queue waits for its resumption", async (reason, end, phase) => {
  const { chat, stream, running, queued } = await openBusyChat();
  const next = await chat.submit("Next");
  if (reason === "a pause") await chat.changeQueue({ type: "PAUSE_QUEUE" });
  stream[end]();
  await chat.completionOf(running);
  // Had the queue gone on by itself, this would wait for "Next" too, and the check below would
  // find the queue empty.
  await waitForChatActorIdle(chat.id);
  expect([chat.snapshot.phase, queued()]).toEqual([phase, ["Next"]]);

  await chat.changeQueue({ type: "RESUME_QUEUE" });
  expect(await chat.completionOf(next)).toMatchObject({ outcome: "completed" });
});

test("a queued prompt whose turn fails before it is stored comes back, with the reason", async () => {
  const { app, chat, stream, queued } = await openBusyChat();
  // Puts a plain file at this path, which makes the next turn fail before its message is stored.
  app.write({ ".morvint": "no folder" });
  const data = "data:text/plain;base64,QQ==";
  const file = { name: "a.txt", type: "text/plain", data, attachmentType: "chat-context" } as const;
  const next = await chat.submit("Next", { attachments: [file] });
  await chat.submit("Last");
  stream.end();
  expect(await chat.completionOf(next)).toMatchObject({ outcome: "errored" });
  await waitForChatActorIdle(chat.id);
  // "Next" returns to its place ahead of "Last", and the pause keeps it from failing again at
  // once.
  expect([chat.snapshot.queuePaused, queued()]).toEqual([true, ["Next", "Last"]]);
  expect(chat.snapshot.error).toContain("Sorry");
});

test("a queued prompt whose turn is cancelled before it is stored goes back into the queue", async () => {
  const { app, chat, stream, queued } = await openBusyChat();
  await chat.submit("Next");
  // Taken before the stream ends, so that "Next" leaves the queue but gets no further than the
  // hold.
  const release = holdAppStreamStarts(app.id);
  stream.end();
  // The next turn is admitted some time after the stream's end, hence the polling. Cancelling
  // earlier could hit "Busy" instead.
  await expect.poll(() => [chat.snapshot.phase, queued()]).toEqual(["admitting", []]);
  await chat.cancel();
  await waitForChatActorIdle(chat.id);
  expect([chat.snapshot.queuePaused, queued()]).toEqual([true, ["Next"]]);

  // Without this the resumed turn would stop at the same hold again.
  release();
  // Windows act on the end of each turn once, so this is another one.
  const [again] = chat.snapshot.queue;
  await chat.changeQueue({ type: "RESUME_QUEUE" });
  expect(await chat.completionOf(again!)).toMatchObject({ outcome: "completed" });
});

test("the queue stands still for each of two holds that follow each other at once", async () => {
  const { chat, stream, running, queued } = await openBusyChat();
  const next = await chat.submit("Next");
  const release = holdChatUnavailable(chat.id);
  stream.end();
  await chat.completionOf(running);
  release();
  // No await lies between the release and this hold. Waiters woken by the release run later and
  // find the chat held again, so they must check anew instead of trusting the wake-up.
  const releaseSecond = holdChatUnavailable(chat.id);
  // Gives a queue that wrongly moves on the time to show it.
  await delay(50);
  expect([chat.snapshot.phase, queued()]).toEqual(["idle", ["Next"]]);
  releaseSecond();
  expect(await chat.completionOf(next)).toMatchObject({ outcome: "completed" });
});

test("a change that does not fit the queue is refused with its reason", async () => {
  const { app, chat, stream, queued } = await openBusyChat();
  const { intentId: itemId } = await chat.submit("Mine");
  const plan = { handoffId: "h", targetChatId: chat.id, appId: app.id, planSlug: "p" };
  // Not awaited yet: it settles when the turn's message is stored, which cannot happen while
  // "Busy" streams. The submission itself is sent before the call returns.
  const admission = dispatchPlanImplementationTurn({
    ...plan,
    signal: new AbortController().signal,
  });
  // The dispatch builds this id from the hand-off id: "h" gives "h:implementation".
  const planItem = { itemId: "h:implementation" };

  // Two prompts wait, "Mine" and the plan, so the valid positions are 0 and 1 and toIndex 2 lies
  // just past the end.
  for (const [change, refusal] of [
    [{ type: "REORDER_QUEUE_ENTRY", itemId, toIndex: 2 }, "reorder is out of range"],
    [{ type: "REMOVE_QUEUE_ENTRY", itemId: "other" }, "Queued message not found"],
    [{ type: "REMOVE_QUEUE_ENTRY", ...planItem }, "Plan implementation turns cannot be removed"],
    [{ type: "EDIT_QUEUE_ENTRY", ...planItem, prompt: "" }, "cannot be edited or reordered"],
  ] as const)
    expect(await chat.changeQueue(change)).toContain(refusal);
  // Sent with a fixed revision of 0, which is out of date now that prompts have joined the queue.
  await expect(
    chat.dispatch({ type: "CLEAR_QUEUE", mutationId: "m", expectedQueueRevision: 0 }),
  ).rejects.toThrow("queue-revision-conflict");

  // Clearing takes "Mine" but leaves the plan's turn, which cannot be removed.
  await chat.changeQueue({ type: "CLEAR_QUEUE" });
  expect(queued()).toEqual(["/implement-plan=p"]);
  stream.end();
  await admission;
  await waitForChatActorIdle(chat.id);
});

test("a retry that had to wait takes no other prompt out of the chat, and says so of none", async () => {
  const { chat, stream, running, prompts } = await openBusyChat();
  const retry = await chat.submit("Before", { redo: true });
  // Keeps the retry waiting after "Busy" ends, so that the stored answer can be replaced in
  // between.
  await chat.changeQueue({ type: "PAUSE_QUEUE" });
  stream.end();
  await chat.completionOf(running);
  const tag = "velkrin-studio-mcp-tool-call";
  const click = '{"tool":"click_element","args":{"index":1}}';
  const content = `<${tag} server="" tool="browser_automation" call-id="1">\n${click}\n</${tag}>`;
  const isAnswer = and(eq(messages.chatId, chat.id), eq(messages.role, "assistant"));
  // The chat's only answer so far now records a tool call, which a retry that took that turn back
  // would have reason to mention to the model.
  db.update(messages).set({ content }).where(isAnswer).run();
  await chat.changeQueue({ type: "RESUME_QUEUE" });
  await chat.completionOf(retry);
  // "Busy" was not yet finished when the retry was submitted, so the retry is added after it and
  // replaces nothing.
  expect(await prompts()).toEqual(["Busy", "Before"]);
  expect(JSON.stringify(model.requests.at(-1))).not.toContain("has taken back");
});

test("a turn runs once however often it is delivered, and its id serves no other", async () => {
  const { chat, stream, running, prompts } = await openBusyChat();
  await chat.dispatch({ type: "SUBMIT", intent: running });
  // The same id with another prompt is refused, and the running turn goes on undisturbed.
  await chat.submit("Impostor", { intentId: running.intentId });
  expect(chat.snapshot).toMatchObject({
    phase: "streaming",
    queue: [],
    lastAcceptance: { error: "Intent id was already used with a different immutable payload" },
  });
  stream.end();
  expect(await chat.completionOf(running)).toMatchObject({ outcome: "completed" });

  // After its end the turn is answered from its recorded acceptance; the phase stays idle because
  // nothing runs again.
  await chat.dispatch({ type: "SUBMIT", intent: running });
  expect(chat.snapshot).toMatchObject({
    phase: "idle",
    lastAcceptance: { acceptance: "message-accepted" },
  });
  // The payload hash still belongs to the old id, so changing the id alone makes it mismatch.
  await chat.dispatch({ type: "SUBMIT", intent: { ...running, intentId: "tampered" } });
  expect(chat.snapshot).toMatchObject({
    phase: "errored",
    error: "Chat turn payload hash does not match its immutable payload",
  });
  expect(await prompts()).toEqual(["Busy"]);
});

test("a cancelled turn ends only once its partial answer is stored, and the next one runs", async () => {
  const { chat, stream, running } = await openBusyChat();
  model.reply("Done");
  const next = await chat.submit("Next");
  // The trailing spaces must be gone in the stored answer, where the cancellation note follows
  // after one blank line.
  stream.write(" hard  ");
  await chat.shows("hard");
  await chat.cancel();
  expect(await chat.completionOf(running)).toMatchObject({ outcome: "cancelled" });
  expect((await chat.texts())[1]).toBe("Working hard\n\n[Response cancelled by user]");
  await chat.completionOf(next);
  expect(await chat.answer()).toBe("Done");
});

test("a turn starts only when neither its chat nor its app is held", async () => {
  const { app, chat } = await openChat();
  const releaseApp = holdAppStreamStarts(app.id);
  const cancelled = await chat.submit("Never");
  // The turn still waits behind the hold and so has no startedInAppId; this call finds nothing to
  // abort and leaves it alone.
  expect(await abortStartedAppChatStreams(app.id)).toBe(false);
  await chat.cancel();
  expect(await chat.completionOf(cancelled)).toMatchObject({ outcome: "cancelled" });

  const turn = await chat.submit("Later");
  // The chat is held before the app is released; the other way round, the turn could start in the
  // gap.
  const releaseChat = holdChatStreamStarts(chat.id);
  const releaseAgain = holdChatStreamStarts(chat.id);
  releaseApp();
  releaseAgain();
  // A release counts once. Two holds less one leaves the chat held, although release functions
  // were called twice for it.
  releaseAgain();
  // A whole turn of another chat is time enough for this one to start, if it could.
  await (await openChat()).chat.send("Meanwhile");
  expect(await chat.texts()).toEqual([]);
  releaseChat();
  expect(await chat.completionOf(turn)).toMatchObject({ outcome: "completed" });
});

test("an unavailable chat refuses turns, and its queue goes on when the hold is released", async () => {
  const { app, chat, queued } = await openBusyChat();
  const next = await chat.submit("Next");
  const release = beginAppChatActorMutation(app.id);
  // True because "Busy" was cancelled. "Next" does not follow it, as the chat is unavailable.
  expect(await waitForAppChatActorsIdle(app.id, { cancelActive: true })).toBe(true);
  // A window's dispatch is checked with the Auth kind, hence this message and not the one about
  // availability.
  await expect(chat.submit("Refused")).rejects.toThrow("unauthorized");
  await expect(host.window.request(chatContracts.createChat, app.id)).rejects.toThrow(
    "App is temporarily unavailable",
  );
  // By this kind, a window that opens the chat knows that it may ask again.
  const opened = TestChat.open(host.openWindow(), chat.id);
  await expect(opened).rejects.toMatchObject({ kind: ErrorKind.Precondition });
  expect(queued()).toEqual(["Next"]);
  release();
  expect(await chat.completionOf(next)).toMatchObject({ outcome: "completed" });
});

test("host code learns whether its queued turn was accepted", async () => {
  const { app, chat, stream } = await openBusyChat();
  const dispatch = (prompt: string) =>
    dispatchScheduledTaskTurn({
      chatId: chat.id,
      appId: app.id,
      prompt,
      requestedChatMode: "build",
    });
  const [removed, kept] = [dispatch("Removed"), dispatch("Kept")];
  // Both dispatches were sent in order before this line, so the first entry is "Removed".
  await chat.changeQueue({ type: "REMOVE_QUEUE_ENTRY", itemId: chat.snapshot.queue[0]!.itemId });
  expect(await removed).toBe("rejected");
  // Will answer "Kept" and never ends, which keeps the chat busy for the last part.
  const endless = model.stream();
  stream.end();
  expect(await kept).toBe("accepted");

  // Once the model has been asked, "Kept" is running and "Orphaned" is sure to queue behind it.
  await endless.requested;
  const orphaned = dispatch("Orphaned");
  await host.window.request(chatContracts.deleteChat, chat.id);
  // Deleting the chat ends the wait of a turn that will never be stored, so the caller is not left
  // hanging.
  expect(await orphaned).toBe("rejected");
});
