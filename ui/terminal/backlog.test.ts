/*
 * Checks which chunks `Backlog` drops at its limits of 3 lines or 12 characters, and that taking
 * pieces neither reorders nor loses output.
 */
import { expect, test } from "vitest";
import { Backlog } from "./backlog.ts";

const limits = { lines: 3, length: 12 };

test.each([
  ["nothing within the limits", ["a\n", "", "b\nc\n", "d"], "a\nb\nc\nd"],
  ["what enough newer lines follow", ["a\n", "b\nc\n", "d\n"], "b\nc\nd\n"],
  ["what enough newer characters follow", ["old", "123456", "789012"], "123456789012"],
  ["never the newest chunk", ["a\nb\nc\nd\ne\nf\ng\n"], "a\nb\nc\nd\ne\nf\ng\n"],
])("the backlog skips %s", (_name, chunks, kept) => {
  const backlog = new Backlog(limits);
  for (const chunk of chunks) backlog.add(chunk);
  expect(backlog.take(100)).toBe(kept);
});

test("pieces keep the order, and what was taken no longer counts against the limits", () => {
  const backlog = new Backlog(limits);
  let shown = "";
  for (let round = 0; round < 10; round++) {
    backlog.add("ab\n");
    backlog.add("c\n");
    // Each round takes all 5 characters, "ab" and then "\nc\n" across two chunks. If taken text
    // still counted, the third round would exceed the limits.
    shown += backlog.take(2) + backlog.take(3);
  }
  expect(shown).toBe("ab\nc\n".repeat(10));
  expect(backlog.take(1)).toBe("");
});
