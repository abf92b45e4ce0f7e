/*
 * Checks how decisions about dependency build scripts are written, committed and applied, and how
 * a project's files settle its package manager, migration and install flags. Most tests write a
 * small project with `host.addApp`, call one function on its folder and compare the result or the
 * text left on disk. The decisions live in the workspace file, so many checks parse that file
 * again, and others compare its raw text to show that nothing was rewritten.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { parse } from "yaml";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { commitFiles } from "#host/apps/commit-files.ts";
import { findBuildsToRun, recordIgnoredBuilds, workspaceFile } from "./build-policy.ts";
import { pnpmInstallAndBuildCommand } from "./commands.ts";
import { parseIgnoredBuilds, parseIgnoredBuildsFromOutput } from "./ignored-builds.ts";
import { installFlags } from "./install-flags.ts";
import { needsPnpmMigration } from "./migration.ts";
import { choosePackageManager, readPackageManagerSignals } from "./package-manager.ts";

const server = serveForTests();
const host = startTestHost();
// The list's address, `SHELL` and `PATH` may be stubbed below, and would carry over into later
// tests.
afterEach(() => void vi.unstubAllEnvs());

function addApp(files: Record<string, string> = {}) {
  const app = host.addApp(files);
  // Reads the file anew on each call, so a test can compare it before and after.
  const text = () => readFileSync(join(app.folder, workspaceFile), "utf8");
  // Called without names it reports no skipped build, which still lets a newer list change earlier
  // decisions.
  const record = (...names: string[]) => {
    const ignoredBuilds = names.map((name) => ({
      packageName: name,
      packageSpec: `${name}@1.0.0`,
    }));
    return recordIgnoredBuilds({ appPath: app.folder, ignoredBuilds, source: "app-run" });
  };
  return { ...app, text, record, find: () => findBuildsToRun(app.folder) };
}

function publishList(...packages: string[]): void {
  const name = "# velkrin-studio-default-allow-builds-";
  const headers = ["schema=v1", "data-version=2", "channel=remote"];
  // CRLF line ends are used on purpose: the parser has to trim them from both headers and names.
  const list = [...headers.map((header) => name + header), ...packages].join("\r\n");
  // A fetched list is cached by its address for an hour, so each published list needs an address
  // of its own to be seen.
  const path = `/list-${crypto.randomUUID()}`;
  server.script(new RegExp(path), () => new Response(list));
  vi.stubEnv("VELKRIN_STUDIO_DEFAULT_APPROVE_BUILDS_URL", server.url + path);
}

test.each([
  ["no file", "", { esbuild: true }],
  ["the user's decisions", "# Mine\nallowBuilds:\n  esbuild: false # no\n", { esbuild: false }],
  ["deeper indentation and CRLF", "allowBuilds:\r\n    'sharp': false\r\n", { sharp: false }],
  ["a comment at the margin", "allowBuilds:\n# Why\n  sharp: false\n", { sharp: false }],
  ["keys in quotes", "'packages':\n  - .\n\"allowBuilds\":\n sharp: false\n", { sharp: false }],
  ["an undecided build", "allowBuilds:\n  odd: set this to true or false\n", { odd: false }],
])("with %s, only the builds that were skipped are decided", async (_what, before, decided) => {
  const app = addApp(before ? { [workspaceFile]: before } : {});
  await app.record("esbuild", "@odd/one");
  expect(parse(app.text())).toEqual({
    allowBuilds: { esbuild: true, "@odd/one": false, ...decided },
    packages: ["."],
    minimumReleaseAge: 1440,
  });
  // Parsing and writing the YAML anew could lose comments, so each one from before has to be in
  // the text still.
  for (const comment of before.match(/#.*/g) ?? []) expect(app.text()).toContain(comment);
  const text = app.text();
  // Recording the same builds again has nothing left to decide: both lists are empty and the text
  // is the same to the byte.
  expect(await app.record("esbuild", "@odd/one")).toEqual({
    allowedPackages: [],
    deniedBuilds: [],
  });
  expect(app.text()).toBe(text);
});

// A flow mapping, a document end marker and indented top-level keys each make an appended
// `allowBuilds:` line invalid or put it in the wrong place. The call has to leave such a file
// alone without throwing.
test.each(['{\n  "packages": ["."]\n}\n', "packages:\n  - .\n...\n", "  packages:\n    - .\n"])(
  "a file to which no line can be added stays as it is %#",
  async (before) => {
    const app = addApp({ [workspaceFile]: before });
    await app.record("esbuild", "@odd/one");
    expect(app.text()).toBe(before);
  },
);

