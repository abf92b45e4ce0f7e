/*
 * Registers the request that shows a file in its folder. It refuses a path that is empty or not a
 * string, and passes others on unchanged.
 */
import { createLoggedIpcHandle } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { Shell } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("shell_handlers");

/** Shows a file, selected, in the platform's file manager. */
export function registerShowItemInFolder(shell: () => Pick<Shell, "showInFolder">): void {
  const handle = createLoggedIpcHandle("shell_handlers");
  handle("show-item-in-folder", async function showItemInFolder(_event, path) {
    if (typeof path !== "string" || path === "")
      throw new VelkrinStudioError("No file path provided.", ErrorKind.External);
    // The shell is fetched at each request, not at registration; a failure here rejects the
    // request and skips the log line.
    await shell().showInFolder(path);
    log.debug("Showed item in folder:", path);
  });
}
