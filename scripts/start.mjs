// npm start: installs what is missing, builds what has changed and opens the application.
import { join } from "node:path";
import { installDesktopExtras, prepare, root, runScript } from "./prepare.mjs";

await prepare(["git", "browser"]);
await installDesktopExtras();
const env = { NODE_COMPILE_CACHE: join(root, "node_modules", ".cache", "host") };
process.exit(await runScript("scripts/launch.ts", process.argv.slice(2), env));
