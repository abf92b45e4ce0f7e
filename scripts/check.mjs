// Checks the given folders only: npm run check -- host/core ui/kit
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";

const folders = process.argv.slice(2).map((folder) => folder.replace(/\/$/, ""));
if (folders.length === 0) {
  console.error("Name the folders to check: npm run check -- host/core ui/kit");
  process.exit(2);
}

const isProject = (room) => existsSync(`${room}/tsconfig.json`);
let failed = false;
const run = (program, args, output = "inherit") => {
  const result = spawnSync(program, args, {
    stdio: ["ignore", output, "inherit"],
    encoding: "utf8",
    shell: process.platform === "win32",
  });
  if (result.status !== 0 && output === "inherit") failed = true;
  return result.stdout ?? "";
};

run("oxfmt", folders);
run("oxlint", ["--type-aware", "--deny-warnings", ...folders]);

// A project is checked whole, since types reach across folders; only these folders are reported.
const projects = new Set(
  folders.map((folder) => folder.split("/")[0]).map((room) => (isProject(room) ? room : ".")),
);
for (const project of projects) {
  const lines = run("tsc", ["-p", project, "--incremental", "false"], "pipe").split("\n");
  const own = lines.filter((line) => folders.some((folder) => line.startsWith(folder)));
  if (own.length > 0) failed = true;
  for (const line of new Set(own)) console.log(line);
}

run("vitest", ["run", "--passWithNoTests", ...folders]);
process.exit(failed ? 1 : 0);
