// Every check of the project, in the order in which a fault is cheapest to find.
import { spawn } from "node:child_process";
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
const failed = results.flat();
failed.push(
  ...(await run({ name: "tests", command: ["vitest", "run", ...process.argv.slice(2)] })),
);

const seconds = Math.round((performance.now() - started) / 1000);
console.log(
  failed.length === 0
    ? `All checks passed in ${seconds} s.`
    : `Failed after ${seconds} s: ${failed.join(", ")}.`,
);
process.exit(failed.length === 0 ? 0 : 1);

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
