// Checks the given folders and files only: npm run check -- host/core ui/kit/button.tsx
import { spawnSync } from "node:child_process";

const paths = process.argv.slice(2).map((path) => path.replace(/\/$/, ""));
if (paths.length === 0) {
  console.error("Name what to check: npm run check -- host/core ui/kit/button.tsx");
  process.exit(2);
}

const run = (program, args) =>
  spawnSync(program, args, { stdio: "inherit", shell: process.platform === "win32" }).status === 0;

const results = [
  run("oxfmt", paths),
  run("oxlint", ["--type-aware", "--deny-warnings", ...paths]),
  // Checks the whole project: a change there can break the types of others.
  run("npm", ["run", "--silent", "typecheck"]),
];
if (paths.some((path) => path.startsWith("e2e"))) {
  const { build } = await import("./build.ts");
  await build();
}
// The build leaves "production" behind, with which the tests would test something else.
process.env.NODE_ENV = "test";
// The test of `button.tsx` is `button.test.tsx` or `button.browser.test.ts`.
const tests = paths.map((path) => path.replace(/(?<!\.test)\.tsx?$/, "."));
results.push(run("vitest", ["run", "--passWithNoTests", ...tests]));
process.exit(results.every(Boolean) ? 0 : 1);
