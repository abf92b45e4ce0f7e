/*
 * Checks that `cn` knows the kit's own class names: classes for different properties stay
 * together, and of two for the same property the later one holds.
 */
import { expect, test } from "vitest";
import { cn } from "./cn.ts";

test.each([
  ["a size and a tone of text stand side by side", "text-ui text-2", "text-ui text-2"],
  ["the later tone holds", "text-2 text-danger", "text-danger"],
  ["the later size holds", "text-ui text-small", "text-small"],
  ["the later height holds", "h-control h-form", "h-form"],
  [
    "an edge keeps its colour beside its width",
    "border-mark border-line",
    "border-mark border-line",
  ],
  ["the later size of icons holds", "icon-14 icon-12", "icon-12"],
])("%s", (_, classes, merged) => {
  // The first column only titles the case.
  expect(cn(classes)).toBe(merged);
});
