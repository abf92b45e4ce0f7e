import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { parse } from "yaml";
import { startTestHost } from "#testing/host.ts";
import { serveForTests } from "#testing/services/for-tests.ts";
import { listName } from "./allow-builds-list.ts";
import { recordIgnoredBuilds, syncDefaultAllowBuilds, workspaceFile } from "./build-policy.ts";
import { pnpmRebuildCommand } from "./commands.ts";
import { parseIgnoredBuilds, parseIgnoredBuildsFromOutput } from "./ignored-builds.ts";
import { needsPnpmMigration } from "./migration.ts";
import { appUsesPnpm, readPackageManagerSignals } from "./package-manager.ts";

const server = serveForTests();
const host = startTestHost();
afterEach(() => void vi.unstubAllEnvs());

function addApp(workspace?: string) {
  const app = host.addApp(workspace === undefined ? undefined : { [workspaceFile]: workspace });
  const text = () => readFileSync(join(app.folder, workspaceFile), "utf8");
  const deny = (packageName: string) => {
    const ignoredBuilds = [{ packageName, packageSpec: `${packageName}@1.0.0` }];
    return recordIgnoredBuilds({ appPath: app.folder, ignoredBuilds, source: "app-run" });
  };
  return { ...app, text, deny, sync: () => syncDefaultAllowBuilds({ appPath: app.folder }) };
}

function publishList(...packages: string[]): void {
  const headers = ["schema=v1", "data-version=2", "channel=remote"];
  const list = [...headers.map((header) => `# ${listName}-${header}`), ...packages].join("\r\n");
  const path = `/list-${crypto.randomUUID()}`;
  server.script(new RegExp(path), () => new Response(list));
  vi.stubEnv("VELKRIN_STUDIO_DEFAULT_APPROVE_BUILDS_URL", server.url + path);
}

test.each([
  ["no file", undefined, { esbuild: true }],
  ["the user's decisions", "# Mine\nallowBuilds:\n  esbuild: false # no\n", { esbuild: false }],
  ["deeper indentation and CRLF", "allowBuilds:\r\n    'sharp': false\r\n", { sharp: false }],
  ["a comment at the margin", "allowBuilds:\n# Why\n  sharp: false\n", { sharp: false }],
  ["an undecided build", "allowBuilds:\n  odd: set this to true or false\n", { odd: false }],
])("a workspace with %s gets the list once, and stays valid", async (_what, before, decided) => {
  const app = addApp(before);
  expect(await app.sync()).toMatchObject({ changed: true });
  expect(parse(app.text())).toMatchObject({
    allowBuilds: { "@swc/core": true, ...decided },
    packages: ["."],
    minimumReleaseAge: 1440,
  });
  for (const comment of before?.match(/#.*/g) ?? []) expect(app.text()).toContain(comment);
  expect(await app.sync()).toMatchObject({ changed: false });
});

test.each([
  `allowBuilds:\n  # ${listName} end\n  # ${listName} begin\n`,
  `allowBuilds:\n  # ${listName} begin\n`,
  `allowBuilds:\n  # ${listName}=v2 begin\n  # ${listName}=v2 end\n`,
  "allowBuilds: { esbuild: true }\n",
])("%j is left alone", async (before) => {
  const app = addApp(before);
  expect(await app.sync()).toEqual({ changed: false, promotedPackages: [] });
  expect(app.text()).toBe(before);
});

test("denials are committed by themselves, and a newer list promotes ours but not the user's", async () => {
  const app = addApp("allowBuilds:\n  theirs: false\n");
  app.write({ "staged.txt": "" });
  app.git("add", "staged.txt");
  await Promise.all([app.deny("@odd/one"), app.sync()]);
  expect(app.git("show", "--name-only", "--format=%s")).toBe(
    `record denied pnpm dependency builds\n\n${workspaceFile}`,
  );
  expect(await app.deny("@odd/one")).toEqual({ deniedBuilds: [] });

  publishList("@odd/one", "theirs");
  expect(await app.sync()).toEqual({ changed: true, promotedPackages: ["@odd/one"] });
  expect(parse(app.text())).toHaveProperty("allowBuilds", { "@odd/one": true, theirs: false });

  // Without the service, the older built-in list does not come back.
  vi.stubEnv("VELKRIN_STUDIO_DEFAULT_APPROVE_BUILDS_URL", `${server.url}/down`);
  expect(await app.sync()).toMatchObject({ changed: false });
});

test.each([
  [parseIgnoredBuilds, '{"ignoredBuilds":["a@1","@b/c@2"]}'],
  [parseIgnoredBuilds, "x: 1\nignoredBuilds:\n  - a@1\n  - '@b/c'\nother:\n  - no\n"],
  [parseIgnoredBuilds, 'ignoredBuilds: [a, "@b/c@2"]\n'],
  [parseIgnoredBuildsFromOutput, "│   Ignored build scripts: a@1.0.0, @b/c@2.0.0.    │\n│ Run"],
])("ignored builds %#", (parseBuilds, text) => {
  expect(parseBuilds(text).map(({ packageName }) => packageName)).toEqual(["a", "@b/c"]);
});

test("only plain names get into the shell line that rebuilds packages", () => {
  expect(pnpmRebuildCommand(["esbuild", "a b", "$(x)", "--global", "@swc/core"])).toBe(
    "(pnpm rebuild esbuild @swc/core || echo pnpm rebuild skipped)",
  );
});

const pin = (packageManager: string) => ({ "package.json": JSON.stringify({ packageManager }) });
const lock = (version: string) => ({ "pnpm-lock.yaml": `lockfileVersion: '${version}'` });
test.each<[Record<string, string>, boolean, boolean]>([
  [{ "package-lock.json": "" }, false, false],
  [{ "package-lock.json": "", ...lock("9.0") }, true, false],
  [{ "node_modules/.package-lock.json": "", ...lock("6.0") }, false, false],
  [{ ...pin("npm@10.2.0"), "node_modules/.pnpm/a": "" }, false, false],
  [{ ...pin("pnpm@8.15.0"), "package-lock.json": "" }, true, true],
  [{ ...pin("yarn@4.0.0"), ...lock("6.0") }, true, true],
])("an app with %j uses pnpm: %s, and needs a migration: %s", async (files, ...expected) => {
  const { folder } = host.addApp(files);
  const usesPnpm = appUsesPnpm(await readPackageManagerSignals(folder));
  expect([usesPnpm, await needsPnpmMigration(folder)]).toEqual(expected);
});
