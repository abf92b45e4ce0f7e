import { z } from "zod";
import { defineTool } from "../tool-set/tool.ts";
import { passOnReport } from "./sub-agent-report.ts";

const subtaskSchema = z
  .object({
    id: z.string(),
    goal: z.string(),
    role: z.string().describe("As for spawn_subagent."),
    depends_on: z.array(z.string()),
    allowed_files: z.array(z.string()),
    context: z.string(),
  })
  .partial();

/** Models carry these over from `spawn_subagent`; they are honored, but not advertised. */
const unlistedFields = z
  .object({ description: z.string(), tool_allowlist: z.array(z.string()), max_steps: z.number() })
  .partial();

export const planTaskGraphTool = defineTool({
  name: "plan_task_graph",
  effect: "edits",
  runsBeside: true,
  offeredTo: ["main"],
  summary: "Submit a DAG of subtasks for the orchestration engine to run in parallel.",
  description:
    "Give several subtasks to sub-agents at once. Those that do not depend on each other run in parallel; returns all results.",
  input: z.object({
    goal: z.string().optional(),
    subtasks: z
      .array(subtaskSchema.loose().pipe(subtaskSchema.extend(unlistedFields.shape)))
      .optional(),
  }),
  failure: () => "Error running task graph",
  lengthFactor: 4,
  async run(graph, { planTaskGraph, maxLength }) {
    if (!planTaskGraph) return "Orchestrator not attached.";
    return passOnReport(await planTaskGraph(graph), maxLength);
  },
});
