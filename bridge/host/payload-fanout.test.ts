/*
 * Checks which windows receive a payload, in what order and in how many messages. Each test starts
 * with one registered window and a batching fan-out on the channel "out", and reads what arrived
 * there. Fake timers stand in for the flush delay, and promises resolved by hand decide when a
 * backlog has loaded.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { InterestKind } from "#bridge/shared/window-sessions.ts";
import { WindowPayloadFanout } from "./payload-fanout.ts";
import { TestWindow } from "./test-support/test-doubles.ts";
import { WindowRegistry } from "./window-registry.ts";

const app: InterestKind = { kind: "app-output", appId: 4 };
/**
 * Differs in the app id alone, so that tests can show that subscriptions are kept apart by id.
 */
const otherApp: InterestKind = { kind: "app-output", appId: 5 };

let registry: WindowRegistry;
let window: TestWindow;
let fanout: WindowPayloadFanout<string>;
const received = () => window.received("out");
/**
 * Registers the window, because the fan-out looks endpoints up in the registry when it sends.
 */
const openWindow = () => {
  const opened = new TestWindow();
  registry.ensureRegistered(opened);
  return opened;
};

beforeEach(() => {
  vi.useFakeTimers();
  registry = new WindowRegistry({ development: false });
  window = openWindow();
  fanout = new WindowPayloadFanout(registry, { channel: "out" });
});
afterEach(() => void vi.useRealTimers());

test("payloads reach the windows that want them as one message, in order", async () => {
  const other = openWindow();
  await fanout.attach(window.id, app);
  fanout.attachLive(window.id, otherApp);
  fanout.enqueue(app, "1");
  fanout.enqueue(otherApp, "2");
  fanout.enqueue(app, "3");
  // Nothing goes out before the delay has passed, which is 100 ms by default.
  expect(received()).toEqual([]);
  vi.advanceTimersByTime(100);
  // One queue per window serves both interests, so "2" keeps its place between the payloads of the
  // other app.
  expect(received()).toEqual([["1", "2", "3"]]);
  expect(other.received("out")).toEqual([]);
});

test("a reload ends what the page asked for, but not what the host attached", async () => {
  await fanout.attach(window.id, app);
  fanout.attachLive(window.id, otherApp);
  // The end of the document clears the page's own wish, while the host's mark on the other app
  // stays.
  window.reload();
  fanout.enqueue(app, "asked for");
  fanout.enqueue(otherApp, "attached");
  fanout.flushAll();
  expect(received()).toEqual([["attached"]]);
});

test("nobody's payload starts no timer", () => {
  fanout.enqueue(app, "1");
  // The timer is started when a payload is queued for a subscriber, and here there is none.
  expect(vi.getTimerCount()).toBe(0);
});

test("payloads can go at once, also one by one", async () => {
  fanout = new WindowPayloadFanout(registry, { channel: "out", delivery: "individual" });
  await fanout.attach(window.id, app);
  fanout.enqueue(app, "1");
  // Overtakes "1", which is still queued, and goes out on a channel of its own.
  fanout.sendImmediate(app, "urgent", "alarm");
  // Queues "2" behind "1" before it flushes, so the order holds; individual delivery makes two
  // messages of them.
  fanout.terminalFlush(app, "2");
  expect(window.received("alarm")).toEqual(["urgent"]);
  expect(received()).toEqual(["1", "2"]);
});

test("a subscription lasts as long as the window or the host wants it", async () => {
  fanout.attachLive(window.id, app);
  await fanout.attach(window.id, app);
  fanout.enqueue(app, "1");
  // Detaching flushes first, so "1" arrives without a timer. The live mark keeps the subscription,
  // which is why "2" is still accepted.
  fanout.detach(window.id, app);
  expect(received()).toEqual([["1"]]);
  fanout.enqueue(app, "2");
  // Ends the last reason for the subscription but does not flush. The queued "2" still goes out
  // with the timer, while "3" finds no subscriber.
  fanout.releaseLive(window.id, app);
  fanout.enqueue(app, "3");
  vi.runAllTimers();
  expect(received()).toEqual([["1"], ["2"]]);
});

test("a window that returns to a running app loses no output", async () => {
  await fanout.attach(window.id, app);
  fanout.enqueue(app, "1");
  // Without a backlog to replace it, the queue must be left alone; clearing it here would lose
  // "1".
  await fanout.attach(window.id, app);
  vi.runAllTimers();
  expect(received()).toEqual([["1"]]);
});

test("a window that goes takes its subscriptions along", async () => {
  await fanout.attach(window.id, app);
  fanout.enqueue(app, "1");
  const other = openWindow();
  await fanout.attach(other.id, app);
  // Drops the window's queue along with its subscription, so "1" is never sent.
  window.destroy();
  fanout.terminalFlush(app, "2");
  expect(received()).toEqual([]);
  expect(other.received("out")).toEqual([["2"]]);
});

describe("while a backlog loads", () => {
  // Does not await, so that a test can act while the backlog is still loading.
  const attach = (backlog: PromiseWithResolvers<string[]>) =>
    fanout.attach(window.id, app, () => backlog.promise);

  test("what arrives is kept to follow it", async () => {
    await fanout.attach(window.id, app);
    // Still queued when the next attach begins, and dropped there: the backlog is taken to contain
    // it, so sending it too would show it twice.
    fanout.enqueue(app, "in the backlog");
    const backlog = Promise.withResolvers<string[]>();
    const attached = attach(backlog);
    fanout.enqueue(app, "1");
    // Even an urgent payload waits while the backlog loads, and then arrives in the batch on
    // "out", not on "alarm".
    fanout.sendImmediate(app, "2", "alarm");
    backlog.resolve(["old"]);
    await attached;
    fanout.terminalFlush(app, "3");
    // The backlog and what was held back form one message; "3" comes after loading has ended and
    // goes separately.
    expect(received()).toEqual([["old", "1", "2"], ["3"]]);
  });

  test("a newer attach or a detach makes it obsolete", async () => {
    const [first, second] = [Promise.withResolvers<string[]>(), Promise.withResolvers<string[]>()];
    const attached = [attach(first), attach(second)];
    second.resolve(["new"]);
    // The older load finishes last, yet its result is discarded, because the second attach
    // replaced the list that the first one was holding back.
    first.resolve(["old"]);
    await Promise.all(attached);
    expect(received()).toEqual([["new"]]);

    const third = Promise.withResolvers<string[]>();
    const detached = attach(third);
    // Removes the subscription during the load, so the late backlog has no one to go to and the
    // count stays at 1.
    fanout.detach(window.id, app);
    third.resolve(["late"]);
    await detached;
    expect(received()).toHaveLength(1);
  });

  // Runs once with a host subscription beside the window's own and once without it.
  test.each([true, false])(
    "its failure ends the window's own wish only; live: %s",
    async (live) => {
      if (live) fanout.attachLive(window.id, app);
      const backlog = Promise.withResolvers<string[]>();
      const attached = attach(backlog);
      fanout.enqueue(app, "1");
      backlog.reject(new Error("no database"));
      await expect(attached).rejects.toThrow("no database");
      fanout.terminalFlush(app, "2");
      // With a live mark the held-back "1" is delivered despite the failure, and "2" follows.
      // Without one the subscription is gone, so both are dropped.
      expect(received()).toEqual(live ? [["1"], ["2"]] : []);
    },
  );
});
