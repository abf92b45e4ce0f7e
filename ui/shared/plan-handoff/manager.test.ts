/*
 * Tests `PlanHandoffManager` through a real `RemoteMachineClient` against a fake host. Each test
 * sets how the host answers or fails, accepts a plan or subscribes to chat 7, and checks the phase
 * and failure that a view would see.
 */
import { beforeEach, expect, test, vi } from "vitest";
import {
  type PlanHandoffIntent,
  type PlanHandoffSnapshot,
  planHandoffWindowMachine as machine,
} from "#bridge/shared/machines/plan-handoff.ts";
import { PlanHandoffManager } from "./manager.ts";
import { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { TestMachineHost } from "#ui/machines/test-support/test-machine-host.ts";

let host: TestMachineHost<PlanHandoffSnapshot>;
let manager: PlanHandoffManager;

beforeEach(() => {
  // Chats start from the machine's own unavailable snapshot.
  host = new TestMachineHost((key) =>
    machine.remote.unavailableSnapshot(key as { sourceChatId: number }),
  );
  const client = new RemoteMachineClient(host);
  client.start();
  manager = new PlanHandoffManager(client);
  // Failed reads are logged by the manager, and some tests cause them on purpose.
  vi.spyOn(console, "error").mockReturnValue();
});

/**
 * Chat and hash stay the same, but the manager makes a new hand-off id for every call.
 */
const accept = () =>
  manager.accept({
    sourceChatId: 7,
    appId: 3,
    acceptInNewChat: false,
    plan: { title: "Shop", content: "Sell" },
    planHash: "abc",
  });
const shown = () => {
  const { phase, failure } = manager.getSnapshot(7);
  return [phase, failure];
};

test("an accepted plan reaches the host", async () => {
  const handoffId = await accept();
  // `planId` is built from the chat id, and `planVersion` repeats the hash.
  expect(host.dispatched[0]?.encodedEvent).toMatchObject({
    type: "ACCEPT",
    intent: { handoffId, planId: "chat-7", planHash: "abc", planVersion: "abc" },
  });
  // The actor is retained only during delivery, so no subscription may be left over.
  await vi.waitFor(() => expect(host.countSubscriptions()).toBe(0));
});

test("a plan that does not arrive shows as failed, until it is accepted again", async () => {
  host.answer = () => ({ kind: "ignored", reason: "already-running" });
  const listener = vi.fn<() => void>();
  manager.subscribeKey(7, listener);
  const message = "Plan handoff ignored: already-running";
  await expect(accept()).rejects.toThrow(message);
  expect(shown()).toEqual(["failed", message]);
  // The failed snapshot is built from two sources and must be cached: a store that returns a new
  // object on each read would make React render again and again.
  expect(manager.getSnapshot(7)).toBe(manager.getSnapshot(7));
  host.answer = () => ({ kind: "applied" });
  const next = accept();
  // Checked before the await, because accepting clears the old failure at once and not when the
  // host answers.
  expect(shown()).toEqual(["idle", null]);
  await next;

  host.setStatus("disconnected");
  await expect(accept()).rejects.toThrow("Remote machine transport disconnected");
  expect(shown()).toEqual(["failed", "Remote machine transport disconnected"]);
});

test("a plan that did arrive is accepted, though its answer was lost", async () => {
  host.answer = (envelope) => {
    const { intent } = envelope.encodedEvent as PlanHandoffIntent;
    // The host takes the plan and then throws. The manager reads the state again, finds its own
    // hand-off id and counts the plan as accepted.
    host.change(envelope, () => ({ handoffId: intent.handoffId, phase: "accepted" }));
    throw new Error("The answer was lost");
  };
  await accept();
  manager.subscribeKey(7, () => {});
  await vi.waitFor(() => expect(shown()).toEqual(["accepted", null]));
});

test("a plan that another window has just accepted is accepted", async () => {
  host.answer = (envelope) => {
    // The id is foreign but the hash is equal, and after an "ignored" answer the hash decides.
    host.change(envelope, () => ({ handoffId: "theirs", planHash: "abc", phase: "accepted" }));
    return { kind: "ignored", reason: "already-running" };
  };
  manager.subscribeKey(7, () => {});
  await accept();
  expect(shown()).toEqual(["accepted", null]);
});

test("a chat whose state can't be read shows that, until it can", async () => {
  const refuse = vi.spyOn(host, "subscribe").mockRejectedValue(new Error("Not authorized"));
  manager.subscribeKey(7, () => {});
  await vi.waitFor(() => expect(shown()).toEqual(["failed", "Not authorized"]));
  refuse.mockRestore();
  // A new subscriber makes the manager read again; once the actor is ready, the failed read is
  // forgotten.
  manager.subscribeKey(7, () => {});
  await vi.waitFor(() => expect(shown()).toEqual(["idle", null]));
});
