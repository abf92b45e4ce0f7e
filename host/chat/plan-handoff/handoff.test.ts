/*
 * Runs the hand-off through a test host with a scripted model, from acceptPlanHandoff or a raw
 * ACCEPT event to the settled phase. The display delay is cut to zero by a mocked clock, and
 * outcomes are polled because acceptance returns before the work is done. The cases cover both
 * target chats, waiting prompts, a refused turn and a plan whose hash is wrong.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { planContracts, planEvents } from "#bridge/contracts/plan.ts";
import { planHandoffActorKey } from "#bridge/shared/machines/plan-handoff.ts";
import { defaultClock } from "#bridge/shared/state/clock.ts";
import { listChatIds } from "#host/apps/app-records.ts";
import { db } from "#host/core/database/index.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import { startTurnHost } from "../test-support/turn-host.ts";
import { waitForChatActorIdle } from "../turns/dispatch.ts";
import { acceptPlanHandoff } from "./accept.ts";
import type { PlanHandoffTypes } from "./transition.ts";

const { model, host, openChat, sentText } = startTurnHost();

const plan = { title: "Cart", content: "1. Add a cart" };
/**
 * Shared by the tests and never emptied, so it is checked for containing 2500 and not for an exact
 * list.
 */
const delays: number[] = [];

beforeEach(() => {
  // Records each delay but runs the 2500 ms display timer at once; other delays keep their length,
  // so unrelated timers behave as usual.
  vi.spyOn(defaultClock, "schedule").mockImplementation((callback, delayMs) => {
    delays.push(delayMs);
    return setTimeout(callback, delayMs === 2500 ? 0 : delayMs);
  });
});
afterEach(() => void vi.restoreAllMocks());

/**
 * Gets the actor by the same key as the code under test, so its state can be read without a
 * window.
 */
const actorOf = (chatId: number) =>
  mainActorHost.ensureById<PlanHandoffTypes>("plan_handoff", planHandoffActorKey(chatId));

async function outcomeOf(chatId: number) {
  // Both ends are awaited, so a hand-off that fails shows its phase at once and doesn't run into
  // the poll's timeout.
  await expect.poll(() => actorOf(chatId).getSnapshot().phase).toMatch(/started|failed/);
  return actorOf(chatId).getSnapshot();
}

test.each([false, true])(
  "an accepted plan is carried out; in a new chat: %s",
  async (acceptInNewChat) => {
    const { app, chat } = await openChat();
    // The stream stays open, so the planning turn is still running when the plan is accepted.
    const stream = model.stream("Planning");
    const planning = await chat.submit("Plan a cart", { requestedChatMode: "plan" });
    await chat.shows("Planning");
    const request = {
      sourceChatId: chat.id,
      appId: app.id,
      acceptInNewChat,
      plan,
      sender: host.window,
    };
    // Accepted twice, as by a double click. The second call has its own handoffId but meets a
    // phase that is not settled, so it is ignored.
    await acceptPlanHandoff(request);
    await acceptPlanHandoff(request);

    const { phase, targetChatId } = await outcomeOf(chat.id);
    expect([phase, targetChatId !== chat.id, delays]).toEqual([
      "started",
      acceptInNewChat,
      expect.arrayContaining([2500]),
    ]);
    await waitForChatActorIdle(targetChatId!);
    // One request for planning and one for the implementation; a third would mean that the second
    // acceptance was carried out too.
    expect(model.requests).toHaveLength(2);
    expect(sentText()).toMatch(
      /^Please implement the following plan:\n\n## Cart\n\n1\. Add a cart\n\n/,
    );

    const loadTarget = () => host.window.request(chatContracts.getChat, targetChatId!);
    // Polled, because in the same chat the mode is changed only after the phase has become
    // started.
    await expect.poll(async () => (await loadTarget()).chatMode).toBe("local-agent");
    // The prompt is the last message but one, before the model's answer. It names the plan by its
    // slug, while the model was sent the full text.
    expect((await loadTarget()).messages.at(-2)?.content).toBe(
      `/implement-plan=chat-${chat.id}-plan`,
    );
    if (acceptInNewChat) expect((await loadTarget()).title).toBe("Cart");
    await expect
      .poll(() => host.window.received(planEvents.handoffPresentation.channel).at(-1))
      .toMatchObject({ sourceChatId: chat.id, targetChatId });
    const stored = host.window.request(planContracts.getPlanForChat, {
      appId: app.id,
      chatId: chat.id,
    });
    // The hand-off itself stores the plan as a draft, so this status shows that the turn has
    // marked it.
    expect(await stored).toMatchObject({ ...plan, status: "accepted" });

    // With a new chat the planning turn is left alone and needs its stream ended to complete; in
    // the same chat the hand-off has cancelled it.
    if (acceptInNewChat) stream.end();
    expect((await chat.completionOf(planning)).outcome).toBe(
      acceptInNewChat ? "completed" : "cancelled",
    );
  },
);

