/*
 * Runs hasViteLock on small projects written to a temporary repository, where the Vite version
 * comes from a manifest range, a lock file or an installed package.
 */
import { expect, test } from "vitest";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { hasViteLock } from "./vite-lock.ts";

const project = temporaryRepository();
const wants = (vite: string) => ({ "package.json": JSON.stringify({ devDependencies: { vite } }) });

test.each<[string, Record<string, string>, boolean]>([
  ["the newest of a range", wants("^8.0.0"), true],
  ["an older range", wants("^7.9.0"), false],
  [
    "an older one by npm's lock file",
    {
      ...wants("^8.0.0"),
      "package-lock.json": `"node_modules/vite": {\n      "version": "8.1.0",`,
    },
    false,
  ],
  [
    "a newer one by pnpm's lock file",
    { ...wants("^8.0.0"), "pnpm-lock.yaml": "packages:\n\n  vite@8.4.6:\n    resolution: {}" },
    true,
  ],
  [
    "an older one that is installed",
    { ...wants("^8.0.0"), "node_modules/vite/package.json": '{"version":"8.3.9"}' },
    false,
  ],
  ["none", { "package.json": "{}" }, false],
])("with %s, Vite locks the project: %#", async (_what, files, hasLock) => {
  project.write(files);
  expect(await hasViteLock(project.path)).toBe(hasLock);
});
