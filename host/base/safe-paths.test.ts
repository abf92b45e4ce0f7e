import { accessSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { canReplace, safeJoin } from "./safe-paths.ts";

vi.mock("node:fs", { spy: true });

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

test("nothing can be written below a folder of another user, nor in a new one there", () => {
  vi.mocked(accessSync).mockImplementation((path) => {
    if (path === import.meta.dirname) throw Object.assign(new Error(), { code: "EACCES" });
  });
  const places = ["safe-paths.ts", "new/a.txt", "../a.txt"];
  expect(places.map((place) => canReplace(`${import.meta.dirname}/${place}`))).toEqual([
    false,
    false,
    true,
  ]);
});