test("an accepted plan is carried out before the prompts that wait for the planning turn", async () => {
  const { app, chat } = await openChat();
  const stream = model.stream("Planning");
  const planning = await chat.submit("Plan a cart", { requestedChatMode: "plan" });
  await chat.shows("Planning");
  await chat.submit("Plan a blue one", { requestedChatMode: "plan" });
  const isShown = Promise.withResolvers<void>();
  // Holds back the next scheduled callback, the display timer, until the test resolves the
  // promise; without it the turn could start before the planning turn ends.
  vi.mocked(defaultClock.schedule).mockImplementationOnce((callback) =>
    isShown.promise.then(callback),
  );
  const request = { sourceChatId: chat.id, appId: app.id, acceptInNewChat: false, plan };
  await acceptPlanHandoff({ ...request, sender: host.window });
  // The queue is paused already while the plan is shown, before the planning turn ends and could
  // let the next prompt through.
  await expect.poll(() => chat.snapshot.queuePaused).toBe(true);
  stream.end();
  await chat.completionOf(planning);
  isShown.resolve();

  expect(await outcomeOf(chat.id)).toMatchObject({ phase: "started" });
  // Index 2 follows the planning prompt and its answer, so the plan went ahead of the prompt that
  // waited.
  expect((await chat.texts())[2]).toMatch(/^\/implement-plan=/);
  // The waiting prompt is neither lost nor sent: it stays in a queue that is still paused.
  expect(chat.snapshot).toMatchObject({
    queuePaused: true,
    queue: [{ prompt: "Plan a blue one" }],
  });
  await waitForChatActorIdle(chat.id);
});

test("a hand-off whose turn is refused leaves no new chat", async () => {
  const { app, chat } = await openChat();
  // Makes the insertion of a message fail, so the new chat can be created but its turn can't be
  // admitted.
  db.$client.exec(
    "CREATE TRIGGER full BEFORE INSERT ON messages BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  await acceptPlanHandoff({
    sourceChatId: chat.id,
    appId: app.id,
    acceptInNewChat: true,
    plan,
    sender: undefined,
  });
  const { failure } = await outcomeOf(chat.id);
  // Dropped before the assertion, so a failed expectation doesn't leave the trigger behind.
  db.$client.exec("DROP TRIGGER full");
  expect([failure, listChatIds(app.id)]).toEqual(["Implementation turn was rejected", [chat.id]]);
});

test("a plan that is not the one that was sealed is refused", async () => {
  const { app, chat } = await openChat();
  // Version and hash agree with each other, so only the hash of the plan's content can expose the
  // mismatch.
  const sealed = { planId: "p", planHash: "other", planVersion: "other", plan };
  const intent = {
    ...sealed,
    handoffId: "h",
    sourceChatId: chat.id,
    appId: app.id,
    acceptInNewChat: false,
  };
  // Sent straight to the actor, because acceptPlanHandoff would compute a matching hash.
  actorOf(chat.id).send({ type: "ACCEPT", intent: { ...intent, schemaVersion: 1 } });
  expect((await outcomeOf(chat.id)).failure).toBe(
    "Plan handoff payload does not match its immutable version",
  );
});
