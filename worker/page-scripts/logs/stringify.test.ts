/*
 * Checks which text each kind of value becomes, and that long, deep or cyclic values are cut with
 * a marker that tells so.
 */
import { expect, test } from "vitest";
import { stringifyArgs } from "./stringify.ts";

/**
 * Takes 29 bytes in UTF-8, as the ellipsis alone needs three. They count within the limit: 8192 -
 * 29 leaves 8163 characters of the value.
 */
const suffix = "… [console value truncated]";
const numbers = (length: number) => Array.from({ length }, (_, index) => index);
const nest = (depth: number, inner: unknown): unknown =>
  depth === 0 ? inner : { a: nest(depth - 1, inner) };

test("plain values keep their own text", () => {
  expect(stringifyArgs(["a", null, undefined, 1n, Symbol("s"), function run() {}])).toEqual([
    "a",
    "null",
    "undefined",
    "1",
    "Symbol(s)",
    "[Function run]",
  ]);
});

test("a call is bounded in arguments and in bytes", () => {
  expect(stringifyArgs(numbers(30)).slice(19)).toEqual(["19", "… [10 arguments omitted]"]);
  // Seven texts of 8192 bytes leave 65,472 - 57,344 = 8128 for the eighth, so 8099 characters and
  // the marker. Nothing is left for the last two.
  const texts = stringifyArgs(numbers(10).map(() => "x".repeat(9000)));
  expect(texts.slice(6)).toEqual([
    "x".repeat(8163) + suffix,
    "x".repeat(8099) + suffix,
    "… [2 arguments omitted]",
  ]);
});

const cyclic: Record<string, unknown> = {};
cyclic.self = cyclic;
const keys = (length: number) => Object.fromEntries(numbers(length).map((n) => [`k${n}`, n]));

// The seven nested objects lie at depths 0 to 6, and the one at depth 6 gives way to the marker.
test.each([
  ["a long array", numbers(60), [...numbers(50), "… [10 array items omitted]"]],
  ["many keys", keys(60), { ...keys(50), __velkrin_studio_truncated__: "Additional keys omitted" }],
  ["a cycle", cyclic, { self: "[Circular]" }],
  ["deep nesting", nest(7, 1), nest(6, "[Maximum log depth reached]")],
  ["a date and a big integer", [new Date(0), 1n], ["1970-01-01T00:00:00.000Z", "1n"]],
  [
    "an error",
    new RangeError("Far"),
    { name: "RangeError", message: "Far", stack: expect.any(String) },
  ],
  [
    "a getter that throws",
    Object.defineProperty({}, "a", { enumerable: true, get: () => JSON.parse("") }),
    { a: "[Unable to read property]" },
  ],
])("copies %s", (_, value, expected) => {
  expect(JSON.parse(stringifyArgs([value])[0] ?? "")).toEqual(expected);
});
