// npm run dev: installs what is missing and runs the application from its sources.
import { installPackages, installPrograms, runScript } from "./prepare.mjs";

installPackages();
installPrograms(["git", "browser"]);
process.exit(await runScript("scripts/develop.ts", process.argv.slice(2)));
