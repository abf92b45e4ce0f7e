/*
 * Checks listing, deleting and migrating specs through the window's requests, with real files and
 * a real git repository. No browser or Playwright run is needed, as these operations only read
 * text and move or delete files. Each test adds an app of its own, so they don't depend on one
 * another.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { testsContracts } from "#bridge/contracts/tests.ts";
import { startTestHost } from "#testing/host.ts";

const host = startTestHost();
const { window } = host;

test("lists the tests of each spec, and none from comments", async () => {
  const source = [
    '// test("commented", () => {});',
    "/* test('in a block',",
    '   test("still", */ test.skip("a \\"b\\" http://c", () => {});',
    'test.describe("group", () => { it(`d`, () => /x/.test("e")); });',
    'page.route(/\\/api\\/*/, block); page.goto("/"); // test("too")',
    "test(",
    '  "wrapped",',
  ].join("\r\n");
  // The helper has the same text, but is not listed because its name lacks ".spec".
  const app = host.addApp({ "e2e-tests/x/a.spec.tsx": source, "e2e-tests/helper.ts": source });
  const tests = [
    { title: 'a "b" http://c', line: 3 },
    { title: "d", line: 4 },
    { title: "wrapped", line: 6 },
  ];
  expect(await window.request(testsContracts.listAppTests, { appId: app.id })).toEqual({
    specs: [{ file: "e2e-tests/x/a.spec.tsx", tests }],
  });
});

test("deletes a tracked spec in a commit of its own, and an untracked one from the disk", async () => {
  const app = host.addApp({ "e2e-tests/a.spec.ts": "", "src/a.spec.ts": "" });
  // The change to src/a.spec.ts is unrelated work that the commit of the deletion must leave
  // alone.
  app.write({ "e2e-tests/new.spec.ts": "", "src/a.spec.ts": "changed" });
  const remove = (testFile: string) =>
    window.request(testsContracts.deleteAppTest, { appId: app.id, testFile });

  expect(await remove("e2e-tests\\a.spec.ts")).toMatchObject({ committed: true });
  expect(await remove("e2e-tests/new.spec.ts")).toMatchObject({ uncommittedReason: "untracked" });
  await expect(remove("e2e-tests/new.spec.ts")).rejects.toThrow("Test file not found");
  // This normalises to `src/a.spec.ts`, a file that exists but lies outside the spec folder.
  await expect(remove("e2e-tests/../src/a.spec.ts")).rejects.toThrow("Invalid test file");
  expect(app.git("log", "-1", "--format=%s")).toBe("delete test e2e-tests/a.spec.ts");
  expect(app.git("status", "--short")).toBe("M src/a.spec.ts");
});

test("a legacy spec moves with all that it is connected to, or stays", async () => {
  const importing = (path: string) => `import "@playwright/test"; import { x } from "${path}";`;
  const app = host.addApp({
    "tests/alone.spec.ts": importing("./utils"),
    "tests/utils/index.ts": 'require("../../src/api"); import data from "./data.json";',
    "tests/utils/data.json": "{}",
    "tests/one.spec.ts": importing("./shared"),
    "tests/two.spec.ts": importing("./shared.js"),
    "tests/shared.ts": "",
    "tests/blocked.spec.ts": importing("./taken"),
    "tests/taken.ts": "",
    "e2e-tests/taken.ts": "",
    "tests/unit.spec.ts": 'import "vitest";',
  });
  // The four are alone, one, two and blocked; unit imports no Playwright.
  const { files } = await window.request(testsContracts.detectLegacyTests, { appId: app.id });
  expect(files).toHaveLength(4);

  const names = ["alone", "x/../alone", "one", "blocked", "unit", "-x"];
  const { results, ...support } = await window.request(testsContracts.migrateLegacyTests, {
    appId: app.id,
    files: names.map((name) => `tests/${name}.spec.ts`),
  });
  // Refused paths come first, then the moves, then the blocked groups. "alone" and "x/../alone"
  // are the same file, so six names give five results. "one" stays because "two", which shares its
  // helper, was not requested.
  expect(results.map(({ movedTo, error }) => movedTo ?? error)).toEqual([
    "Not a Playwright spec in tests/",
    "Not a valid tests/*.spec.{ts,tsx,js,jsx} path",
    "e2e-tests/alone.spec.ts",
    "A fixture it needs (e2e-tests/taken.ts) already exists",
    expect.stringContaining("Shares fixtures with tests you didn't select"),
  ]);
  expect(support).toEqual({
    movedSupportFiles: ["tests/utils/data.json", "tests/utils/index.ts"],
    skippedSupportFiles: ["tests/shared.ts", "tests/taken.ts"],
  });
  // The three renames are alone.spec.ts and its two support files.
  expect(app.git("status", "--short").match(/^R /gm)).toHaveLength(3);
  expect(existsSync(join(app.folder, "tests/one.spec.ts"))).toBe(true);
});
