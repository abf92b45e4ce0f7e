import { z } from "zod";
import { defineTool } from "../tool-set/tool.ts";

const subtaskSchema = z
  .object({
    id: z.string().describe("Unique ID for this subtask"),
    goal: z.string().describe("What the sub-agent should do."),
    role: z
      .string()
      .describe("explorer, executor, tester, debugger, reviewer, architect, or verifier"),
    depends_on: z
      .array(z.string())
      .describe("IDs of subtasks that must complete before this one starts"),
    allowed_files: z.array(z.string()),
    context: z.string().describe("Relevant initial context."),
  })
  .partial();

/** Models carry these over from `spawn_subagent`; they are honored, but not advertised. */
const unlistedFields = z
  .object({ description: z.string(), tool_allowlist: z.array(z.string()), max_steps: z.number() })
  .partial();

export const planTaskGraphTool = defineTool({
  name: "plan_task_graph",
  description:
    "Submit a Directed Acyclic Graph (DAG) of subtasks to be executed by the orchestration engine. This replaces sequential step-by-step delegation. The deterministic scheduler will spawn the sub-agents in parallel where possible, resolve dependencies, and return the aggregated results. Use this for all complex workflows.",
  input: z.object({
    goal: z.string().optional(),
    subtasks: z
      .array(subtaskSchema.loose().pipe(subtaskSchema.extend(unlistedFields.shape)))
      .optional(),
  }),
  failure: () => "Error running task graph",
  run: (graph, { planTaskGraph }) => planTaskGraph?.(graph) ?? "Orchestrator not attached.",
});
