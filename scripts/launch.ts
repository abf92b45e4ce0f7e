// Builds what has changed, then becomes the host. Arguments go to the application.
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { build } from "./build.ts";
import { handOver } from "./hand-over.ts";

// Developers often have "development" in their shell, for their own work. With it we would open other data.
process.env.NODE_ENV = "production";
if (await handOver()) process.exit();
await build();
await import(pathToFileURL(join(import.meta.dirname, "..", "dist", "host", "main.js")).href);
