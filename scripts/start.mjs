// npm start: installs what is missing, builds what has changed and opens the application.
import { installPackages, installPrograms, runScript } from "./prepare.mjs";

installPackages();
installPrograms(["git", "browser"]);
process.exit(await runScript("scripts/launch.ts", process.argv.slice(2)));
