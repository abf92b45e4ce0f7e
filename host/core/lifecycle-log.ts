import type { ShellWindow } from "#host/desktop/types.ts";
import { createLogger } from "#host/base/logging.ts";

/** Writes one record of the application's life: an event name and its fields. */
export type LifecycleLog = (event: string, fields?: Record<string, unknown>) => void;

/** `state` gives what every record carries: whether the application quits, its main window ... */
export function createLifecycleLog(options: {
  state(): Record<string, unknown>;
  windows(): readonly ShellWindow[];
}): LifecycleLog {
  const logger = createLogger("app_lifecycle");
  let sequence = 0;
  const describeWindows = (event: string) => {
    try {
      return options.windows().map((window) => ({
        id: window.id,
        destroyed: window.isDestroyed(),
        visible: window.isVisible(),
        focused: window.isFocused(),
        webContentsDestroyed: window.page.isDestroyed(),
      }));
    } catch (error) {
      logger.warn("snapshot-failed", event, error);
      return [];
    }
  };
  return (event, fields) =>
    logger.info(event, {
      sequence: ++sequence,
      elapsedMs: Math.round(performance.now()),
      ...options.state(),
      windows: describeWindows(event),
      ...fields,
    });
}
