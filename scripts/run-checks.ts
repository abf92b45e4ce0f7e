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
}

const staticChecks: Check[] = [
  { name: "format", command: ["oxfmt", "--check"] },
  { name: "lint", command: ["oxlint", "--type-aware", "--deny-warnings"] },
  { name: "types", command: ["npm", "run", "--silent", "typecheck"] },
  { name: "unused code", command: ["knip", "--no-progress"] },
];

const started = performance.now();
// None of these keeps all cores busy, and the first install of the packages waits for the network.
const [results] = await Promise.all([
  Promise.all(staticChecks.map(run)),
  build(),
  installTaughtPackages(),
]);
const failed = [...results.flat(), ...(await runTests())];

const seconds = Math.round((performance.now() - started) / 1000);
console.log(
  failed.length === 0
    ? `All checks passed in ${seconds} s.`
    : `Failed after ${seconds} s: ${failed.join(", ")}.`,
);
process.exit(failed.length === 0 ? 0 : 1);

/** Tests that fail beside the others are tried once more alone, so that chance stops nobody's change. */
async function runTests(): Promise<string[]> {
  const folder = mkdtempSync(join(tmpdir(), "morvint-checks-"));
  const output = join(folder, "failed.json");
  const vitest = (...args: string[]) =>
    run({ name: "tests", command: ["vitest", "run", "--reporter=default", ...args] });
  try {
    process.env.FAILED_TESTS = output;
    const reporter = "--reporter=./testing/failed-tests.ts";
    const faults = await vitest(reporter, ...process.argv.slice(2));
    if (faults.length === 0 || !existsSync(output)) return faults;
    const record = JSON.parse(readFileSync(output, "utf8")) as FailedTests;
    const files = Object.keys(record);
    // More than these don't fail by chance.
    if (files.length === 0 || files.length > 10) return faults;
    console.log("Trying the files that failed once more, one after another.");
    if ((await vitest("--no-file-parallelism", ...files)).length > 0) return faults;
    console.log("These failed beside the others, and passed alone. Mend them:");
    for (const [file, names] of Object.entries(record))
      console.log([file, ...names].join("\n    "));
    return [];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Returns the check's name when it failed. Output stays together, whatever runs beside it. */
async function run({ name, command }: Check): Promise<string[]> {
  const [program = "", ...args] = command;
  console.log(`Checking ${name}.`);
  const stdio = name === "tests" ? "inherit" : "pipe";
  const child = spawn(program, args, {
    stdio: ["ignore", stdio, stdio],
    // The build leaves "production" behind, with which the tests would test something else.
    env: { ...process.env, NODE_ENV: "test" },
    shell: process.platform === "win32",
  });
  let text = "";
  child.stdout?.on("data", (chunk: Buffer) => (text += chunk.toString()));
  child.stderr?.on("data", (chunk: Buffer) => (text += chunk.toString()));
  const code = await new Promise<number | null>((resolve) => child.on("close", resolve));
  if (code !== 0) console.log(text);
  return code === 0 ? [] : [name];
}
