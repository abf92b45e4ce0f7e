/*
 * Checks `decideKeys` with written combinations, which `press` turns into the fields of a key
 * event, for both values of its macOS flag.
 */
import { expect, test } from "vitest";
import { decideKeys } from "./shortcuts.ts";

/**
 * The last part is the key: "Ctrl+Shift+R" gives the key "R" with `ctrlKey` and `shiftKey` set.
 */
const press = (keys: string) => {
  const parts = keys.split("+");
  return {
    key: parts.at(-1) ?? "",
    ctrlKey: parts.includes("Ctrl"),
    metaKey: parts.includes("Cmd"),
    altKey: parts.includes("Alt"),
    shiftKey: parts.includes("Shift"),
  };
};

test.each([
  ["Ctrl+r", "reload"],
  ["Ctrl+Shift+R", "forceReload"],
  ["F11", "togglefullscreen"],
  ["Ctrl+n", "block"],
  ["Ctrl+Shift+J", "block"],
  ["F1", "block"],
  ["Ctrl+c", undefined],
  ["Ctrl+f", "block"],
  ["Ctrl+0", "block"],
  ["n", undefined],
  ["Cmd+n", undefined],
])("%s", (keys, decision) => {
  expect(decideKeys(press(keys), false)).toBe(decision);
});

test("on macOS the command key takes the place of Ctrl, and hides the application", () => {
  expect(decideKeys(press("Cmd+w"), true)).toBe("close");
  expect(decideKeys(press("Cmd+h"), true)).toBeUndefined();
  // Shift makes it another combination: "Mod+Shift+H" has an entry of its own, which stays when
  // "Mod+H" is deleted.
  for (const keys of ["Cmd+,", "Cmd+Shift+h"]) expect(decideKeys(press(keys), true)).toBe("block");
  expect(decideKeys(press("Ctrl+n"), true)).toBeUndefined();
});
