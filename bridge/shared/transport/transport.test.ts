/*
 * Sends values through the codec and packets through their writer and reader, expecting the same
 * back, and checks how scheme URLs become page paths.
 */
import { expect, test } from "vitest";
import { decodeValue, encodeValue } from "./codec.ts";
import { readPacket, writePacket } from "./packet.ts";
import { toPagePath } from "./scheme-path.ts";

const shared = { name: "shared" };
/**
 * Each object has a field name of its own, so no two share a shape.
 */
const manyShapes = Array.from({ length: 2_000 }, (_, index) => ({ [`key${index}`]: index, index }));

test.each([
  ["a date", new Date(1_700_000_000_123)],
  ["a date before 1970", new Date(-5_000_000_000_001)],
  ["bytes", new Uint8Array([0, 255, 7])],
  ["absent beside null", { absent: undefined, none: null, list: [undefined, null] }],
  ["numbers", [0, -1, 1.5, NaN, Infinity, Number.MAX_SAFE_INTEGER, 2n ** 80n]],
  ["texts", ["", "ü 漢 💥", "\0", "x".repeat(100_000)]],
  [
    "byte-order marks",
    { files: [`\uFEFF${"x".repeat(100)}`, "\uFEFF", "a\uFEFF"], at: new Date(1) },
  ],
  ["maps and sets", new Map<unknown, unknown>([[1, new Set(["a"])]])],
  ["one object in two places", { first: shared, second: shared }],
  ["records of very many shapes", manyShapes],
  ["nothing", undefined],
])("%s arrives as it was sent", (_, value) => {
  // Later messages must not depend on earlier ones.
  encodeValue(manyShapes);
  // The strict comparison tells a field that is undefined from one that is missing.
  expect(decodeValue(encodeValue(value))).toStrictEqual(value);
});

test("an error arrives with its type and message", () => {
  const error = decodeValue(encodeValue(new TypeError("No such thing")));
  expect(error).toBeInstanceOf(TypeError);
  expect(error).toHaveProperty("message", "No such thing");
});

test("a packet keeps head and body apart, whatever they hold", () => {
  // The id exceeds the signed 32-bit range, and "ü" takes two bytes, so the channel's length must
  // be 16 bytes, not 15 characters.
  const head = { kind: "request", id: 4_000_000_000, channel: "terminal:data:ü" } as const;
  const body = new Uint8Array([1, 0, 2]);
  expect(readPacket(writePacket(head, body))).toEqual({ ...head, body });
  // The length of 0 fits these seven bytes; kind 9 is what fails.
  expect(() => readPacket(new Uint8Array([9, 0, 0, 0, 0, 0, 0]))).toThrow("Malformed packet");
});

test("pages find the host's schemes on their own origin", () => {
  expect(toPagePath("velkrin-studio-file://file/3/a%20b.webm?v=1")).toBe(
    "/velkrin-studio-file/file/3/a%20b.webm?v=1",
  );
  expect(toPagePath("https://example.com/a.png")).toBe("https://example.com/a.png");
});
