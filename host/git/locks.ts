import { lstat, rm } from "node:fs/promises";
import { uptime } from "node:os";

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
  `Another git process is using the repository. If none is running, delete .git/${name} in the app's folder.`;

/**
 * Whether somebody holds the lock. One from before the machine was started, as a power failure leaves
 * it behind, is removed.
 */
export async function isLocked(file: string): Promise<boolean> {
  const lock = await lstat(file).catch(() => null);
  if (lock === null) return false;
  if (lock.mtimeMs > Date.now() - uptime() * 1000) return true;
  await rm(file, { force: true });
  return false;
}
