/*
 * Pins down the order and the timing of the typing frames with a fixed random value.
 */
import { expect, test } from "vitest";
import { type TypingFrame, typingFrames } from "./typing-frames.ts";

test("a phrase is typed letter by letter, stands, and is taken back before the next", () => {
  const endless = typingFrames(
    ["Preparing your conversation... 🗨️", "Gathering thoughts..."],
    () => 0.5,
  );
  // The first phrase has 32 characters, the emoji counting as one: frame 0 is empty, 1 to 32 type
  // it, 33 to 63 take it back, 64 is the empty start of the next phrase and 65 its first letter.
  const frames = Array.from({ length: 66 }, () => endless.next().value as TypingFrame);
  const texts = frames.map(({ characters }) => characters.join(""));
  const full = texts.indexOf("Preparing your conversation... 🗨️");
  const shown = [0, 1, 2, full, full + 1, 64, 65].map((index) => [texts[index], frames[index]?.ms]);
  expect(shown).toEqual([
    ["", 100],
    ["P", 55],
    ["Pr", 55],
    ["Preparing your conversation... 🗨️", 1500],
    ["Preparing your conversation... ", 30],
    ["", 500],
    ["G", 55],
  ]);
});
