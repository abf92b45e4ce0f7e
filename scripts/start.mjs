// npm start: installs what is missing, builds what has changed and opens the application.
import { installDesktopExtras, installPackages, installPrograms, runScript } from "./prepare.mjs";

installPackages();
installPrograms(["git", "browser"]);
installDesktopExtras();
process.exit(await runScript("scripts/launch.ts", process.argv.slice(2)));
