/*
 * Drives a stream client built from a small contract of its own, with a host window in the same
 * process as the other end. Tests push events with `chunk` and `end`, and settle the pending
 * requests by hand through `answers`. Client and window are new for each test, so numbering starts
 * at 1 every time, while the handler is registered once for the module.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { z } from "zod";
import { addHandler } from "#bridge/host/handlers.ts";
import { TestWindow } from "#bridge/host/test-support/test-doubles.ts";
import { defineEvent, defineStream } from "#bridge/shared/contract.ts";
import type { InvocationRef } from "#bridge/shared/invocation-ref.ts";
import { createStreamClient, type StreamClient } from "./stream-client.ts";
import { connectPage } from "./test-support/test-doubles.ts";

/**
 * The reference is `unknown` here so that a malformed one passes the schema and reaches the
 * client's own check.
 */
const correlation = { invocationRef: z.unknown().optional(), streamId: z.number().optional() };
const story = defineStream({
  channel: "story",
  input: z.object({ bookId: z.number(), wish: z.string().optional() }),
  keyField: "bookId",
  events: {
    chunk: defineEvent({
      channel: "story:chunk",
      payload: z.object({ bookId: z.number(), text: z.string(), ...correlation }),
    }),
    end: defineEvent({
      channel: "story:end",
      payload: z.object({ bookId: z.number(), ...correlation }),
    }),
    error: defineEvent({
      channel: "story:error",
      payload: z.object({ bookId: z.number(), error: z.string(), ...correlation }),
    }),
  },
});

/**
 * An empty `operationId` yields a value that the client does not accept as a reference.
 */
const ref = (operationId: string): InvocationRef => ({ kind: "story", entityKey: 1, operationId });
const listening = () => {
  const heard: string[] = [];
  return {
    heard,
    onChunk: ({ text }: { text: string }) => void heard.push(text),
    onEnd: () => void heard.push("end"),
    onError: ({ error }: { error: string }) => void heard.push(`error: ${error}`),
  };
};

/**
 * One open promise for each request that reached the handler, in order of arrival; a test rejects
 * one to play a failing host.
 */
const answers: PromiseWithResolvers<void>[] = [];
addHandler("story", () => {
  const answer = Promise.withResolvers<void>();
  answers.push(answer);
  return answer.promise;
});

let host: TestWindow;
let client: StreamClient<typeof story>;
const chunk = (text: string, more: object = {}) =>
  host.send("story:chunk", { bookId: 1, text, ...more });
const end = (more: object = {}) => host.send("story:end", { bookId: 1, ...more });

beforeEach(() => {
  answers.length = 0;
  host = connectPage(new TestWindow());
  client = createStreamClient(story);
});
afterEach(() => {
  globalThis.hostBridge = undefined;
});

test("each event goes to the stream that caused it", () => {
  const [mine, unclaimed] = [listening(), vi.fn<(chunk: { text: string }) => void>()];
  const stop = client.subscribeUnclaimedChunks(unclaimed);
  chunk("before");
  client.start({ bookId: 1 }, mine, { invocationRef: ref("a") });
  chunk("1", { invocationRef: ref("a") });
  chunk("replaced operation", { invocationRef: ref("b") });
  chunk("not a reference", { invocationRef: ref("") });
  // Without any identity the chunk goes to whichever stream holds the key, here "a".
  chunk("2");
  // The key is a string where the schema wants a number, so neither side hears of it.
  chunk("wrong", { bookId: "1" });
  end({ invocationRef: ref("b") });
  end({ invocationRef: ref("a") });
  // The claim went with the end before, so this one finds no owner and "end" is heard once.
  end();
  chunk("after", { invocationRef: ref("a") });
  stop();
  chunk("unheard");
  expect(mine.heard).toEqual(["1", "2", "end"]);
  // The chunk of operation "b" is missing on both sides: while "a" holds the key, another valid
  // reference is neither its own nor unclaimed.
  expect(unclaimed.mock.calls.map(([{ text }]) => text)).toEqual([
    "before",
    "not a reference",
    "after",
  ]);
});

test("a newer stream takes over its key, and a late failure stays silent", async () => {
  const [older, newer] = [listening(), listening()];
  expect(client.start({ bookId: 1 }, older, { streamId: 10 })).toBe(10);
  // Automatic numbers go on from the highest one seen: after 10 comes 11.
  expect(client.start({ bookId: 1 }, newer)).toBe(11);
  chunk("old", { streamId: 10 });
  chunk("new", { streamId: 11 });
  // The handler runs asynchronously, so both promises have to exist before they can be rejected.
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[0]?.reject(new Error("late"));
  answers[1]?.reject(new Error("no model"));
  await vi.waitFor(() => expect(client.isActive(1)).toBe(false));
  expect(older.heard).toEqual([]);
  expect(newer.heard).toEqual(["new", "error: no model"]);
});

describe("a claim that outlives its end", () => {
  const keep = () => client.start({ bookId: 1 }, listening(), { autoRelease: false });

  // The new client gives its first stream the number 1. So 1 matches the claim, while 2 or a
  // reference leaves it in place.
  test.each([
    ["its number", () => client.release(1, 1), false],
    ["no identity", () => client.release(1), false],
    ["cancelling", () => client.cancel(1), false],
    ["another number", () => client.release(1, 2), true],
    ["a reference", () => client.release(1, { invocationRef: ref("a") }), true],
  ])("is released by %s", (_by, release, staysActive) => {
    keep();
    end();
    expect(client.isActive(1)).toBe(true);
    release();
    expect(client.isActive(1)).toBe(staysActive);
  });
});

test("without a bridge a start fails at once, and works later", () => {
  globalThis.hostBridge = undefined;
  const [failed, working] = [listening(), listening()];
  expect(client.start({ bookId: 1 }, failed)).toBe(1);
  // The callback has already run when `start` returns. The failed attempt leaves the client
  // unsubscribed, so the next start subscribes through the bridge connected by then.
  expect(failed.heard).toEqual(["error: IPC renderer not available"]);
  expect(client.isActive(1)).toBe(false);
  connectPage(host);
  client.start({ bookId: 1 }, working);
  chunk("1");
  expect(working.heard).toEqual(["1"]);
});
