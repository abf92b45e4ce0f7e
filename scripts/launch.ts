// Builds what has changed, then becomes the host. Arguments go to the application.
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { pathToFileURL } from "node:url";

enableCompileCache();
const { build } = await import("./build.ts");
await build();
await import(pathToFileURL(join(import.meta.dirname, "..", "dist", "host", "main.js")).href);
