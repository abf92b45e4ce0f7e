// Checks the given folders only: npm run check -- host/core ui/kit
import { spawnSync } from "node:child_process";

const folders = process.argv.slice(2).map((folder) => folder.replace(/\/$/, ""));
if (folders.length === 0) {
  console.error("Name the folders to check: npm run check -- host/core ui/kit");
  process.exit(2);
}

const run = (program, args) =>
  spawnSync(program, args, { stdio: "inherit", shell: process.platform === "win32" }).status === 0;

const results = [
  run("oxfmt", folders),
  run("oxlint", ["--type-aware", "--deny-warnings", ...folders]),
  // Checks the whole project: a change in these folders can break the types of others.
  run("npm", ["run", "--silent", "typecheck"]),
];
if (folders.some((folder) => folder.startsWith("e2e"))) {
  const { build } = await import("./build.ts");
  await build();
}
// The build leaves "production" behind, with which the tests would test something else.
process.env.NODE_ENV = "test";
results.push(run("vitest", ["run", "--passWithNoTests", ...folders]));
process.exit(results.every(Boolean) ? 0 : 1);
