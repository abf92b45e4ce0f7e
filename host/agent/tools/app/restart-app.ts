/*
 * Lets the model restart or rebuild the app its turn belongs to. Both tools pass the app's id and
 * the turn's abort signal to the same controller call and differ only in the operation they name.
 */
import { z } from "zod";
import { appRunController } from "#host/runner/app-run/controller.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const restartAppTool = defineTool({
  name: "restart_app",
  effect: "acts",
  needsCode: true,
  summary: "Restart the running app preview.",
  description:
    "Restart the app's development server: when it is stopped or stale, or after a change of its configuration, its environment variables or the version of a package.",
  input: z.object({}),
  failure: () => "Error restarting",
  async run(_input, { appId, abortSignal }) {
    // Awaited, so the answer below is given only once the controller's call has resolved; a
    // rejection leaves run as an error instead.
    await appRunController.executeExternalLifecycle({ appId, operation: "restart", abortSignal });
    return "Restarted the app.";
  },
});

export const rebuildAppTool = defineTool({
  name: "rebuild_app",
  effect: "acts",
  needsCode: true,
  summary: "Rebuild the app from a clean install (removes node_modules and the sandbox).",
  description:
    "Install the app's packages anew, and restart it. Slow: only when `node_modules` is incomplete or broken.",
  input: z.object({}),
  failure: () => "Error rebuilding",
  async run(_input, { appId, abortSignal }) {
    await appRunController.executeExternalLifecycle({ appId, operation: "rebuild", abortSignal });
    return "Rebuilding the app from a clean install.";
  },
});
