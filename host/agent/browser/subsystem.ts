import type { Shell } from "#host/desktop/types.ts";
import type { Subsystem } from "#host/core/subsystem.ts";
import { registerBrowserSessionHandlers } from "./embedded/requests.ts";
import { BrowserSessions } from "./embedded/sessions.ts";
import { TessorinBridgeControl } from "./tessorin/control.ts";
import { createBrowserAutomationTool } from "./tool.ts";

/**
 * The browser inside the window, the bridge to the extension in the user's own browser, and the
 * agent's tool for both. The shell ends the embedded pages when it quits.
 */
export function createBrowserSubsystem({ shell }: { shell: () => Shell }) {
  const sessions = new BrowserSessions((options) => shell().createView(options));
  const tessorinBridge = new TessorinBridgeControl();

  const subsystem: Subsystem = {
    registerHandlers: () => registerBrowserSessionHandlers(sessions),
    start: (settings) => tessorinBridge.sync(settings.enableBrowserTessorinBridge === true),
    cleanupSteps: [{ name: "tessorin-bridge", run: () => tessorinBridge.stop() }],
  };
  const tool = createBrowserAutomationTool({ sessions, extension: tessorinBridge });
  return { ...subsystem, tessorinBridge, tool };
}
