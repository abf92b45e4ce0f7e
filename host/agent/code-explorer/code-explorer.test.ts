import { readdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { connectTelemetry } from "#bridge/host/telemetry.ts";
import type { PageEndpoint } from "#host/desktop/types.ts";
import { getTypeScriptCachePath } from "#host/core/folders.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { startTestTurn } from "../test-support/test-turn.ts";
import { installTypeScript, tsconfig } from "../test-support/test-typescript.ts";
import { runTypeCheck } from "../type-checks/run-type-check.ts";
import { CodeExplorer, codeExplorer } from "./code-explorer.ts";
import { parseQuery, scoreSymbol } from "./worker/scoring.ts";

const host = startTestHost();
afterAll(() => codeExplorer.stop());

const sources = {
  ".gitignore": "node_modules\nsrc/other",
  "src/api/users.ts":
    'import { put } from "../store";\n\nexport default function createUser(name: string) {\n  return put(name);\n}\n',
  "src/store.ts": "export function put(value: string) {\n  return value;\n}\n",
  "src/colors.ts": "export const palette = [];\n",
};
const explore = (appPath: string, query: string, more = {}) =>
  codeExplorer.requestCodeExploration({ appPath, query, mayRunTools: true, ...more });

test("finds a symbol and what it calls, keeps the index, and builds it again after a change", async () => {
  const app = host.addApp({
    ...sources,
    "tsconfig.json": JSON.stringify({ files: [], references: [{ path: "./tsconfig.src.json" }] }),
    "tsconfig.src.json": tsconfig,
  });
  installTypeScript(app.folder, 6);
  // Another project is not read, whatever links to it.
  writeFiles(join(host.home, "other"), { "user.ts": "export function createUser() {}" });
  symlinkSync(join(host.home, "other"), join(app.folder, "src/other"));
  const first = await explore(app.folder, "where is a user created?");
  expect(first).toMatchObject({ indexedFileCount: 3, truncated: false, notes: [] });
  expect(first.files.map(({ path }) => path)).toEqual(["src/api/users.ts", "src/store.ts"]);
  expect(first.files[0]?.symbols).toEqual([{ name: "createUser", kind: "function", line: 3 }]);
  expect(first.files[0]?.windows[0]?.lines).toContain("4   return put(name);");
  expect(app.git("status", "--short")).toBe("");
  expect(readdirSync(getTypeScriptCachePath())).toContainEqual(
    expect.stringMatching(/\.tsbuildinfo$/),
  );
  expect((await explore(app.folder, "palette")).indexMs).toBe(first.indexMs);

  app.write({ "src/long.ts": `export function palette() {\n${"  // filler\n".repeat(300)}}\n` });
  const changed = await explore(app.folder, "palette", { maxFiles: 1 });
  expect(changed.files).toMatchObject([
    { path: "src/long.ts", windows: [{ startLine: 1, endLine: 120 }] },
  ]);
  expect(changed.notes).toEqual([
    expect.stringMatching(/^Truncated to 1 of \d matching files\.$/),
    expect.stringContaining("caps"),
  ]);

  // The new compiler has another interface, so a new process must fall back to ours.
  rmSync(join(app.folder, "node_modules/typescript"));
  installTypeScript(app.folder, 7);
  expect((await explore(app.folder, "put")).notes[0]).toMatch(
    /^Warning: Code Explorer used bundled TypeScript 6/,
  );
});

test("names the parts that were searched where a project has more than are read", async () => {
  const parts = Array.from({ length: 10 }, (_, index) => `packages/${index}`);
  const references = parts.map((path) => ({ path }));
  const files = parts.flatMap((part) => [
    [`${part}/tsconfig.json`, tsconfig],
    [`${part}/src/a.ts`, "export function pay() {}"],
  ]);
  const app = host.addApp({
    "tsconfig.json": JSON.stringify({ files: [], references }),
    ...Object.fromEntries(files),
  });
  installTypeScript(app.folder, 6);
  const { notes } = await explore(app.folder, "pay");
  expect(notes[0]).toMatch(/^Warning: .* packages\/0, .*packages\/7$/);
});

test("files with the question's words in their names come first, and stock controls last", async () => {
  const filler = "// filler\n".repeat(90);
  const app = host.addApp({
    "tsconfig.json": tsconfig,
    "src/components/ui/form.tsx": "export function Form() {}\nexport function FormField() {}",
    "src/pages/NewRoute.tsx": `${filler}export function NewRoute() {\n  return save();\n}\nfunction save() {}`,
    "src/lib/store.ts": "export function addRoute() {}",
  });
  installTypeScript(app.folder, 6);
  const { call } = startTestTurn(host, app);
  const report = await call("explore_code", { query: "adding a new route from the form" });
  expect(report).toMatch(/^src\/pages\/NewRoute.tsx\nsrc\/components\/ui\/form.tsx\n/);
  expect(report).toContain("--- src/pages/NewRoute.tsx\n87 // filler");
  expect(report).toContain("92   return save();");
});

test("scores spread along imports, and along calls and base classes with one-letter names", async () => {
  const app = host.addApp({
    "tsconfig.json": tsconfig,
    "src/boot.ts": `export class Boot extends B { run = () => tools.t(); }
      import "./setup";
      import { B } from "./base";
      import * as tools from "./tools";`,
    "src/setup.ts": "export type Setup = 1;",
    "src/base.ts": "export const B = class {};",
    "src/tools.ts": "export const t = () => {};",
  });
  installTypeScript(app.folder, 6);
  const { files } = await explore(app.folder, "Boot", { maxDepth: 1 });
  const names = files.flatMap(({ symbols }) => symbols.map(({ name }) => name));
  expect(names).toEqual(expect.arrayContaining(["Boot", "Setup", "B", "t"]));
});

test("tells what a project lacks, and finds the app of a workspace", async () => {
  const app = host.addApp();
  const failure = (kind: string, text: string) => ({
    kind,
    message: expect.stringContaining(text),
  });
  await expect(explore(app.folder, "x")).rejects.toMatchObject(
    failure("precondition", "because it is not installed"),
  );
  installTypeScript(app.folder, 6);
  await expect(explore(app.folder, "x")).rejects.toMatchObject(
    failure("precondition", "No TypeScript configuration file found"),
  );
  await expect(explore(app.folder, "x", { tsconfigPath: "../x.json" })).rejects.toMatchObject(
    failure("validation", "outside app: ../x.json"),
  );

  for (const name of ["admin-docs", "web"])
    writeFiles(join(app.folder, "apps", name), {
      "tsconfig.json": tsconfig,
      "src/main.ts": "export function main() {}",
    });
  const ofWeb = await explore(app.folder, "main");
  expect(ofWeb.files).toMatchObject([{ path: "apps/web/src/main.ts" }]);
  expect(ofWeb.notes).toEqual([expect.stringMatching(/use grep for the others: apps\/web$/)]);

  installTypeScript(join(app.folder, "apps/web"), 7);
  expect((await explore(app.folder, "main")).notes[0]).toContain("used bundled TypeScript 6");
});

test("survives a crash, gives up on a project after two, and yields to a type check", async () => {
  await codeExplorer.stop();
  writeFiles(host.home, {
    "worker.mjs": `process.on("message", ({ requestId, input }) => {
      if (input.query === "crash") process.exit(3);
      if (input.query === "fill the heap") {
        console.error("FATAL ERROR: Reached heap limit Allocation failed - JavaScript heap out of memory");
        process.exit(134);
      }
      process.send({ requestId, success: true, data: { query: String(process.pid) } });
    });`,
  });
  const send = vi.fn();
  connectTelemetry(() => [{ page: { send } as unknown as PageEndpoint }]);
  const explorer = new CodeExplorer(join(host.home, "worker.mjs"));
  const pidFor = async (appPath: string, query = "") =>
    (await explorer.requestCodeExploration({ appPath, query, mayRunTools: true })).query;

  await expect(pidFor("/large", "crash")).rejects.toThrow(
    "Code explorer host exited with code 3 before replying",
  );
  await pidFor("/large");
  await expect(pidFor("/large", "fill the heap")).rejects.toThrow(
    "Code explorer is unavailable for this project",
  );
  await expect(pidFor("/large")).rejects.toThrow("Code explorer is unavailable for this project");

  const pid = await pidFor("/small");
  expect(await pidFor("/small")).toBe(pid);
  await expect(runTypeCheck({ appPath: host.home, mayRunTools: true })).rejects.toThrow(
    "not installed",
  );
  expect(() => process.kill(Number(pid), 0)).toThrow("ESRCH");
  expect(await pidFor("/small")).not.toBe(pid);
  await explorer.stop();
  expect(send.mock.calls.map(([, event]) => event.properties)).toMatchObject([
    { reason: "nonzero_exit", exit_code: 3, crash_loop_guard_triggered: false },
    {
      reason: "v8_fatal_error",
      crash_loop_guard_triggered: true,
      fatal_error_type: "FatalError",
      fatal_error_location: "Reached heap limit",
    },
  ]);
});

test.each([
  ["createUser", "src/api/users.ts", 263],
  ["find the code", "src/api/users.ts", 5],
  ["find the code", "src/__tests__/users.ts", 2.5],
  ["user test", "src/__tests__/users.ts", 57],
  ["saving orders", "src/api/users.ts", -115],
])("the query %j gives createUser in %s the score %d", (query, filePath, score) => {
  const node = {
    kind: "function" as const,
    name: "createUser",
    qualifiedName: "createUser",
    filePath,
    startLine: 1,
    endLine: 1,
    neighbors: new Set<never>(),
  };
  expect(scoreSymbol(node, parseQuery(query))).toBe(score);
});
