import { miscContracts } from "#bridge/contracts/misc.ts";
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { getSessionDebugBundle } from "./session-debug-bundle.ts";
import type { DebugSources } from "./sources.ts";
import { getSystemDebugInfo } from "./system-debug-info.ts";

export { recordUpdaterError } from "./updater-logs.ts";

const log = createLogger("debug_handlers");

/** Handles what windows ask to report a problem. */
export function registerDebugHandlers(sources: DebugSources): void {
  registerContractHandler(systemContracts.getSystemDebugInfo, () => getSystemDebugInfo(sources));
  registerContractHandler(miscContracts.getSessionDebugBundle, async (_event, chatId) => {
    try {
      return await getSessionDebugBundle(chatId, sources);
    } catch (error) {
      log.error("Error in get-session-debug-bundle:", error);
      throw error;
    }
  });
  registerContractHandler(systemContracts.takeScreenshot, async () => {
    const window = sources
      .shell()
      .windows()
      .find((one) => one.isFocused());
    if (!window) throw new Error("No focused window to capture");
    if (!(await window.page.copyPicture()))
      throw new VelkrinStudioError("Failed to capture screenshot", ErrorKind.External);
  });
  log.debug("Registered debug IPC handlers");
}
