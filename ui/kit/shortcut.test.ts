/*
 * Checks that `shortcutText` picks symbols and separator by platform, and leaves a longer key such
 * as F4 unchanged.
 */
import { expect, test } from "vitest";
import { shortcutText } from "./shortcut.tsx";

test.each([
  ["mod+shift+t", "⌘⇧T", "Ctrl ⇧ T"],
  ["mod+,", "⌘,", "Ctrl ,"],
  ["alt+F4", "⌥F4", "Alt F4"],
])("%s reads as the platform writes it", (keys, mac, other) => {
  expect(shortcutText(keys, true)).toBe(mac);
  expect(shortcutText(keys, false)).toBe(other);
});
