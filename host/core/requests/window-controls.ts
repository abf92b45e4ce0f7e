/*
 * Lets a page command the window it is shown in, and answers its questions about the platform and
 * the first session. The table `commands` maps contract names to actions; registration makes one
 * handler from each entry, which finds the window by the id of the sending page.
 */
import { systemContracts } from "#bridge/contracts/system.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import type { ShellWindow } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";
import { getFirstSessionFlag } from "../settings/index.ts";
import { revealWindow } from "../windows/product-windows.ts";

const log = createLogger("window-handlers");

const commands = {
  minimizeWindow: (window) => window.minimize(),
  // Works as a toggle: a second request brings a maximised window back to its former size.
  maximizeWindow: (window) => (window.isMaximized() ? window.restore() : window.maximize()),
  closeWindow: (window) => window.close(),
  focusWindow: revealWindow,
  interruptStuckFrames: ({ page }) => page.interruptStuckFrames(),
} satisfies Partial<
  Record<keyof typeof systemContracts, (window: ShellWindow) => void | Promise<void>>
>;

/** What a page does with its own window, and what it asks about its surroundings. */
export function registerWindowControlHandlers(openWindows: () => ShellWindow[]): void {
  log.debug("Registering window control handlers");
  for (const name of Object.keys(commands) as (keyof typeof commands)[])
    registerContractHandler(systemContracts[name], async ({ sender }) => {
      // Asks for the windows at each request, since they open and close after registration. A page
      // whose window has gone gets a log entry and no exception.
      const window = openWindows().find(({ page }) => page.id === sender.id);
      if (window) await commands[name](window);
      else log.error(`${systemContracts[name].channel}: the calling page has no window`);
    });
  registerContractHandler(systemContracts.getSystemPlatform, () => process.platform);
  registerContractHandler(systemContracts.getInitialLoadTelemetryContext, () => ({
    isFirstSession: getFirstSessionFlag(),
  }));
}
