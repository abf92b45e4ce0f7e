import { z } from "zod";
import { codeExplorer } from "../../code-explorer/code-explorer.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const exploreCodeTool = defineTool({
  name: "explore_code",
  description:
    "Investigate codebase for intent (explain, locate, edit, debug) to find relevant files.",
  input: z.object({
    query: z.string().describe("What to find, in the words that the code is likely to use."),
    intent: z.string().describe("One of: explain, locate, edit, debug.").optional(),
  }),
  failure: () => "Error exploring code",
  async run({ query }, { inFolder }) {
    const report = await inFolder((appPath) =>
      codeExplorer.requestCodeExploration({ appPath, query }),
    );
    // Most reports exceed the output cap, which cuts out the files in the middle.
    return { paths: report.files.map(({ path }) => path), ...report };
  },
});
