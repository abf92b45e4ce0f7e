/*
 * Pins the exact results of canonical serialisation, dispatch fingerprints and structured byte
 * costs, and the bounds that the dispatch envelope's schema enforces. Expected values are written
 * out as literal texts and sums, so changing a cost constant or the order of the fingerprinted
 * fields fails here. The fixtures between the tests are shared and only read.
 */
import { expect, test } from "vitest";
import { fitsStructuredByteBudget, structuredByteCost } from "./byte-budget.ts";
import { canonicalSerialize } from "./canonical-serialize.ts";
import { dispatchFingerprint } from "./identities.ts";
import { remoteDispatchEnvelopeSchema } from "./records.ts";

const text = (bytes: Uint8Array): string => new TextDecoder().decode(bytes);

test.each([
  [{ b: 1, a: [null, true], c: undefined }, '{"a":[null,true],"b":1}'],
  [{ "\u{1f600}": 1, "\uffff": 2, Z: 3, a: 4 }, '{"Z":3,"a":4,"\u{1f600}":1,"\uffff":2}'],
  // oxlint-disable-next-line no-sparse-arrays
  [[undefined, , 1], "[null,null,1]"],
  [[-0, 1e21, 1e-7, 0.1, NaN, -Infinity], "[0,1e+21,1e-7,0.1,NaN,-Infinity]"],
  ['"\\\n\u0001\u007fé\ud800', String.raw`"\"\\\n\u0001` + "\u007fé" + String.raw`\ud800"`],
])("serialises %j canonically", (value, expected) => {
  expect(text(canonicalSerialize(value))).toBe(expected);
});

test("a repeated dispatch keeps its fingerprint", () => {
  const envelope = {
    protocolVersion: 1,
    machineId: "app_run",
    encodedKey: { appId: 7 },
    messageId: "first",
    encodedEvent: { type: "STOP" },
  };
  // With `text` in place of a hash, the fingerprint is the readable canonical text itself.
  const fingerprint = (change: object): string =>
    dispatchFingerprint(text, { ...envelope, ...change }, { appId: 7 }, { type: "STOP" });
  // The four absent envelope fields hold their places as null, so a value can't pass for its
  // neighbour's.
  expect(fingerprint({})).toBe('[1,"app_run",{"appId":7},{"type":"STOP"},null,null,null,null]');
  expect(fingerprint({ messageId: "second" })).toBe(fingerprint({}));
  expect(fingerprint({ expectedRevision: 0 })).not.toBe(fingerprint({}));
});

/**
 * Costs 16 + 5 + 8 = 29 once; the second meeting adds only its index name in the list.
 */
const twice = { a: 1 };
const cycle: unknown[] = [];
cycle.push(cycle);

// List indexes cost as names do, 5 for one digit: `[1, 2]` is 16 + 2 * (5 + 8) = 42. A hole has no
// entry and costs nothing.
test.each<[string, unknown, number]>([
  ["nothing", null, 1],
  ["a record", { a: "x" }, 26],
  ["a list", [1, 2], 42],
  // oxlint-disable-next-line no-sparse-arrays
  ["a list with a hole", [, 2], 29],
  ["characters of one to four bytes", "aé€\u{1f600}", 4 + 1 + 2 + 3 + 4],
  ["unpaired surrogates", "\ud83d\ud83d\ude00\ude00", 4 + 3 + 4 + 3],
  ["a record met twice", [twice, twice], 16 + 5 + 5 + (16 + 5 + 8)],
  ["a cycle", cycle, 21],
  ["bytes and a date", [new Uint8Array(100), new Date(0)], 16 + 10 + 116 + 24],
  ["a map and a set", [new Map([["k", 1]]), new Set([true])], 16 + 10 + (16 + 8 + 5 + 8) + 24],
])("%s fits exactly its own size", (_name, value, cost) => {
  expect(structuredByteCost(value)).toBe(cost);
  expect(fitsStructuredByteBudget(value, cost)).toBe(true);
  expect(fitsStructuredByteBudget(value, cost - 1)).toBe(false);
});

test("what can't be sent and budgets that are none never fit", () => {
  for (const value of [1n, () => 1, Symbol("s"), new Error("no record"), { deep: [1n] }]) {
    expect(fitsStructuredByteBudget(value, Number.MAX_SAFE_INTEGER)).toBe(false);
  }
  // Null costs 1, so 99.5 and Infinity are refused for not being safe integers, not for size.
  for (const budget of [0, -5, 99.5, Infinity, NaN]) {
    expect(fitsStructuredByteBudget(null, budget)).toBe(false);
  }
});

/**
 * The bigint key passes because the schema leaves encoded parts unchecked.
 */
const dispatch = {
  protocolVersion: 1,
  machineId: "app_run",
  encodedKey: 7n,
  messageId: "m",
  encodedEvent: null,
};

test.each([
  [{}, true],
  [{ machineId: "m".repeat(128) }, true],
  [{ machineId: "m".repeat(129) }, false],
  [{ messageId: "" }, false],
  [{ messageId: "m".repeat(257) }, false],
  [{ expectedRevision: -1 }, false],
  [{ expectedRevision: 0.5 }, false],
])("a dispatch with %j passes its envelope: %s", (change, passes) => {
  expect(remoteDispatchEnvelopeSchema.safeParse({ ...dispatch, ...change }).success).toBe(passes);
});
