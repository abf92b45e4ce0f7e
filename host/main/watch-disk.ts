import { isDiskFull } from "#host/base/disk-space.ts";
import { getUserDataPath } from "#host/core/folders.ts";
import { queueErrorToast } from "#host/core/settings/index.ts";
import type { Shell } from "#host/desktop/types.ts";

const intervalMs = 60_000;

/**
 * Tells the user again and again that the disk is full. The browser says nothing when it no longer saves what
 * he enters in his apps.
 */
export function watchDisk(shell: Pick<Shell, "windows" | "on">): void {
  const timer = setInterval(() => {
    if (shell.windows().length === 0 || !isDiskFull(getUserDataPath())) return;
    queueErrorToast({
      message:
        "The disk is full. What you enter in your apps may be lost when you quit. Delete something that you don't need.",
    });
  }, intervalMs);
  shell.on("quit", () => clearInterval(timer));
}
