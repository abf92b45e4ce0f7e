/*
 * Pins where truncateAtWord cuts: at the last blank within the limit, or inside a word when only a
 * leading blank or none is found.
 */
import { expect, test } from "vitest";
import { truncateAtWord } from "./text.ts";

test.each([
  ["hello world", 11, "hello world"],
  ["hello world", 5, "hello..."],
  ["hello world", 7, "hello..."],
  [" helloworld", 5, " hell..."],
  ["x".repeat(70), 60, `${"x".repeat(60)}...`],
])("%j within %i is %j", (text, maxLength, cut) => {
  expect(truncateAtWord(text, maxLength)).toBe(cut);
});
