import { copyFileSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("settings");

/**
 * Replaces a file and keeps the one before it as `<path>.bak`, or, when that one is unreadable and
 * no copy can stand in for it, under a recovery name of its own. Whenever the process is killed,
 * the file or its copy is whole.
 */
export function writeFileAtomicWithBackup(
  path: string,
  text: string,
  { preserveUnreadableBackup = false } = {},
): void {
  const now = Date.now();
  const temporary = `${path}.tmp-${process.pid}-${now}`;
  const previous = `${temporary}-previous`;
  const backup = preserveUnreadableBackup ? `${path}.recovery-${now}.bak` : `${path}.bak`;
  const hadFile = existsSync(path);
  try {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(temporary, text, { mode: 0o600, flush: true });
    if (hadFile) copyFileSync(path, previous);
    renameSync(temporary, path);
  } catch (error) {
    removeLeftover(temporary);
    removeLeftover(previous);
    throw error;
  }
  if (hadFile) keepPrevious(previous, backup);
}

/** Comes last: until the new file is in place, the old copy may be the only readable one. */
function keepPrevious(previous: string, backup: string): void {
  try {
    renameSync(previous, backup);
  } catch (error) {
    log.warn("Failed to keep the previous settings file:", error);
    removeLeftover(previous);
  }
}

function removeLeftover(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    log.warn("Failed to remove temporary settings file:", error);
  }
}