test("decisions are committed by themselves, and a newer list changes ours but not the user's", async () => {
  const app = addApp({ [workspaceFile]: "allowBuilds:\n  theirs: false\n" });
  app.write({ "staged.txt": "" });
  app.git("add", "staged.txt");
  // Both calls edit the same file at once, and neither may lose the other's entry; the check after
  // the new list finds both.
  await Promise.all([app.record("@odd/one"), app.record("esbuild")]);
  // Looks through two commits, because either of the two calls may have been committed last.
  expect(app.git("log", "--name-only", "--format=%s", "-2")).toContain(
    `record denied pnpm dependency builds\n\n${workspaceFile}`,
  );
  // The new list names `theirs` as well, yet the user's denial stands. `esbuild` isn't on it, and
  // the approval given before stays.
  publishList("@odd/one", "theirs");
  expect(await app.record()).toMatchObject({ allowedPackages: ["@odd/one"] });
  expect(parse(app.text())).toHaveProperty("allowBuilds", {
    "@odd/one": true,
    esbuild: true,
    theirs: false,
  });
});

test("a commit leaves out a lock file that the project keeps from git, and what the user has staged", async () => {
  const app = addApp({ ".gitignore": "pnpm-lock.yaml" });
  app.write({ "package.json": "{}", "pnpm-lock.yaml": "" });
  // `none` doesn't exist and the lock file is ignored by git, so only `package.json` is left to
  // commit.
  await commitFiles(app.folder, ["package.json", "pnpm-lock.yaml", "none"], "migrate");
  app.write({ "draft.txt": "" });
  app.git("add", "draft.txt");
  // With no files to commit there must be no commit, even though `draft.txt` is staged; the last
  // one is therefore still "migrate".
  await commitFiles(app.folder, [], "none");
  expect(app.git("show", "--name-only", "--format=%s")).toBe("migrate\n\npackage.json");
});

test("a start builds what pnpm would skip, and writes nothing", async () => {
  const packages = (...specs: string[]) => specs.map((spec) => `  '${spec}':\n    engines: x\n`);
  const lock = packages("esbuild@0.25.0", "@swc/core@1.0.0", "sharp@1.0.0", "odd@1.0.0");
  const workspace = "allowBuilds:\n  sharp: false\n";
  const app = addApp({ "pnpm-lock.yaml": lock.join(""), [workspaceFile]: workspace });
  // Nothing is installed yet, so what is in the lock file and allowed is returned: `sharp` is
  // denied by the user and `odd` isn't on the list.
  expect(await app.find()).toEqual(["esbuild", "@swc/core"]);
  app.write({
    "node_modules/.pnpm/lock.yaml": lock.slice(1).join(""),
    "node_modules/.modules.yaml": '{"ignoredBuilds":["odd@1.0.0"]}',
  });
  expect(await app.find()).toEqual(["esbuild"]);
  expect(app.text()).toBe(workspace);
});

test("a build that was denied once and is allowed now runs at the next start", async () => {
  const app = addApp({ "node_modules/.modules.yaml": '{"ignoredBuilds":[]}' });
  await app.record("odd", "even");
  publishList("odd");
  // The first call turns the denial of `odd` into an approval and returns it for building. The
  // second finds the approval in place and returns nothing, so the build isn't repeated at every
  // start.
  expect(await app.find()).toEqual(["odd"]);
  expect(parse(app.text())).toMatchObject({ allowBuilds: { odd: true, even: false } });
  expect(await app.find()).toEqual([]);
});

test("a denial that pnpm can't read is mended, and committed", async () => {
  // The key is a package spec cut off within its nested parentheses. The marker at the end of the
  // line shows that the entry was written automatically, so it may be replaced by one for the bare
  // name, while `mine` stays.
  const line = '"@clerk/shared@4.8.2(react-dom@19.2.5(react@19.2.5))(react": false';
  const before = `allowBuilds:\n  ${line} # velkrin-studio-auto-denied\n  mine: true\n`;
  const app = addApp({ [workspaceFile]: before });
  await app.find();
  const allowBuilds = { "@clerk/shared": false, mine: true };
  expect(parse(app.text())).toMatchObject({ allowBuilds });
  // Empty output means that the file has no uncommitted change.
  expect(app.git("status", "--porcelain", workspaceFile)).toBe("");
});

