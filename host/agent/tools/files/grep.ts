import { z } from "zod";
import { ripgrepSearch } from "#host/apps/text-search.ts";
import { defineTool } from "../../tool-set/tool.ts";

export const grepTool = defineTool({
  name: "grep",
  description:
    "Search project files for exact text pattern (case-insensitive). Returns paths and snippets.",
  input: z.object({
    query: z
      .string()
      .min(1)
      .refine((query) => !query.includes("\n"), "query must be a single line.")
      .describe("The exact text to search for."),
  }),
  failure: () => "Error searching",
  async run({ query }, { inFolder }) {
    const hits = await inFolder((appPath) => ripgrepSearch({ appPath, query }));
    return hits.length > 0 ? hits : `No matches for "${query}".`;
  },
});
