/*
 * Checks the limits at their edges: exactly 10 files and exactly 25 MiB pass, while one more byte
 * in a 10 MiB file does not.
 */
import { expect, test } from "vitest";
import { validateAttachmentLimits } from "./attachment-limits.ts";

const mebibyte = 1024 * 1024;
/**
 * The spaces around the name show that messages quote it trimmed.
 */
const files = (...sizes: number[]) => sizes.map((size) => ({ name: " a.png ", size }));

test.for([
  [[], 0],
  [files(...Array<number>(10).fill(1)), 10],
  [files(10 * mebibyte, 10 * mebibyte, 5 * mebibyte), 25 * mebibyte],
  [files(...Array<number>(10).fill(1), 11 * mebibyte), "You can attach up to 10 files at a time."],
  [files(10 * mebibyte + 1), '"a.png" is 10.0 MiB. Each attachment must be 10 MiB or smaller.'],
  [
    files(9 * mebibyte, 9 * mebibyte, 9 * mebibyte),
    "Attachments total 27 MiB. The combined limit is 25 MiB.",
  ],
  [files(1.5), 'Could not determine the size of "a.png".'],
  [files(-1), 'Could not determine the size of "a.png".'],
  [[{ name: " ", size: NaN }], 'Could not determine the size of "Unnamed attachment".'],
] as const)("%j may be attached: %s", ([picked, outcome]) => {
  const check = validateAttachmentLimits(picked);
  // One expected column serves both results: a number for accepted files, a text for refused ones.
  expect(check.ok ? check.totalBytes : check.message).toBe(outcome);
});
