// npm test: installs what is missing and runs every check of the project.
import { prepare, runScript } from "./prepare.mjs";

await prepare([
  "git",
  "browser",
  "headlessBrowser",
  "assembler",
  "display",
  "windowManager",
  "portLookup",
  "postgres",
]);
process.exit(await runScript("scripts/run-checks.ts", process.argv.slice(2)));
