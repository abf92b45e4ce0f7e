/*
 * Checks whether lock files of npm, Bun and Yarn 1 are found to fit the manifests beside them, and
 * which flags npm gets where peers were left out. Each case writes a small project into a
 * temporary repository and asks about its path. The fixtures build on each other by spreading, so
 * a change to `workspace` reaches the cases of all three package managers.
 */
import { expect, test } from "vitest";
import { temporaryRepository } from "#host/git/test-support/test-repository.ts";
import { installFlags } from "../pnpm/install-flags.ts";
import { fitsBunLock, fitsClassicYarnLock, fitsNpmLock } from "./npm-lock.ts";

const project = temporaryRepository();

const manifest = (fields: object) => JSON.stringify(fields);
const root = { workspaces: ["apps/*"], devDependencies: { turbo: "^2" } };
const web = { dependencies: { vite: "^7" } };
/**
 * The package in `node_modules` must not count as a part of the workspace: the lock file has no
 * entry for it, and the answer would turn to false.
 */
const workspace = {
  "package.json": manifest(root),
  "apps/web/package.json": manifest(web),
  "apps/web/node_modules/a/package.json": "{}",
  "package-lock.json": manifest({ packages: { "": root, "apps/web": web } }),
};
/**
 * This format has no ranges to compare, so the name `vite` is enough to fit. With `root` as the
 * manifest, `turbo` is missing and it no longer does.
 */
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

/** What npm notes of packages of which one asks for another beside it. */
const lockOf = (others: object, meta = {}) => {
  // `tsutils` asks for `typescript`, which is absent unless `others` brings it. Marking it
  // optional in `meta` makes its absence mean nothing.
  const asking = { peerDependencies: { typescript: "*" }, peerDependenciesMeta: meta };
  return manifest({ packages: { "": web, "node_modules/tsutils": asking, ...others } });
};
const without = lockOf({});

// One package marked `peer` is enough to show that peers were installed. So `react` keeps the flag
// away, although `typescript` is still missing.
test.each<[string, Record<string, string>, string[]]>([
  ["without them", { "package-lock.json": without }, ["--legacy-peer-deps"]],
  [
    "without them and without a lock file",
    { "node_modules/.package-lock.json": without },
    ["--no-package-lock", "--legacy-peer-deps"],
  ],
  ["with them", { "package-lock.json": lockOf({ "node_modules/typescript": { peer: true } }) }, []],
  ["with some", { "package-lock.json": lockOf({ "node_modules/react": { peer: true } }) }, []],
  [
    "where none are needed",
    { "package-lock.json": lockOf({}, { typescript: { optional: true } }) },
    [],
  ],
])(
  "npm adds peers only to a project that has been installed with them: %s",
  async (_how, files, flags) => {
    project.write({ "package.json": manifest(web), ...files });
    expect(await installFlags(project.path, "npm")).toEqual(flags);
  },
);

/**
 * The trailing commas are deliberate: they have to be removed before `JSON.parse` can read it.
 */
const bunLock = `{
  "workspaces": {
    "": { "devDependencies": { "turbo": "^2", }, },
    "apps/web": { "name": "web", "dependencies": { "vite": "^7", }, },
  },
}`;
/**
 * The last head names two ranges, one of them quoted for its spaces. It must yield both `vite@^6
 * || ^7` and `vite@^7`, the one that the workspace asks for.
 */
const yarnLock = `# yarn lockfile v1

turbo@^2:
  version "2.0.0"

"vite@^6 || ^7", vite@^7:
  version "7.0.0"
`;
const other = { ...workspace, "bun.lock": bunLock, "yarn.lock": yarnLock };
const withPart = { dependencies: { vite: "^7", ui: "*" } };

test.each<[string, Record<string, string>, boolean, boolean]>([
  ["a workspace", other, true, true],
  ["a new package", { ...other, "apps/web/package.json": manifest(withPart) }, false, false],
  [
    "another range",
    { ...other, "package.json": manifest({ dependencies: { turbo: "^3" } }) },
    false,
    false,
  ],
])("with %s, the lock files of Bun and Yarn 1 fit: %#", async (_what, files, ofBun, ofYarn) => {
  project.write(files);
  expect(await fitsBunLock(project.path)).toBe(ofBun);
  expect(await fitsClassicYarnLock(project.path)).toBe(ofYarn);
});
