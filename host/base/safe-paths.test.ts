import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { errorMessage } from "#bridge/shared/errors.ts";
import { resolveExistingAppEntry, resolveModifiablePath, safeJoin } from "./safe-paths.ts";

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

let root: string;
let appPath: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "paths-")));
  appPath = join(root, "app");
  mkdirSync(join(appPath, "src"), { recursive: true });
  mkdirSync(join(root, "outside"));
  writeFileSync(join(appPath, "src/a.ts"), "");
  symlinkSync("src", join(appPath, "inner"));
  symlinkSync("../outside", join(appPath, "outer"));
  symlinkSync("nowhere", join(appPath, "dangling"));
});
afterEach(() => rmSync(root, { recursive: true }));

const link = "Cannot modify through symlink: ";
const outside = "Cannot modify files outside the app: ";

test.each([
  ["src/new/deep.txt", "src/new/deep.txt", "src/new/deep.txt"],
  ["inner/a.ts", "src/a.ts", "src/a.ts"],
  ["inner", "src", "inner"],
  ["outer", `${outside}outer`, "outer"],
  ["outer/new/x", `${outside}outer/new/x`, `${outside}outer/new/x`],
  ["dangling", `${link}dangling`, "dangling"],
  ["dangling/x", `${link}dangling/x`, `${link}dangling/x`],
  [".", "Cannot modify the app root: .", "Cannot modify the app root: ."],
])("a change to %s lands where it may, or nowhere", async (relativePath, followed, itself) => {
  const place = (followFinalSymlink: boolean) =>
    resolveModifiablePath({ appPath, relativePath, followFinalSymlink }).catch(errorMessage);
  expect(await place(true)).toBe(followed);
  expect(await place(false)).toBe(itself);
});

test("an entry to delete is never the project itself, nor what a link points to", async () => {
  const fullPath = join(appPath, "inner");
  expect(await resolveExistingAppEntry(appPath, "inner/")).toEqual({
    relativePath: "inner",
    fullPath,
  });
  await expect(resolveExistingAppEntry(appPath, "src/..")).rejects.toThrow(
    'Refusing to delete project root for path: "src/.."',
  );
});
