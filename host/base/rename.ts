import { type PathLike, renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

interface Patience {
  platform?: NodeJS.Platform;
  patienceMs?: number;
}

/** Windows refuses to rename what a program has open: for moments, a virus scanner opens all that is new. */
export const isHeld = (error: unknown, platform: NodeJS.Platform = process.platform) =>
  platform === "win32" &&
  ["EPERM", "EACCES", "EBUSY"].includes((error as NodeJS.ErrnoException).code ?? "");

const pauseMs = 50;
const filePatienceMs = 3_000;

/** Tries to move something again and again while another program holds it open. */
export async function whenReleased<T>(
  attempt: () => Promise<T> | T,
  { platform, patienceMs = filePatienceMs }: Patience = {},
): Promise<T> {
  const deadline = performance.now() + patienceMs;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (!isHeld(error, platform) || performance.now() >= deadline) throw error;
      await wait(pauseMs);
    }
  }
}

/** Renames a file or folder, and has patience with programs that hold it open. */
export function renamePath(from: PathLike, to: PathLike): Promise<void> {
  return whenReleased(() => rename(from, to));
}

/** As `renamePath`, for steps between which nothing else may happen: meanwhile, the host stands still. */
export function renamePathSync(
  from: PathLike,
  to: PathLike,
  { platform = process.platform, attempt = renameSync, patienceMs = filePatienceMs } = {},
): void {
  const deadline = performance.now() + patienceMs;
  for (;;) {
    try {
      return attempt(from, to);
    } catch (error) {
      if (!isHeld(error, platform) || performance.now() >= deadline) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
    }
  }
}
