/*
 * Plays scripted models against FallbackLanguageModel and checks what a reader gets and how often
 * each model was called. fallbackOver builds one mock per behaviour, read turns the answer into a
 * list of strings, and the first table compares both results. Two further tests cover a call that
 * its caller ended and the return to the first model after three minutes. The last table asks
 * isRetryableModelError directly which errors let another model try.
 */
import type { LanguageModelV4StreamPart as Part } from "@ai-sdk/provider";
import { MockLanguageModelV4 } from "ai/test";
import { afterEach, expect, test, vi } from "vitest";
import { FallbackLanguageModel } from "./fallback-model.ts";
import { isRetryableModelError } from "./retryable-error.ts";

afterEach(() => void vi.useRealTimers());

const overloaded = new Error("Overloaded");
const text = (delta: string): Part => ({ type: "text-delta", id: "1", delta });
const errorPart: Part = { type: "error", error: { type: "server_error" } };

/** An error refuses the call; one in a list breaks the stream there. */
type Behaviour = Error | (Part | Error)[];

function fallbackOver(...behaviours: Behaviour[]) {
  const models = behaviours.map(
    (behaviour) =>
      new MockLanguageModelV4({
        async doStream() {
          if (behaviour instanceof Error) throw behaviour;
          // A new generator for each call, so that a model called twice plays its steps again from
          // the start.
          return { stream: ReadableStream.from(play(behaviour)) };
        },
      }),
  );
  const fallback = new FallbackLanguageModel({ models });
  return { fallback, callCounts: () => models.map(({ doStreamCalls }) => doStreamCalls.length) };
}

function* play(steps: (Part | Error)[]) {
  for (const step of steps) {
    if (step instanceof Error) throw step;
    yield step;
  }
}

/**
 * A refused doStream and a stream that breaks both end in the one catch, as a last entry after
 * whatever was already seen.
 */
async function read(model: FallbackLanguageModel, abortSignal?: AbortSignal): Promise<string[]> {
  const seen: string[] = [];
  try {
    for await (const part of (await model.doStream({ prompt: [], abortSignal })).stream)
      seen.push(part.type === "text-delta" ? part.delta : part.type);
  } catch (error) {
    seen.push(`thrown: ${(error as Error).message}`);
  }
  return seen;
}

// A row holds its name, the behaviours, what the reader sees and the calls per model. Two models
// share four attempts, so two that refuse are called in turn and end at [2, 2].
test.each<[string, Behaviour[], string[], number[]]>([
  ["a refused call", [overloaded, [text("b")]], ["b"], [1, 1]],
  ["an error part before any text", [[errorPart], [text("b")]], ["b"], [1, 1]],
  ["a stream cut before any text", [[overloaded], [text("b")]], ["b"], [1, 1]],
  ["an error part after text", [[text("a"), errorPart], [text("b")]], ["a", "error"], [1, 0]],
  [
    "a stream cut after text",
    [[text("a"), overloaded], [text("b")]],
    ["a", "thrown: Overloaded"],
    [1, 0],
  ],
  [
    "a second cut stream",
    [[overloaded], [overloaded], [text("c")]],
    ["thrown: Overloaded"],
    [1, 1, 0],
  ],
  ["a bad request", [new Error("Bad prompt"), [text("b")]], ["thrown: Bad prompt"], [1, 0]],
  [
    "every model failing",
    [overloaded, overloaded],
    ["thrown: All 2 models failed for stream. Last error: Overloaded"],
    [2, 2],
  ],
])("%s", async (_what, behaviours, seen, counts) => {
  const { fallback, callCounts } = fallbackOver(...behaviours);
  expect(await read(fallback)).toEqual(seen);
  expect(callCounts()).toEqual(counts);
});

test("a call that its caller ended is not made again", async () => {
  const { fallback, callCounts } = fallbackOver(new Error("Aborted due to timeout"), [text("b")]);
  // The mock ignores the signal and throws its own error. That error becomes an entry in the list,
  // which is dropped here: only the counts matter.
  await read(fallback, AbortSignal.abort());
  expect(callCounts()).toEqual([1, 0]);
});

test("later calls start with the model that worked, for three minutes", async () => {
  // Comes before fallbackOver, because the model notes Date.now() when it is built. Only the date
  // is faked, so the streams run as usual.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { fallback, callCounts } = fallbackOver(overloaded, [text("b")]);
  await read(fallback);
  vi.advanceTimersByTime(179_999);
  await read(fallback);
  expect(callCounts()).toEqual([1, 2]);
  // Now exactly 180,000 ms have passed, which is no longer below the interval: the first model is
  // asked again, refuses, and the second answers.
  vi.advanceTimersByTime(1);
  await read(fallback);
  expect(callCounts()).toEqual([2, 3]);
});

test.each([
  [{ statusCode: 401 }, true],
  [{ response: { status: 529 } }, true],
  [{ error: { status: 429 } }, true],
  [{ error: { code: "ECONNRESET" } }, true],
  [{ code: 502, message: "Provider returned error" }, true],
  [{ code: 400, message: "Bad prompt" }, false],
  [{ detail: "At capacity" }, true],
  [{ statusCode: 400, message: "Bad prompt" }, false],
  [undefined, false],
])("%j is retryable: %s", (error, isRetryable) => {
  expect(isRetryableModelError(error)).toBe(isRetryable);
});
