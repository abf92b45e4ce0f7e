import { lstat, rm } from "node:fs/promises";
import { uptime } from "node:os";

/** The file whose presence has made a command fail. */
export function findLock(stderr: string): string | undefined {
  const [, lock] = /'([^']+\.lock)': File exists/.exec(stderr) ?? [];
  const [, config] = /could not lock config file (.+): File exists/.exec(stderr) ?? [];
  return lock ?? (config && `${config}.lock`);
}

export const describeLock = (file: string): string =>
  `Another git process is using the repository. If none is running, delete .git/${file.split(".git/").at(-1)} in the app's folder.`;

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
