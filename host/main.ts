/*
 * Starts the host with the arguments after the runtime and script paths.
 */
import { startHost } from "./core/start-up.ts";

await startHost(process.argv.slice(2));
