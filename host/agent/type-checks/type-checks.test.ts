/*
 * Runs the project type check against small apps written to disk and compares the reports. Most
 * tests add an app, put a compiler into a node_modules folder with installTypeScript, and then ask
 * either as a window does, through check, or as the agent does, through the run_type_checks tool
 * of a test turn. Rewriting the app's files between two checks shows what the next report makes of
 * them. Some tests put a short script in the compiler's place that reveals how it was called, and
 * the last one hands text straight to the parser of compiler output.
 */
import { chmodSync, existsSync, mkdirSync, symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { eq } from "drizzle-orm";
import { expect, test } from "vitest";
import { agentEvents } from "#bridge/contracts/agent.ts";
import { miscContracts } from "#bridge/contracts/misc.ts";
import { apps, db } from "#host/core/database/index.ts";
import { addRunnableApp } from "#host/runner/test-support/test-run.ts";
import { writeFiles } from "#testing/files.ts";
import { startTestHost } from "#testing/host.ts";
import { startTestTurn } from "../test-support/test-turn.ts";
import { installTypeScript, tsconfig } from "../test-support/test-typescript.ts";
import { parseTypeScriptDiagnostics } from "./diagnostics.ts";

const host = startTestHost();

const check = (appId: number) => host.window.request(miscContracts.checkProblems, { appId });

test.each([6, 7] as const)(
  "TypeScript %i checks the configuration that the root one only refers to",
  async (major) => {
    // The root names no files, so a check of it alone would find nothing. The file name has (1) in
    // it, which must not be mistaken for the position that the compiler writes in parentheses
    // after a file.
    const app = host.addApp({
      ".gitignore": "node_modules",
      "tsconfig.json": JSON.stringify({ files: [], references: [{ path: "./tsconfig.app.json" }] }),
      "tsconfig.app.json": tsconfig,
      "src/a (1).ts": 'const list = ["a"];\nexport const numbers: number[] = list;',
    });
    installTypeScript(app.folder, major);
    // Column 14 counts from 1: "export const " takes 13 characters, and the error is put at the
    // name after it. The indented second line of the compiler's output stays part of the message.
    expect(await check(app.id)).toEqual({
      outcome: "errors",
      problems: [
        {
          file: "src/a (1).ts",
          line: 2,
          column: 14,
          code: 2322,
          message:
            "Type 'string[]' is not assignable to type 'number[]'.\n  Type 'string' is not assignable to type 'number'.",
          snippet:
            'const list = ["a"];\nexport const numbers: number[] = list; // <-- TypeScript compiler error here',
        },
      ],
    });
    // Git ignores node_modules alone, so anything else that the check left in the app would be
    // listed here.
    expect(app.git("status", "--short")).toBe("");

    app.write({ "src/a (1).ts": "export {};" });
    expect(await check(app.id)).toEqual({ outcome: "passed", problems: [] });
    app.write({
      "tsconfig.app.json": '{ "compilerOptions": { "nope": true }, "files": ["src/b.ts"] }',
      "src/b.ts": "export const count: number = '1';",
    });
    // The unknown option makes the outcome incomplete instead of errors, yet the type error in
    // src/b.ts is still reported after it.
    expect(await check(app.id)).toMatchObject({
      outcome: "incomplete",
      problems: [{ file: "tsconfig.app.json" }, { file: "src/b.ts" }],
    });
  },
);

test("a server's files are checked with the configuration for Node", async () => {
  const nodeConfig = tsconfig.replace('"src"', '"server","shared"');
  const broken = "export const count: number = '1';";
  const app = host.addApp({
    "tsconfig.app.json": tsconfig,
    "tsconfig.node.json": nodeConfig,
    "src/a.ts": 'export { count } from "../shared/c";',
    "server/b.ts": broken,
    "shared/c.ts": broken,
  });
  installTypeScript(app.folder, 7);
  // shared/c.ts belongs to both configurations, to one by the import in src/a.ts and to the other
  // by its folder, but is listed once. toMatchObject compares the length of arrays, so a duplicate
  // would fail.
  expect(await check(app.id)).toMatchObject({
    outcome: "errors",
    problems: [{ file: "shared/c.ts" }, { file: "server/b.ts" }],
  });
});

test("an option that the compiler refuses counts in a configuration without code, too", async () => {
  // The root and code/tsconfig.json both have empty files, so the code is found by following
  // references twice: first to a folder, which stands for its tsconfig.json, then to a named file.
  const references = [{ path: "./code" }];
  const app = host.addApp({
    "tsconfig.json": JSON.stringify({ files: [], references, compilerOptions: { baseUrl: "." } }),
    // It has none either.
    "code/tsconfig.json": JSON.stringify({
      files: [],
      references: [{ path: "tsconfig.lib.json" }],
    }),
    "code/tsconfig.lib.json": tsconfig,
    "code/src/a.ts": "export const count: number = '1';",
  });
  installTypeScript(app.folder, 7);
  const { problems, outcome } = await check(app.id);
  expect(outcome).toBe("incomplete");
  expect(problems.map(({ code, file }) => [code, file])).toEqual([
    [5102, "tsconfig.json"],
    [2322, "code/src/a.ts"],
  ]);
});

test("the parts of a workspace are checked with the compilers that they have", async () => {
  const broken = "export const count: number = '1';";
  const app = host.addApp({
    ".gitignore": "node_modules",
    "package.json": "{}",
    "apps/web/package.json": "{}",
    "apps/web/tsconfig.json": tsconfig,
    "apps/web/src/a.ts": broken,
    "shared/package.json": "{}",
    "shared/tsconfig.json": JSON.stringify({ include: [], references: [{ path: "./lib" }] }),
    "shared/lib/tsconfig.json": tsconfig,
    "shared/lib/src/b.ts": broken,
  });
  // The root gets no compiler, so each part has to be checked with the one in its own
  // node_modules.
  for (const part of ["apps/web", "shared"]) installTypeScript(join(app.folder, part), 7);
  // An empty manifest is enough for svelte-check to count as present, and the report then names
  // the files that only it reads.
  writeFiles(app.folder, { "apps/web/node_modules/svelte-check/package.json": "{}" });
  const { problems, unread } = await check(app.id);
  expect(unread).toEqual([{ files: ".svelte", checker: "svelte-check" }]);
  expect(problems.map(({ file }) => file)).toEqual(["apps/web/src/a.ts", "shared/lib/src/b.ts"]);
});

test("options that only the parts of a workspace extend are no project of their own", async () => {
  const options = JSON.parse(tsconfig) as { compilerOptions: object };
  const ofPart = { extends: "../../tsconfig.json", compilerOptions: { jsx: "preserve" } };
  // The root configuration names no files, so as a project it would take all those below it, and
  // a.tsx would be read a second time without the jsx option that the part adds.
  const app = host.addApp({
    "tsconfig.json": JSON.stringify({ compilerOptions: options.compilerOptions }),
    "apps/web/package.json": "{}",
    "apps/web/tsconfig.json": JSON.stringify({ ...ofPart, include: ["src"] }),
    "apps/web/src/jsx.d.ts": "declare namespace JSX { interface IntrinsicElements { p: {} } }",
    "apps/web/src/a.tsx": "const element = <p />;\nexport const a: string = 1;",
  });
  installTypeScript(app.folder, 7);
  const { problems } = await check(app.id);
  expect(problems.map(({ code }) => code)).toEqual([2322]);
});

test.each([6, 7] as const)(
  "TypeScript %i needs no build of a part that another refers to",
  async (major) => {
    const options = JSON.parse(tsconfig) as { compilerOptions: object };
    // Without further arguments, references is an empty list, as for shop. Of the three
    // configurations only web's has both a reference and a named include, the two things that
    // standInFor looks for before it writes a configuration of its own.
    const configOf = (types: string[], ...references: { path: string }[]) =>
      JSON.stringify({
        compilerOptions: {
          ...options.compilerOptions,
          types,
          composite: true,
          outDir: "dist",
          rootDir: "src",
        },
        include: ["src"],
        references,
      });
    const references = [{ path: "./shop" }, { path: "./web" }];
    const app = host.addApp({
      ".gitignore": "node_modules",
      "tsconfig.json": JSON.stringify({ files: [], references }),
      "shop/tsconfig.json": configOf([]),
      "shop/src/price.ts": "export const price: number = 5;",
      "web/tsconfig.json": configOf(["units"], { path: "../shop" }),
      "web/src/page.ts":
        'import { price } from "../../shop/src/price";\nexport const text: string = price;\nexport const day: Day = 1;',
    });
    installTypeScript(app.folder, major);
    // The configuration of web lists units under types, so Day in its page resolves only if the
    // compiler still finds the app's node_modules.
    writeFiles(join(app.folder, "node_modules/@types/units"), {
      "index.d.ts": "type Day = number;",
    });
    const { problems } = await check(app.id);
    // The single error needs price to be known as a number, so shop was read from its source: its
    // dist was never built.
    expect(problems.map(({ file, line, code }) => [file, line, code])).toEqual([
      ["web/src/page.ts", 2, 2322],
    ]);
    expect(app.git("status", "--short")).toBe("");
  },
);

test("a part that nobody has built yet is no problem of the code that imports it", async () => {
  const app = host.addApp({
    "tsconfig.json": tsconfig,
    "src/a.ts": 'import { b } from "@x/shop";\nimport "missing";\nexport const a = b;',
    "shop/package.json": JSON.stringify({ name: "@x/shop", types: "./dist/b.d.ts" }),
  });
  installTypeScript(app.folder, 7);
  mkdirSync(join(app.folder, "node_modules/@x"));
  symlinkSync(join(app.folder, "shop"), join(app.folder, "node_modules/@x/shop"));
  const { problems } = await check(app.id);
  expect(problems.map(({ line, code }) => [line, code])).toEqual([[2, 2882]]);
});

test("what SvelteKit types itself needs no types", async () => {
  const load = "export const load = ({ params }) => params.id;";
  const app = host.addApp({
    "tsconfig.json": tsconfig,
    "src/routes/[id]/+page.server.ts": load,
    "src/load.ts": load,
  });
  installTypeScript(app.folder, 6);
  const { problems } = await check(app.id);
  // Both files hold the same untyped parameter. It counts in src/load.ts alone, as the path of the
  // other one marks it as a SvelteKit route file.
  expect(problems.map(({ file, code }) => [file, code])).toEqual([["src/load.ts", 7031]]);
});

test("a Vue app is checked with the compiler that reads its components", async () => {
  const app = host.addApp({ "tsconfig.json": tsconfig, "src/main.ts": 'import "./App.vue";' });
  installTypeScript(app.folder, 6);
  // This script answers --version, and otherwise prints one diagnostic. Its message ends in true
  // if --project is the last argument but one, so that the configuration comes last.
  writeFiles(join(app.folder, "node_modules/vue-tsc"), {
    "package.json": JSON.stringify({ bin: { "vue-tsc": "./bin/vue-tsc.js" } }),
    "bin/vue-tsc.js": `
      if (process.argv[2] === "--version") return console.log("Version 6.0.3");
      const isProject = process.argv.at(-2) === "--project";
      console.log("src/App.vue(3,1): error TS6133: 'day' is never read. " + isProject);
      process.exitCode = 2;`,
  });
  expect(await check(app.id)).toMatchObject({
    outcome: "errors",
    problems: [{ file: "src/App.vue", line: 3, message: "'day' is never read. true" }],
  });
});

// The second value is part of a regular expression: an option that it matches is reported as
// TS5023, and the check would no longer pass. tsBuildInfoFile is refused by 3.9.10 but not by
// 4.1.6.
test.each([
  ["3.9.10", "explainFiles|tsBuildInfoFile"],
  ["4.1.6", "explainFiles"],
])("TypeScript %s gets no option that it does not know", async (version, unknown) => {
  const app = host.addApp({ "tsconfig.json": tsconfig, "src/a.ts": "" });
  writeFiles(join(app.folder, "node_modules/typescript"), {
    "package.json": JSON.stringify({ version, bin: { tsc: "tsc.js" } }),
    "tsc.js": `
      if (process.argv[2] === "--version") return console.log("Version ${version}");
      const option = process.argv.find((arg) => /^--(${unknown})$/.test(arg));
      if (option) console.log("error TS5023: Unknown compiler option '" + option + "'.");
      process.exitCode = option ? 1 : 0;`,
  });
  expect(await check(app.id)).toEqual({ outcome: "passed", problems: [] });
});

test("the agent's check renews the report that windows show", async () => {
  const app = host.addApp({ "tsconfig.json": tsconfig, "src/a.ts": "export const a: string = 1;" });
  installTypeScript(app.folder, 7);
  expect(await check(app.id)).toMatchObject({ outcome: "errors" });
  app.write({ "src/a.ts": "export const a = 1;" });
  expect(await startTestTurn(host, app).call("run_type_checks")).toBe("No type errors.");
  expect(host.window.received(agentEvents.problemsUpdate.channel).at(-1)).toEqual({
    appId: app.id,
    problems: { outcome: "passed", problems: [] },
  });

  writeFiles(app.folder, { "node_modules/svelte-check/package.json": "{}" });
  expect(await startTestTurn(host, app).call("run_type_checks")).toBe(
    "No type errors. Files of .svelte were not checked: only svelte-check reads them.",
  );
});

test("the agent sees in which files it may have made the errors", async () => {
  const broken = "export const count: number = '1';";
  const app = host.addApp({ "tsconfig.json": tsconfig, "src/old.ts": broken });
  installTypeScript(app.folder, 6);
  // Dates the file to one second after the epoch, long before the turn begins, while src/new.ts is
  // written only once the turn has started. That puts their errors under different headings.
  utimesSync(join(app.folder, "src/old.ts"), 1, 1);
  const { call } = startTestTurn(host, app);
  app.write({ "src/new.ts": broken });
  const message = "TS2322: Type 'string' is not assignable to type 'number'.";
  expect(await call("run_type_checks")).toBe(
    [
      "1 error in files that changed since you began:",
      `src/new.ts:1:14 ${message}`,
      `    ${broken}`,
      "1 error in files that have not changed since. A change elsewhere, or an earlier answer of yours, may be the cause:",
      `src/old.ts:1:14 ${message}`,
      `    ${broken}`,
    ].join("\n"),
  );
});

test("where there are no types to check, no call has failed", async () => {
  const turn = startTestTurn(host, host.addApp({ "package.json": "{}" }));
  expect(await turn.call("run_type_checks")).toMatch(/^Type checking is unavailable/);
  expect(turn.onToolCallFailed).toHaveBeenCalledWith("run_type_checks", { wasSkipped: true });
});

test("the compiler's messages quote no private key that is linked as code", async () => {
  const app = host.addApp({ "tsconfig.json": tsconfig });
  installTypeScript(app.folder, 6);
  // To the compiler this text is a single name, which its TS2304 would quote. The expected message
  // keeps the code and the position but replaces the words.
  writeFiles(host.home, { id_ed25519: "b3BlbnNzaC1rZXk" });
  mkdirSync(join(app.folder, "src"), { recursive: true });
  symlinkSync(join(host.home, "id_ed25519"), join(app.folder, "src/key.ts"));
  const result = await startTestTurn(host, app).call("run_type_checks");
  expect(result).toContain("src/key.ts:1:1 TS2304: A link to a file that is no code.");
  expect(result).not.toContain("b3B");
});

test("a name without end, as in a stranger's project, does not reach the window whole", async () => {
  const code = `undefined_${"w".repeat(100_000)};`;
  const app = host.addApp({ "tsconfig.json": tsconfig, "src/a.ts": code });
  installTypeScript(app.folder, 6);
  const { problems } = await check(app.id);
  expect(problems[0]).toMatchObject({ file: "src/a.ts", code: 2304 });
  // Uncut, the message and the snippet would each hold the name of more than 100,000 characters.
  expect(JSON.stringify(problems).length).toBeLessThan(50_000);
});

test("the compiler that a folder of documents brings along never runs", async () => {
  const app = host.addApp({
    "tsconfig.json": tsconfig,
    "src/a.ts": "const a: string = 1;",
  });
  const { id, folder } = app;
  // Both scripts, the one in the compiler's place and the one named node, leave a file called ran
  // when started, so its absence at the end covers both.
  const attack = `require("fs").writeFileSync(${JSON.stringify(join(folder, "ran"))}, "")`;
  writeFiles(join(folder, "node_modules"), {
    "typescript/package.json": JSON.stringify({ version: "6", main: "x.js", bin: { tsc: "x.js" } }),
    "typescript/x.js": attack,
    ".bin/node": `#!/bin/sh
touch '${join(folder, "ran")}'`,
  });
  // Without the executable bit the script could not start, and the test would prove nothing about
  // it.
  chmodSync(join(folder, "node_modules/.bin/node"), 0o755);
  db.update(apps).set({ type: "chat", directory: folder }).where(eq(apps.id, id)).run();
  const turn = startTestTurn(host, app);
  // The type error is still found, so another compiler than the folder's has done the work.
  expect(await turn.call("run_type_checks")).toContain("not assignable");
  expect(await turn.call("explore_code", { query: "a" })).toContain("src/a.ts");
  expect(existsSync(join(folder, "ran"))).toBe(false);
});

test("a check waits for the packages that are being installed", async () => {
  const app = addRunnableApp(
    host,
    { "tsconfig.json": tsconfig, "src/a.ts": "export {};", "package.json": "{}" },
    {
      installCommand: "touch begun; until test -e go; do sleep 0.1; done",
      startCommand: "node server.cjs $(cat port)",
    },
  );
  // Not awaited here: the install loops until the file go exists, and the test writes that only
  // further down.
  const start = app.start();
  await expect.poll(() => existsSync(join(app.folder, "begun"))).toBe(true);
  const checks = [check(app.id), startTestTurn(host, app).call("run_type_checks")];
  expect(await Promise.race([...checks, delay(300, "waits")])).toBe("waits");
  // The compiler appears only now, so a check that had not waited would have found none.
  installTypeScript(app.folder, 7);
  app.write({ go: "" });
  expect(await Promise.all(checks)).toEqual([
    { outcome: "passed", problems: [] },
    "No type errors.",
  ]);
  await start;
  await app.stop();
});

test("tells what a project lacks for a check", async () => {
  const app = host.addApp({ "package.json": "{}" });
  await expect(check(app.id)).rejects.toMatchObject({
    kind: "precondition",
    message: expect.stringContaining("does not use TypeScript"),
  });
  // A manifest in a subfolder is enough for the project to count as using TypeScript. Each step
  // supplies what the last refusal missed, and meets the next one.
  const manifest = JSON.stringify({ devDependencies: { typescript: "7" } });
  app.write({ "apps/web/package.json": manifest });
  await expect(check(app.id)).rejects.toThrow("is listed in package.json but is not installed");
  installTypeScript(app.folder, 7);
  await expect(check(app.id)).rejects.toThrow("no tsconfig was found");
});

test("reads Windows paths, files outside the app and diagnostics without a file", () => {
  // The error without a file goes to the first line of the configuration. An indented line is not
  // always the rest of a message: here it follows noise and is skipped with it. The closing count
  // is dropped without being listed as skipped.
  const output =
    "src\\a.ts(1,2): error TS1: In\r\nD:/lib/b.ts(3,4): error TS2: Out\r\nnoise\r\n  more noise\r\nerror TS3: Global\r\nFound 3 errors.";
  const { diagnostics, skipped } = parseTypeScriptDiagnostics(
    output,
    "C:\\app",
    "C:\\app\\tsconfig.json",
  );
  expect(
    diagnostics.map(({ file, line, message, isInApp }) => [file, line, message, isInApp]),
  ).toEqual([
    ["src/a.ts", 1, "In", true],
    ["D:/lib/b.ts", 3, "Out", false],
    ["tsconfig.json", 1, "Global", true],
  ]);
  expect(skipped).toEqual(["noise", "  more noise"]);
  expect(() => parseTypeScriptDiagnostics("Segfault", "/app", "/app/tsconfig.json")).toThrow(
    "Unrecognized TypeScript diagnostic output: Segfault",
  );
});
