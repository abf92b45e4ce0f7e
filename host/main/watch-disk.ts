import { join } from "node:path";
import { keepReserve } from "#host/base/disk-space.ts";
import { createLogger } from "#host/base/logging.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { queueErrorToast } from "#host/core/settings/index.ts";
import type { Shell } from "#host/desktop/types.ts";

const logger = createLogger("disk");

const intervalMs = 5_000;
const noticeMs = 60_000;

/**
 * Tells the user again and again that the disk is full. The browser does not: after some minutes in which it could save
 * nothing, it deletes all that he has ever entered in his apps, and begins anew. So it gets the room of a reserve.
 */
export function watchDisk(shell: Pick<Shell, "windows" | "on">): void {
  let toldAt = -Infinity;
  const timer = setInterval(() => {
    if (hasReserve() || shell.windows().length === 0 || performance.now() - toldAt < noticeMs)
      return;
    toldAt = performance.now();
    queueErrorToast({
      message:
        "The disk is full. Delete something that you don't need, or what you have entered in your apps may be lost.",
    });
  }, intervalMs);
  shell.on("quit", () => clearInterval(timer));
}

function hasReserve(): boolean {
  try {
    const folder = getUserDataPath();
    return keepReserve(folder, join(folder, "disk-reserve"));
  } catch (error) {
    logger.warn("Could not keep room on the disk:", error);
    return true;
  }
}
