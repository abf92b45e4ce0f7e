import { dirname } from "node:path";
import { z } from "zod";
import { folderOfApp, mayRunToolsOf } from "#host/apps/app-records.ts";
import { findTypeScriptPackage } from "#host/apps/find-typescript.ts";
import { codeExplorer } from "../../code-explorer/code-explorer.ts";
import { findProjectConfig } from "../../code-explorer/find-config.ts";
import type { ExplorationReport, ExploredFile } from "../../code-explorer/protocol.ts";
import { fitLines } from "#bridge/shared/fit-lines.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const exploreCodeTool = defineTool({
  name: "explore_code",
  effect: "reads",
  needsCode: true,
  isUsable: ({ settings, appId }) =>
    settings.enableCodeExplorer === true && hasTypeScript(folderOfApp(appId), mayRunToolsOf(appId)),
  offeredTo: ["main", "reader", "editor"],
  summary:
    "Investigate the codebase for a stated intent (explain, locate, edit, or debug) and report relevant files.",
  description:
    "Find the files and functions that matter for a task. Returns their source with line numbers, best first.",
  input: z.object({
    query: z.string().describe("What to find, in the words that the code is likely to use."),
    intent: z.string().describe("One of: explain, locate, edit, debug.").optional(),
  }),
  failure: () => "Error exploring code",
  lengthFactor: 1.5,
  async run({ query }, { appId, inFolder, maxLength }) {
    const report = await inFolder((appPath) =>
      codeExplorer.requestCodeExploration({ appPath, query, mayRunTools: mayRunToolsOf(appId) }),
    );
    return formatReport(report, maxLength);
  },
});

/** Without a configuration or a compiler, each call would fail. */
function hasTypeScript(folder: string, mayRunTools: boolean): boolean {
  const config = findProjectConfig(folder);
  if (!config) return false;
  return !mayRunTools || findTypeScriptPackage(dirname(config)) !== undefined;
}

/** The first file gets half of the room, the next half of the rest, and so on. */
function formatReport({ files, notes }: ExplorationReport, maxLength: number): string {
  if (files.length === 0) return "Nothing in the code matches this. Try grep.";
  const parts = [
    files.map(({ path }) => path).join("\n"),
    ...notes.filter((note) => note.startsWith("Warning")),
  ];
  let room = maxLength - parts.join("\n\n").length;
  for (const [index, file] of files.entries()) {
    const share = index === files.length - 1 ? room : Math.floor(room / 2);
    const text = formatSource(file, share - 4);
    parts.push(text);
    room -= text.length + 2;
  }
  return parts.join("\n\n");
}

function formatSource({ path, windows }: ExploredFile, maxLength: number): string {
  const lines = windows.flatMap((window, index) => [
    ...(index > 0 ? ["..."] : []),
    ...window.lines,
  ]);
  const next = (shown: number) => /^\d+/.exec(lines[shown] ?? lines.at(-1) ?? "")?.[0] ?? "1";
  const describeRest = (shown: number) => `[Read ${path} from line ${next(shown)} on.]`;
  return `--- ${path}\n${fitLines(lines, maxLength - path.length - 5, describeRest)}`;
}
