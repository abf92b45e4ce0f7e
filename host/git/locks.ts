import { lstat, rm } from "node:fs/promises";
import { uptime } from "node:os";
import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

/** The file in `.git` whose presence has made a command fail, as that folder names it. */
export function findLock(stderr: string): string | undefined {
  const [, lock] = /'([^']+\.lock)': File exists/.exec(stderr) ?? [];
  const [, config] = /could not lock config file (.+): File exists/.exec(stderr) ?? [];
  const path = lock ?? (config && `${config}.lock`);
  if (!path?.includes(".git/")) return undefined;
  const name = path.split(".git/").at(-1);
  // Servers and hooks write into this output too, and what they name must not lead elsewhere.
  return name?.split(/[\\/]/).includes("..") ? undefined : name;
}

export const describeLock = (name: string): string =>
  `Another git process is using the repository. If none is running, restart the computer, or delete .git/${name} in the app's folder.`;

/** Only the index may stay locked for long, as while the user writes the message of a commit. */
const briefMs = 60_000;

/** In a large repository, `git status` in the user's terminal locks the index for up to so long. */
const momentMs = 2_000;

/**
 * Whether somebody holds the lock for more than a moment. One that a power failure or a killed git has left
 * behind is removed, as far as that is certain.
 */
export async function isLocked(file: string): Promise<boolean> {
  const lock = await lstat(file).catch(() => null);
  if (lock === null) return false;
  const ageMs = Date.now() - lock.mtimeMs;
  if (Math.abs(ageMs) < momentMs) {
    await wait(50);
    return isLocked(file);
  }
  const maxAgeMs = basename(file) === "index.lock" ? uptime() * 1000 : briefMs;
  if (ageMs < maxAgeMs) return true;
  await rm(file, { force: true });
  return false;
}
