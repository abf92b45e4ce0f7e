/*
 * Checks how a path as a model writes it becomes one relative to the app. The answer depends on
 * what exists on disk, so each row builds its own folder from its files, then gives the path and
 * the expected result.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeFiles } from "#testing/files.ts";
import { fromAppRoot } from "./from-app-root.ts";

const source = { "src/lib/a.ts": "" };
const inRoot = { "lib/a.ts": "", "app/page.tsx": "" };

// For "@/hooks/b.ts" neither `src/hooks` nor `hooks` exists, so `src` wins because it is there.
// With `components` only at the root, the root wins. A real folder named "@" keeps the path as it
// is.
test.each<[Record<string, string>, string, string]>([
  [source, "@/lib/b.ts", "src/lib/b.ts"],
  [source, "@/hooks/b.ts", "src/hooks/b.ts"],
  [inRoot, "@/lib/b.ts", "lib/b.ts"],
  [{ ...source, "components/a.tsx": "" }, "@/components/b.tsx", "components/b.tsx"],
  [{ "@/lib/a.ts": "", ...source }, "@/lib/b.ts", "@/lib/b.ts"],
  [source, "APP/src/b.ts", "src/b.ts"],
  // The app becomes a part of a larger one.
  [source, "APP/src", "APP/src"],
  [source, "APP/package.json", "APP/package.json"],
  [{ ...source, "APP/package.json": "" }, "APP/src/b.ts", "APP/src/b.ts"],
  [source, " src/b.ts ", "src/b.ts"],
  [source, "`src/b.ts`", "src/b.ts"],
  [source, "»src/b.ts«", "src/b.ts"],
  [{ "'a' b'": "" }, "'a' b'", "'a' b'"],
  // The same Lao word for water.
  [{ "ນ\u0ecd້\u0eb2.txt": "" }, "ນ້\u0eb3.txt", "ນ\u0ecd້\u0eb2.txt"],
  [{ " old/a.txt": "" }, " old/b.txt ", " old/b.txt"],
  [{ "a.txt ": "" }, "a.txt ", "a.txt "],
])("in an app with %j, %j is %j", (files, path, expected) => {
  const folder = mkdtempSync(join(tmpdir(), "shop-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The folder's name is random, so `APP` stands for it in files, path and expectation alike.
  const named = (text: string) => text.replace("APP", basename(folder));
  writeFiles(
    folder,
    Object.fromEntries(Object.entries(files).map(([file, text]) => [named(file), text])),
  );
  expect(fromAppRoot(folder, named(path))).toBe(named(expected));
});
