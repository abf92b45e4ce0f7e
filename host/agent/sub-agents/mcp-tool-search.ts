import { z } from "zod";
import { objectToolSchema } from "../tool-set/described-input.ts";
import { parseToolInput } from "../tool-set/input.ts";
import type { AgentToolSet } from "../tool-set/tool.ts";
import { previewOf, type SubtaskTools } from "./subtask.ts";

/** Beyond this, the definitions take up more than a sub-agent's whole context budget. */
const maxListedTools = 40;
const maxHits = 8;

const inputSchema = z.object({
  query: z.string().describe("The name of a tool, or words for what it should do."),
});

/** Hides a long list of MCP tools behind a search, which reveals those that it finds. */
export function searchWhenMany(tools: AgentToolSet): Pick<SubtaskTools, "tools" | "hidden"> {
  const names = Object.keys(tools);
  if (names.length <= maxListedTools) return { tools };

  const hidden = new Set(names);
  const search_mcp_tools = {
    description: `Find MCP tools. Those that are found can be called from your next step on. There are: ${names.join(", ")}.`,
    inputSchema: objectToolSchema(inputSchema),
    async execute(input: unknown) {
      const { query } = parseToolInput(inputSchema, input);
      const hits = findTools(tools, query);
      for (const { name } of hits) hidden.delete(name);
      const lines = hits.map(({ name, description }) => `- ${name}: ${previewOf(description)}`);
      return lines.join("\n") || `No MCP tools matched "${query}".`;
    },
  };
  return { tools: { search_mcp_tools, ...tools }, hidden };
}

/** A word counts more in a name than in a description; of equal matches the shortest name wins. */
function findTools(tools: AgentToolSet, query: string) {
  const words = query.toLowerCase().match(/[\p{L}\p{N}]{2,}/gu) ?? [];
  const matches = (text: string) => words.filter((word) => text.toLowerCase().includes(word));
  return Object.entries(tools)
    .map(([name, { description }]) => ({
      name,
      description,
      score: 3 * matches(name).length + matches(description).length,
    }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || a.name.length - b.name.length)
    .slice(0, maxHits);
}
