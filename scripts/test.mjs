// npm test: installs what is missing and runs every check of the project.
import { installPackages, installPrograms, runScript } from "./prepare.mjs";

installPackages();
installPrograms([
  "git",
  "browser",
  "headlessBrowser",
  "display",
  "windowManager",
  "portLookup",
  "postgres",
]);
process.exit(await runScript("scripts/run-checks.ts", process.argv.slice(2)));
