import { join } from "node:path";
import { keepReserve } from "#host/base/disk-space.ts";
import { createLogger } from "#host/base/logging.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { queueErrorToast } from "#host/core/settings/index.ts";
import { hasLostAppData } from "#host/desktop/app-data.ts";
import type { Shell } from "#host/desktop/types.ts";

const logger = createLogger("disk");

const intervalMs = 5_000;
const noticeMs = 60_000;

/**
 * Tells the user what the browser does not: that it can save nothing on a full disk, again and again, and that it has
 * deleted all that he has ever entered in his apps. So that it need not, it gets the room of a reserve.
 */
export function watchDisk(shell: Pick<Shell, "windows" | "on" | "dialogs">): void {
  let toldAt = -Infinity;
  const watch = () => {
    const folder = getUserDataPath();
    const hasRoom = keepReserve(folder, join(folder, "disk-reserve"));
    if (hasLostAppData(join(folder, "browser")))
      void shell.dialogs.error(
        "The browser has lost what your apps had stored",
        // After a full disk, the browser finds neither the copies nor any database before its next start.
        'To get it back, quit Morvint Studio and start it again. Then open an app, and choose "Earlier Entries" in the menu of its preview.',
      );
    if (hasRoom || shell.windows().length === 0 || performance.now() - toldAt < noticeMs) return;
    toldAt = performance.now();
    queueErrorToast({
      message:
        "The disk is full. Delete something that you don't need, or what you have entered in your apps may be lost.",
    });
  };
  const timer = setInterval(() => {
    try {
      watch();
    } catch (error) {
      logger.warn("Could not watch the disk:", error);
    }
  }, intervalMs);
  shell.on("quit", () => clearInterval(timer));
}
