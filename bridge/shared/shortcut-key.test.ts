/*
 * A key keeps its own character when that is ASCII; otherwise the place decides, if its code fits.
 */
import { expect, test } from "vitest";
import { shortcutKey } from "./shortcut-key.ts";

test.each([
  ["K", "KeyK", "k"],
  ["л", "KeyK", "k"],
  ["a", "KeyQ", "a"],
  ["à", "Digit0", "0"],
  ["&", "Digit1", "&"],
  ["-", "Digit6", "-"],
])("%j at %s is %j", (key, code, name) => expect(shortcutKey({ key, code })).toBe(name));
