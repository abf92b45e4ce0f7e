import { existsSync } from "node:fs";
import { flushFile } from "#host/base/flush-file.ts";
import { createLogger } from "#host/base/logging.ts";
import { getDatabasePath } from "./location.ts";

const logger = createLogger("database");

/** One change is mostly followed by others. */
const pauseMs = 200;

let timer: NodeJS.Timeout | undefined;

/**
 * SQLite leaves it to the system when a change reaches the disk. A power cut would take back the answers of the
 * last half minute, while the files and versions that they have made are there. Here nothing waits for the disk.
 */
export function flushDatabaseSoon(): void {
  timer ??= setTimeout(() => {
    timer = undefined;
    const log = `${getDatabasePath()}-wal`;
    if (!existsSync(log)) return;
    flushFile(log).catch((error: unknown) => logger.warn("Could not flush the database:", error));
  }, pauseMs).unref();
}
