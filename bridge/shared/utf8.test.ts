/*
 * Checks byte counts and cuts against texts of one- to four-byte code points.
 */
import { expect, test } from "vitest";
import { truncateToUtf8Bytes, utf8ByteLength } from "./utf8.ts";

test("counts bytes as an encoder does", () => {
  // 1 + 2 + 3 + 4 bytes, and 3 for the lone surrogate: 13.
  const text = "aé€🙂\ud800";
  expect(utf8ByteLength(text)).toBe(new TextEncoder().encode(text).length);
});

// With budget 5, "…" takes 3 and leaves 2: "h" fits, "é" would need 3.
test.each([
  ["héllo", 6, "…", "héllo"],
  ["héllo", 5, "…", "h…"],
  ["🙂🙂🙂", 10, "…", "🙂…"],
  ["abcdef", 4, "ab🙂", "ab"],
  ["abc", 0, "…", ""],
])("cuts %s to %i bytes with the suffix %s", (text, budget, suffix, expected) => {
  expect(truncateToUtf8Bytes(text, budget, suffix)).toBe(expected);
});
