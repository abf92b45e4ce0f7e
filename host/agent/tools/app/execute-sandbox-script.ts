/*
 * Offers the model a tool that hands its JavaScript, with the app's folder and the call's abort
 * signal, to the sandbox runner and answers with the resulting value alone.
 */
import { z } from "zod";
import { runSandboxScript } from "../../sandbox/run-script.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const executeSandboxScriptTool = defineTool({
  name: "execute_sandbox_script",
  effect: "edits",
  needsCode: true,
  // An unset setting counts as off, since only a literal `true` passes.
  isUsable: ({ settings }) => settings.enableSandboxScriptExecution === true,
  offeredTo: ["main", "tester", "editor"],
  summary: "Run a short script in an isolated sandbox and return its output.",
  // Sub-agents have no prompt that would teach it.
  description:
    'Run JavaScript that computes from data that is too large to read. Its last value is the result. It reaches files only through `await read_file(path, { start, length, encoding })`, `await list_files(directory)` and `await file_stats(path)`; an attachment is "attachments:<name>".',
  input: z.object({ script: z.string() }),
  failure: () => "Error running sandbox script",
  // `inFolder` supplies `appPath`, so the script's author cannot choose another folder through the
  // input.
  run: ({ script }, { inFolder, abortSignal }) =>
    inFolder(async (appPath) => (await runSandboxScript({ appPath, script, abortSignal })).value),
});
