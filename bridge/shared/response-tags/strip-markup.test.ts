/*
 * Checks what stripModelMarkup leaves of an answer, and that repeated tags do not slow it down.
 */
import { expect, test } from "vitest";
import { stripModelMarkup } from "./strip-markup.ts";

test.each([
  ["<think>Hm <b></think>Done", "Done"],
  ['A <velkrin-studio-write path="a">x</velkrin-studio-write> B', "A  B"],
  ['A <velkrin-studio-copy from="a" to="b" /> B <p>', "A  B <p>"],
  ["Done <think>cut off", "Done"],
])("%s says %j", (answer, text) => expect(stripModelMarkup(answer)).toBe(text));

test("no answer takes long", () => {
  // CPU time of this thread, so that a busy machine does not fail the test.
  const started = process.threadCpuUsage();
  for (const piece of ["<velkrin-studio-a", "<velkrin-studio-a>", "<think>", "<velkrin-studio-a/>"])
    stripModelMarkup(piece.repeat(20_000));
  // Microseconds: two seconds for all four inputs together.
  expect(process.threadCpuUsage(started).user).toBeLessThan(2_000_000);
});
