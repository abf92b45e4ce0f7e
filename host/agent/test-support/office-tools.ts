/*
 * Builds the office tools with fixed test settings and returns a function that runs one of them by
 * name. Folder work goes to the given app, and the calls of one caller share the same known files.
 */
import { workInFolder } from "#host/apps/work-in-folder.ts";
import type { TestApp } from "#testing/host.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import { buildLocalAgentTools } from "../tool-set/build-tools.ts";
import { officeFileTools } from "../tools/office/index.ts";

/** Returns a function that calls the office tools as a sub-agent does; the main turn has none. */
export function officeToolCaller(app: TestApp, allowedFiles: string[] | null = null) {
  const tools = buildLocalAgentTools(officeFileTools, {
    inFolder: (work) => workInFolder(app.id, "test-turn", work),
    appId: app.id,
    chatId: 1,
    requestId: "test-turn",
    knownFiles: new KnownFiles(),
    chatMode: "local-agent",
    sender: undefined,
    readConsents: () => ({}),
    prompt: "Write a document",
    onFilesChanged() {},
    agentTaskContext: { taskId: "t1", agentRole: "executor", allowedFiles, toolAllowlist: null },
  });
  // An unknown name gives the text "undefined" and does not throw, because String also turns a
  // missing result into text.
  return async (name: string, input: unknown = {}): Promise<string> =>
    String(await tools[name]?.execute(input, {}));
}
