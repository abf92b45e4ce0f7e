import { z } from "zod";
import { appRunController } from "#host/runner/app-run/controller.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const restartAppTool = defineTool({
  name: "restart_app",
  description:
    "Restart the running app preview. Only use when a restart is actually required (server config, env vars, or logs say so).",
  input: z.object({}),
  failure: () => "Error restarting",
  async run(_input, { appId, abortSignal }) {
    await appRunController.executeExternalLifecycle({ appId, operation: "restart", abortSignal });
    return "Restarted the app.";
  },
});

export const rebuildAppTool = defineTool({
  name: "rebuild_app",
  description:
    "Rebuild the app from a clean install (removes node_modules and recreates the sandbox). Only use for genuinely broken dependency state.",
  input: z.object({}),
  failure: () => "Error rebuilding",
  async run(_input, { appId, abortSignal }) {
    await appRunController.executeExternalLifecycle({ appId, operation: "rebuild", abortSignal });
    return "Rebuilding the app from a clean install.";
  },
});
