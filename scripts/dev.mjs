// npm run dev: installs what is missing and runs the application from its sources.
import { prepare, runScript } from "./prepare.mjs";

await prepare(["git", "browser"]);
process.exit(await runScript("scripts/develop.ts", process.argv.slice(2)));
