/*
 * Checks how ClauseCounter writes a single number in several formats, among them "ordinalText",
 * which has no writer and falls back to digits.
 */
import { expect, test } from "vitest";
import { ClauseCounter } from "./clause-numbers.ts";

test.each([
  ["lowerLetter", "(%1)", 28, "(bb)"],
  ["upperRoman", "%1.", 14, "XIV."],
  ["russianLower", "%1)", 10, "к)"],
  ["arabicAlpha", "%1.", 4, "ث."],
  ["hebrew1", "סעיף %1", 16, "סעיף טז"],
  ["chineseCountingThousand", "第%1条", 21, "第二十一条"],
  ["ordinalText", "Clause %1", 3, "Clause 3"],
])(
  "a clause in %s with the design %j has at place %i the number %j",
  (format, text, count, shown) => {
    // A fresh counter gives the start value itself first, so "start" sets the number to be
    // written.
    const level = { start: count, format, text, hasPlainDigits: false, goesOn: false };
    const counter = new ClauseCounter({ 1: { design: "1", levels: [level], restarts: {} } });
    expect(counter.next({ listId: 1, level: 0 })?.shown).toBe(shown);
  },
);
