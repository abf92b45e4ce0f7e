import { type PathLike, renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";

/** Windows refuses to rename what a program has open: for moments, a virus scanner opens all that is new. */
const isHeld = (error: unknown, platform: NodeJS.Platform) =>
  platform === "win32" &&
  ["EPERM", "EACCES", "EBUSY"].includes((error as NodeJS.ErrnoException).code ?? "");

const pauseMs = 50;
const patienceMs = 3_000;

/** Renames a file or folder, and has patience with programs that hold it open. */
export async function renamePath(
  from: PathLike,
  to: PathLike,
  { platform = process.platform, attempt = rename } = {},
): Promise<void> {
  const deadline = performance.now() + patienceMs;
  for (;;) {
    try {
      return await attempt(from, to);
    } catch (error) {
      if (!isHeld(error, platform) || performance.now() > deadline) throw error;
      await wait(pauseMs);
    }
  }
}

/** As `renamePath`, for steps between which nothing else may happen: meanwhile, the host stands still. */
export function renamePathSync(
  from: PathLike,
  to: PathLike,
  { platform = process.platform, attempt = renameSync } = {},
): void {
  const deadline = performance.now() + patienceMs;
  for (;;) {
    try {
      return attempt(from, to);
    } catch (error) {
      if (!isHeld(error, platform) || performance.now() > deadline) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseMs);
    }
  }
}