test.each([
  [parseIgnoredBuilds, '{"ignoredBuilds":["a@1","@b/c@2(d@1(e@2))(f@3)"]}'],
  [parseIgnoredBuilds, "x: 1\nignoredBuilds:\n  - a@1\n  - '@b/c'\nother:\n  - no\n"],
  [parseIgnoredBuilds, 'ignoredBuilds: [a, "@b/c@2"]\n'],
  [
    parseIgnoredBuildsFromOutput,
    "│   Ignored build scripts: a@1.0.0, @b/c@2.0.0(d@1(e@2))(f@3).    │\n│ Run",
  ],
])("ignored builds %#", (parseBuilds, text) => {
  expect(parseBuilds(text).map(({ packageName }) => packageName)).toEqual(["a", "@b/c"]);
});

test("only plain names get into the shell line that builds packages", () => {
  // The name with a space, the command substitution and the one that reads as an option have to be
  // dropped. A failing rebuild ends in the `echo`, so it doesn't fail the whole line.
  const line = pnpmInstallAndBuildCommand(["esbuild", "a b", "$(x)", "--global", "@swc/core"]);
  expect(line).toMatch(/ rebuild esbuild @swc\/core \|\| echo pnpm rebuild skipped\)$/);
});

const pin = (packageManager: string) => ({ "package.json": JSON.stringify({ packageManager }) });
/**
 * Imitates what pnpm leaves in `node_modules`, including the version that did the installation.
 */
const installedBy = (packageManager: string) => ({
  "node_modules/.modules.yaml": `layoutVersion: 5\npackageManager: ${packageManager}\n`,
  "node_modules/.pnpm/a": "",
});
const lock = (version: string) => ({ "pnpm-lock.yaml": `lockfileVersion: '${version}'` });
// Each row holds the files, the expected manager and whether a migration is needed. Lock file
// versions 5.4 and 6.0 lead to pnpm 7 and 8, while 9.0 fits several, so the pin, the version that
// installed the modules or settings such as `overrides` decide: modules from pnpm 9.15.9 give
// `pnpm@9`, those from 11.2.0 plain `pnpm`.
test.each<[Record<string, string>, string, boolean]>([
  [{ "package-lock.json": "" }, "npm", false],
  [{ "package-lock.json": "", ...lock("9.0") }, "pnpm", false],
  [{ "package.json": '{"workspaces":["apps/*"]}' }, "npm", false],
  [{ "package.json": '{"workspaces":["apps/*"]}', "pnpm-workspace.yaml": "" }, "pnpm", false],
  [{ "node_modules/.package-lock.json": "", ...lock("6.0") }, "npm", false],
  [{ ...pin("npm@10.2.0"), "node_modules/.pnpm/a": "" }, "npm", false],
  [{ ...pin("pnpm@8.15.0"), "package-lock.json": "" }, "pnpm@8", true],
  [{ ...pin("yarn@4.0.0"), ...lock("6.0") }, "pnpm@8", true],
  [pin("yarn@4.9.2"), "yarn@4.9.2", false],
  [{ ...pin("yarn@4.9.2"), "yarn.lock": "# yarn lockfile v1" }, "yarn@4.9.2", false],
  [{ ...lock("5.4") }, "pnpm@7", true],
  [{ ...lock("9.0"), ...installedBy("pnpm@9.15.9") }, "pnpm@9", false],
  [{ ...lock("9.0"), ...installedBy("pnpm@11.2.0") }, "pnpm", false],
  [{ ...pin("pnpm@9.15.4"), ...lock("9.0") }, "pnpm@9", false],
  [{ "package.json": '{"pnpm":{"overrides":{"a":"1"}}}', ...lock("9.0") }, "pnpm@10", false],
  [{ "package.json": '{"pnpm":{"overrides":{"a":"1"}}}', ...lock("6.0") }, "pnpm@8", false],
  [{ ".npmrc": "shamefully-hoist=true", ...lock("9.0") }, "pnpm@10", false],
  [{ "package.json": '{"pnpm":{"onlyBuiltDependencies":["a"]}}', ...lock("9.0") }, "pnpm", false],
  [{ "node_modules/.pnpm/a": "", "node_modules/.package-lock.json": "" }, "pnpm", false],
  [
    { "node_modules/.pnpm/a": "", "node_modules/.package-lock.json": "", "package-lock.json": "" },
    "npm",
    false,
  ],
])("an app with %j uses %s, and needs a migration: %s", async (files, ...expected) => {
  const { folder } = host.addApp(files);
  const signal = await readPackageManagerSignals(folder);
  const manager = choosePackageManager({ signal, pnpmAvailable: true });
  expect([manager, await needsPnpmMigration(folder)]).toEqual(expected);
});

