/*
 * Starts the host with the arguments after the first two.
 */
import { startHost } from "./start-up.ts";

await startHost(process.argv.slice(2));
