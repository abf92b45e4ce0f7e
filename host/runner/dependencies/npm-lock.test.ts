import { expect, test } from "vitest";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { fitsNpmLock } from "./npm-lock.ts";

const project = temporaryRepository();

const manifest = (fields: object) => JSON.stringify(fields);
const root = { workspaces: ["apps/*"], devDependencies: { turbo: "^2" } };
const web = { dependencies: { vite: "^7" } };
const workspace = {
  "package.json": manifest(root),
  "apps/web/package.json": manifest(web),
  "apps/web/node_modules/a/package.json": "{}",
  "package-lock.json": manifest({ packages: { "": root, "apps/web": web } }),
};
const oldest = {
  "package.json": manifest(web),
  "package-lock.json": manifest({ lockfileVersion: 1, dependencies: { vite: {} } }),
};

test.each<[string, Record<string, string>, boolean]>([
  ["a workspace", workspace, true],
  ["a changed part", { ...workspace, "apps/web/package.json": "{}" }, false],
  ["a new part", { ...workspace, "apps/api/package.json": "{}" }, false],
  ["the first format", oldest, true],
  ["the first format, and a new package", { ...oldest, "package.json": manifest(root) }, false],
])("with %s, the lock file fits: %#", async (_what, files, fits) => {
  project.write(files);
  expect(await fitsNpmLock(project.path)).toBe(fits);
});