test.each<[Record<string, string>, string]>([
  [{ "package.json": '{"workspaces":["apps/*"]}', "package-lock.json": "" }, "npm"],
  [{ "package.json": '{"workspaces":{"packages":["./apps/*"]}}', "yarn.lock": "" }, "yarn@1.22.22"],
  [{ ...pin("pnpm@8.15.0"), "pnpm-workspace.yaml": "", ...lock("6.0") }, "pnpm@8"],
  [{ "package.json": '{"workspaces":["apps/*/"]}' }, "npm"],
  [{ "package.json": '{"workspaces":["apps/*","!apps/web"]}', "package-lock.json": "" }, "pnpm"],
  [{ "package.json": '{"workspaces":["libs/*"]}', "package-lock.json": "" }, "pnpm"],
  [{ "package-lock.json": "" }, "pnpm"],
])("an app inside of a folder with %j uses %s, and needs no migration", async (files, expected) => {
  const around = host.addApp({ ...files, "apps/web/package.json": "{}" });
  const folder = join(around.folder, "apps/web");
  const signal = await readPackageManagerSignals(folder);
  expect(choosePackageManager({ signal, pnpmAvailable: true })).toBe(expected);
  // Even below an outer project pinned to pnpm 8 the app itself needs no migration, unlike an app
  // that has that pin in its own `package.json`.
  expect(await needsPnpmMigration(folder)).toBe(false);
});

test("a project of Bun runs with the user's Bun; without one, npx fetches the version that it names", async () => {
  const pinned = host.addApp({ ...pin("bun@1.2.3"), "yarn.lock": "" });
  const other = host.addApp({ "bun.lockb": "", "node_modules/.pnpm/a": "" });
  const choose = async ({ folder }: { folder: string }) =>
    choosePackageManager({ signal: await readPackageManagerSignals(folder), pnpmAvailable: true });
  // Narrows the search to a folder without Bun, so that one installed on the machine can't change
  // the result.
  vi.stubEnv("PATH", host.home);
  expect([await choose(pinned), await choose(other)]).toEqual(["bun@1.2.3", "bun@1"]);
  // An empty file named `bun` on the path is enough for it to be found, and then it goes before
  // the pinned version too.
  writeFiles(host.home, { bun: "" });
  expect([await choose(pinned), await choose(other)]).toEqual(["bun", "bun"]);
});

test("an installation adds no lock file that the project never had, and leaves room for npm", async () => {
  const noLock = ["--config.lockfile=false"];
  // The hoisted linker lays `node_modules` out flat, as npm does. It is expected for projects with
  // no sign of pnpm, and left out once a script calls pnpm.
  const hoisted = [...noLock, "--config.node-linker=hoisted"];
  expect(await installFlags(host.addApp({ "yarn.lock": "" }).folder, "pnpm")).toEqual(hoisted);
  const speaking = host.addApp({ "package.json": '{"scripts":{"dev":"pnpm vite"}}' });
  expect(await installFlags(speaking.folder, "pnpm")).toEqual(noLock);
  const { folder, write } = host.addApp({ "pnpm-lock.yaml": "" });
  write({ "packages/a/package.json": "{}" });
  // A stray one above, as in the user's home, says nothing about the project.
  expect(await installFlags(join(folder, "packages/a"), "pnpm")).toEqual(hoisted);
  // The workspace file ties the package to the folder above, so the lock file there now counts as
  // its own.
  write({ "pnpm-workspace.yaml": "" });
  expect(await installFlags(join(folder, "packages/a"), "pnpm")).toEqual([]);
  // Even without a lock file the workspace file marks the project as pnpm's, so no flag is added.
  rmSync(join(folder, "pnpm-lock.yaml"));
  expect(await installFlags(folder, "pnpm")).toEqual([]);
});
