import { z } from "zod";
import { runSandboxScript } from "../../sandbox/run-script.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const executeSandboxScriptTool = defineTool({
  name: "execute_sandbox_script",
  effect: "edits",
  needsCode: true,
  isUsable: ({ settings }) => settings.enableSandboxScriptExecution === true,
  offeredTo: ["main", "tester", "editor"],
  summary: "Run a short script in an isolated sandbox and return its output.",
  description: "Run JavaScript that computes from files.",
  input: z.object({ script: z.string() }),
  failure: () => "Error running sandbox script",
  run: ({ script }, { inFolder, abortSignal }) =>
    inFolder(async (appPath) => (await runSandboxScript({ appPath, script, abortSignal })).value),
});
