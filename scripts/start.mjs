// npm start: installs what is missing, builds what has changed and opens the application.
import { join } from "node:path";
import { hasOutdatedPackages, installDesktopExtras, prepare, root, runScript } from "./prepare.mjs";

const args = process.argv.slice(2);
if (hasOutdatedPackages() && (await runScript("scripts/hand-over.ts", args)) === 0) process.exit();
await prepare(["git", "browser"]);
await installDesktopExtras();
const env = { NODE_COMPILE_CACHE: join(root, "node_modules", ".cache", "host") };
// A hook of a commit may ask something at the terminal, where nobody looks. On Windows it would open one.
const detached = process.platform !== "win32";
process.exit(await runScript("scripts/launch.ts", args, env, { detached }));
