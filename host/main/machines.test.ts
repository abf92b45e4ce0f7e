/*
 * Checks which actors a window may not watch and which intents it may not send. The setup
 * registers the handlers and fills a database in memory, whose ids the cases rely on. The two
 * kinds of refusal look different: subscribing to something that does not exist rejects the
 * promise with an auth error, while a forbidden intent gets a normal reply that says it was
 * rejected. `send` therefore subscribes first and dispatches with what the subscription returned.
 */
import { beforeAll, describe, expect, test } from "vitest";
import { distributedMachineContracts as contracts } from "#bridge/contracts/distributed-machine.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { apps, chats, initializeDatabase } from "#host/core/database/index.ts";
import { createSubsystems } from "./subsystems.ts";

beforeAll(() => {
  // The function given here fails as soon as it is called, so the setup and the cases have to get
  // by without what it would return.
  createSubsystems(() => expect.unreachable()).registerHandlers();
  const db = initializeDatabase(":memory:");
  // In a fresh database the ids count from 1: Shop is 1 and Blog is 2, and the only chat, 1,
  // belongs to Shop. In the cases below, app 2 thus exists but is the wrong one, while 9 matches
  // no row.
  db.insert(apps)
    .values([
      { name: "Shop", path: "shop" },
      { name: "Blog", path: "blog" },
    ])
    .run();
  db.insert(chats).values({ appId: 1 }).run();
});

const hash = "0".repeat(64);
const turn = { schemaVersion: 1, intentId: "t", chatId: 1, prompt: "hi", payloadHash: hash };
/**
 * The change is spread last, so it replaces or adds a single field: `submit({ chatId: 2 })` keeps
 * the rest of `turn` and differs from a fitting turn only in its chat.
 */
const submit = (change: object) => ({ type: "SUBMIT", intent: { ...turn, ...change } });
const plan = {
  schemaVersion: 1,
  handoffId: "h",
  sourceChatId: 1,
  appId: 1,
  acceptInNewChat: false,
  planId: "p",
  planVersion: hash,
  planHash: hash,
  plan: { title: "Shop", content: "Build it." },
};
const begun = { operationId: "o", startedAt: 1 };
const app = { appId: 1 };
const chat = { chatId: 1 };

/** Watches the actor with a window of its own and sends it one intent. */
async function send(machineId: string, encodedKey: unknown, encodedEvent: unknown) {
  const window = new TestWindow();
  const address = { protocolVersion: 1, machineId, encodedKey };
  // Both values go back with the dispatch as the expected ones, so that the intent is not turned
  // down for being out of date before its content is judged.
  const { actorInstanceId, revision } = await window.request(contracts.subscribe, address);
  return window.request(contracts.dispatch, {
    ...address,
    messageId: "m",
    expectedActorInstanceId: actorInstanceId,
    expectedRevision: revision,
    encodedEvent,
  });
}

describe("a window", () => {
  test.each([
    ["app_run", { appId: 9 }, "App not found"],
    ["chat_stream", { chatId: 9 }, "Chat not found: 9"],
    ["github_ops", { appId: 9 }, "App not found"],
    ["plan_handoff", { sourceChatId: 9 }, "Plan handoff chat is not authorized"],
    ["version_preview", { appId: 9 }, "App not found"],
  ])("can't watch %s of %j", async (machineId, encodedKey, message) => {
    const address = { protocolVersion: 1, machineId, encodedKey };
    const refusal = new TestWindow().request(contracts.subscribe, address);
    await expect(refusal).rejects.toMatchObject({ message, kind: "auth" });
  });

  // Names an operation that no case has started. With `entityKey` 2 it also points to another app
  // than the actor's key, which is app 1.
  const active = (kind: string, entityKey: number) => ({ kind, entityKey, operationId: "o" });
  test.each<[string, string, object, object]>([
    [
      "stop the run of another app",
      "app_run",
      app,
      { type: "STOP_REQUESTED", ...begun, activeInvocationRef: active("app-run", 2) },
    ],
    ["submit a turn for another chat", "chat_stream", chat, submit({ chatId: 2 })],
    ["submit a turn for another app", "chat_stream", chat, submit({ appId: 2 })],
    ["speak for another window", "chat_stream", chat, submit({ originWindowSessionId: "w" })],
    ["answer for the host", "chat_stream", chat, submit({ userInputRequestId: "r" })],
    [
      "cancel a turn that does not run",
      "chat_stream",
      chat,
      { type: "CANCEL", invocationRef: active("chat-stream", 1) },
    ],
    [
      "work on no app",
      "github_ops",
      { appId: 0 },
      { type: "OP_REQUESTED", op: { type: "pull" }, operationId: "o" },
    ],
    [
      "abort what does not run",
      "github_ops",
      app,
      { type: "OP_REQUESTED", op: { type: "merge-abort" }, operationId: "o" },
    ],
    [
      "hand a plan to another app",
      "plan_handoff",
      { sourceChatId: 1 },
      { type: "ACCEPT", intent: { ...plan, appId: 2 } },
    ],
    ["preview no app", "version_preview", { appId: 0 }, { type: "CLOSE", operationId: "o" }],
  ])("may not %s", async (_, machineId, key, intent) => {
    // The reason is compared too, so a rejection on other grounds would not pass.
    expect(await send(machineId, key, intent)).toMatchObject({
      kind: "rejected",
      reason: "unauthorized",
    });
  });
});
