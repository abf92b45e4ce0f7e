import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";

// Start-up needs this file before the browser starts, so it imports next to nothing.

const log = createLogger("reset");

/** All else in the folder of user data goes with a reset, also what no code here knows of. */
const kept = new Set([
  // Programs that we have installed.
  "managed-tools",
  "native-shims",
  // By these a second start finds the running one.
  "instance.key",
  "instance.sock",
  // In a test build, the projects; their folders are removed one by one.
  "Morvint Studio",
  // The user has decided about that import for good.
  ".legacy-velkrin-studio-import-checked",
]);

/** Open until the application ends. */
const inUse = new Set(["browser", "partitions", "Crashpad", "logs"]);

const unfinishedName = "unfinished-reset";

/** Removes all that is kept of the user; what is in use, or written from now on, at the next start. */
export function resetUserData(folder: string): void {
  writeFileSync(join(folder, unfinishedName), "");
  removeEntries(folder, (name) => !inUse.has(name));
}

export function isResetUnfinished(folder: string): boolean {
  return existsSync(join(folder, unfinishedName));
}

/** Belongs before everything that reads or writes user data. */
export function finishReset(folder: string): void {
  removeEntries(folder, () => true);
  // Left there, it would cost the user all that this run stores. So a failure ends the start.
  rmSync(join(folder, unfinishedName));
}

function removeEntries(folder: string, isUnwanted: (name: string) => boolean): void {
  for (const name of readdirSync(folder)) {
    if (kept.has(name) || name === unfinishedName || !isUnwanted(name)) continue;
    try {
      rmSync(join(folder, name), { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    } catch (error) {
      log.error(`${name} could not be removed:`, error);
    }
  }
}
