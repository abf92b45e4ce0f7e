// Every check of the project, in the order in which a fault is cheapest to find.
import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { FailedTests } from "#testing/failed-tests.ts";
import { installTaughtPackages } from "#testing/scaffold.ts";
import { build } from "./build.ts";

interface Check {
  name: string;
  command: string[];
  env?: NodeJS.ProcessEnv;
}

const staticChecks: Check[] = [
  { name: "format", command: ["oxfmt", "--check"] },
  { name: "lint", command: ["oxlint", "--type-aware", "--deny-warnings"] },
  { name: "types", command: ["npm", "run", "--silent", "typecheck"] },
  { name: "unused code", command: ["knip", "--no-progress"] },
];

const started = performance.now();
// None of these keeps all cores busy, and the first install of the packages waits for the network.
const preparations = Promise.all([
  Promise.all(staticChecks.map(run)),
  build(),
  installTaughtPackages(),
]);
const failedTests = await runTests();
const [results] = await preparations;
const failed = [...results.flat(), ...failedTests];

const seconds = Math.round((performance.now() - started) / 1000);
console.log(
  failed.length === 0
    ? `All checks passed in ${seconds} s.`
    : `Failed after ${seconds} s: ${failed.join(", ")}.`,
);
process.exit(failed.length === 0 ? 0 : 1);

/** Tests that fail beside the others are tried once more alone, so that chance stops nobody's change. */
async function runTests(): Promise<string[]> {
  const chosen = process.argv.slice(2);
  const others = ["--project=host", "--project=application", "--project=plain"];
  // The screens need nothing of what is prepared, and wait for their browser where the others wait for programs.
  const none: FailedTests = {};
  const screens =
    chosen.length > 0
      ? none
      : runVitest("tests of the screens", ["--project=ui", "--maxWorkers=25%"]);
  await preparations;
  const records = await Promise.all([
    screens,
    runVitest("tests", chosen.length > 0 ? chosen : others),
  ]);
  const record = Object.fromEntries(records.flatMap((one) => Object.entries(one ?? {})));
  const files = Object.keys(record);
  // More than these don't fail by chance.
  if (records.includes(null) || files.length > 10) return ["tests"];
  if (files.length === 0) return [];
  console.log("Trying the files that failed once more, one after another.");
  const second = await runVitest("tests once more", ["--no-file-parallelism", ...files]);
  if (second === null || Object.keys(second).length > 0) return ["tests"];
  console.log("These failed beside the others, and passed alone. Mend them:");
  for (const [file, names] of Object.entries(record)) console.log([file, ...names].join("\n    "));
  return [];
}

/** Returns what failed, or null after a fault that belongs to no file. */
async function runVitest(name: string, args: string[]): Promise<FailedTests | null> {
  const folder = mkdtempSync(join(tmpdir(), "morvint-checks-"));
  const output = join(folder, "failed.json");
  const reporters = ["--reporter=default", "--reporter=./testing/failed-tests.ts"];
  try {
    const command = ["vitest", "run", ...reporters, ...args];
    const faults = await run({ name, command, env: { FAILED_TESTS: output } });
    if (faults.length === 0) return {};
    const record = existsSync(output) && (JSON.parse(readFileSync(output, "utf8")) as FailedTests);
    return record && Object.keys(record).length > 0 ? record : null;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Returns the check's name when it failed. Output stays together, whatever runs beside it. */
async function run({ name, command, env }: Check): Promise<string[]> {
  const [program = "", ...args] = command;
  console.log(`Checking ${name}.`);
  const stdio = name === "tests" ? "inherit" : "pipe";
  const child = spawn(program, args, {
    stdio: ["ignore", stdio, stdio],
    // The build leaves "production" behind, with which the tests would test something else.
    env: { ...process.env, NODE_ENV: "test", ...env },
    shell: process.platform === "win32",
  });
  let text = "";
  child.stdout?.on("data", (chunk: Buffer) => (text += chunk.toString()));
  child.stderr?.on("data", (chunk: Buffer) => (text += chunk.toString()));
  const code = await new Promise<number | null>((resolve) => child.on("close", resolve));
  if (text && (code !== 0 || name.startsWith("tests"))) console.log(text);
  return code === 0 ? [] : [name];
}
