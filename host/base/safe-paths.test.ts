import { expect, test } from "vitest";
import { safeJoin } from "./safe-paths.ts";

test.each(["../x", "a/../../x", "/etc/passwd", "~/x", "C:/x", "C:\\x", "\\\\server\\x", "..\\x"])(
  "%s does not lead out of a folder",
  (part) => {
    expect(() => safeJoin("/base", ".", part)).toThrow(
      `Unsafe path: joining "., ${part}" with base "/base" would escape the base directory`,
    );
  },
);

test.each([
  ["a/../b", "/base/b"],
  ["..config", "/base/..config"],
  ["a\\b", "/base/a/b"],
  ["", "/base"],
])("%j stays in the folder", (part, path) => {
  expect(safeJoin("/base", part)).toBe(path);
});
