/*
 * Holds the sources under `ui` against the English catalog in both directions: a view has no text
 * of its own, and the catalog has no key that no view reads.
 */
import { join } from "node:path";
import { globSync } from "tinyglobby";
import { expect, test } from "vitest";
import { en } from "#ui/base/translations/en/index.ts";
import { fixedTexts, unreadKeys } from "./fixed-texts.ts";

const root = join(import.meta.dirname, "..");
const views = globSync("ui/**/*.{ts,tsx}", { cwd: root }).filter(
  (file) => !/\.test\.tsx?$|\/test-support\/|\/gallery\/|^ui\/base\/translations\//.test(file),
);

test("views show no fixed texts", () => {
  const texts = views.flatMap((file) =>
    fixedTexts(join(root, file)).map(({ line, text }) => `${file}:${line}: ${text}`),
  );
  expect(texts).toEqual([]);
});

test("every text of the catalog is read", () => {
  const paths = views.map((file) => join(root, file));
  expect(unreadKeys(keysOf(en), paths)).toEqual([]);
});

/**
 * A string ends a branch. `path` is empty at the top level alone, so only the first name is
 * followed by a colon, and deeper ones by dots.
 */
type Tree = { readonly [name: string]: string | Tree };

/** Such as `home:preview.title`. */
const keysOf = (tree: Tree, path = ""): string[] =>
  Object.entries(tree).flatMap(([name, value]) =>
    typeof value === "string"
      ? `${path}${name}`
      : keysOf(value, `${path}${name}${path ? "." : ":"}`),
  );
