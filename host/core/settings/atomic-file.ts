import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { createLogger } from "#host/base/logging.ts";
import { writeWholeFileSync } from "#host/base/write-whole-file.ts";

const log = createLogger("settings");

/**
 * Replaces a file and keeps the one before it as `<path>.bak`. One that is unreadable is kept under a
 * recovery name of its own, for good, and the copy stays as it is: the next unreadable file may need it.
 * Whenever the process is killed, the file or its copy is whole.
 */
export function writeFileAtomicWithBackup(
  path: string,
  text: string,
  { isUnreadable = false } = {},
): void {
  const previous = existsSync(path) ? readFileSync(path) : null;
  mkdirSync(dirname(path), { recursive: true });
  // Comes first: what a person has written in it, or its keys, may be nowhere else, so without this
  // copy nothing replaces it.
  if (previous && isUnreadable)
    writeWholeFileSync(`${path}.recovery-${Date.now()}.bak`, previous, { mode: 0o600 });
  writeWholeFileSync(path, text, { mode: 0o600 });
  if (!previous || isUnreadable) return;
  // Comes last: until the new file is in place, the old copy may be the only readable one.
  try {
    writeWholeFileSync(`${path}.bak`, previous, { mode: 0o600 });
  } catch (error) {
    log.warn("Failed to keep the previous settings file:", error);
  }
}
