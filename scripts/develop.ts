// Runs the application from its sources. Pages change in the open window; the host starts again.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { watch } from "node:fs";
import { join } from "node:path";
import { createServer } from "vite";
import { buildBridge } from "./build.ts";
import { buildPageScripts } from "./page-scripts.ts";

const root = join(import.meta.dirname, "..");
/**
 * Matches "index.ts" and "001.sql" but not "index.test.ts": a changed test needs no new host.
 */
const isHostSource = /(?<!\.test)\.(ts|sql)$/;

const pages = await createServer({ configFile: join(root, "vite.config.ts") });
await pages.listen();
const pageServer = pages.resolvedUrls?.local[0] ?? "";
console.log(`The gallery of controls: ${pageServer}app/gallery/`);

const servicesFlag = "--services";
const services = process.argv.includes(servicesFlag)
  ? await (await import("#testing/services/demo.ts")).startDemoServices()
  : undefined;
const hostArgs = process.argv.slice(2).filter((argument) => argument !== servicesFlag);

let host: ChildProcess | undefined;
const stop = new AbortController();
// Ctrl+C reaches the host too; we end when it has.
process.on("SIGINT", () => stop.abort());
// Unlike Ctrl+C, this signal may reach only this process, so it is passed on.
process.on("SIGTERM", () => {
  stop.abort();
  host?.kill();
});
/**
 * Made before the loop, since a listener added after the abort would wait forever.
 */
const stopped = once(stop.signal, "abort");

const nextChange = followHostSources();
while (!stop.signal.aborted) {
  // Asked for before the build, so that a change during it counts: the race below then ends at
  // once and the host starts again.
  const change = nextChange();
  await Promise.all([buildBridge(), buildPageScripts()]);
  if (stop.signal.aborted) break;
  host = startHost();
  const ended = once(host, "exit");
  await Promise.race([ended, change]);
  // Both are null only while the host still runs, so here a change has won the race. The old host
  // must be gone before the next one starts, as both use the same data folder. Exit code 0 means
  // that the application was quit, which ends this script too.
  if (host.exitCode === null && host.signalCode === null) {
    console.log("The host has changed and starts again.");
    host.kill();
    await ended;
  } else if (host.exitCode === 0) {
    stop.abort();
  } else {
    console.log("The host has failed. It starts again when its sources change.");
    await Promise.race([change, stopped]);
  }
}
await Promise.all([pages.close(), services?.stop()]);
process.exit();

/**
 * The order in `env` decides: the shell may override the cache and data folders above
 * `process.env`, but not what comes below it.
 */
function startHost(): ChildProcess {
  return spawn(process.execPath, [join(root, "host", "main", "index.ts"), ...hostArgs], {
    stdio: "inherit",
    env: {
      NODE_COMPILE_CACHE: join(root, "node_modules", ".cache", "host"),
      MORVINT_DEV_USER_DATA_DIR: join(root, ".dev"),
      ...process.env,
      ...services?.env,
      NODE_ENV: "development",
      MORVINT_PAGE_SERVER: pageServer,
    },
  });
}

/** Each call returns a promise for the next change, which may come in many files at once. */
function followHostSources(): () => Promise<void> {
  let next = Promise.withResolvers<void>();
  let timer: NodeJS.Timeout | undefined;
  for (const folder of ["bridge", "host", "worker", "migrations"])
    watch(join(root, folder), { recursive: true }, (_event, file) => {
      if (!file || !isHostSource.test(file)) return;
      // Each event starts the wait anew: files saved at 0, 60 and 120 ms give one change at 220
      // ms.
      clearTimeout(timer);
      timer = setTimeout(() => next.resolve(), 100);
    });
  return () => {
    next = Promise.withResolvers();
    return next.promise;
  };
}
