import { z } from "zod";
import { defineTool, notAvailable } from "../tool-set/tool.ts";

const text = (description: string) => z.string().describe(description).optional();
const list = (description: string) => z.array(z.string()).describe(description).optional();

export const spawnSubagentTool = defineTool({
  name: "spawn_subagent",
  description:
    "Delegate an isolated subtask to a sub-agent worker. Returns a JSON envelope: { status: 'complete|partial|blocked', outputs: { result }, notes }. Use the status to conditionally handle retries or escalations. Assign a role (explorer=read-only, executor=read/write, tester=tests/sandbox) to scope its tools. Sub-agents have exclusive access to heavy execution tools and MCP servers — pass `mcp_servers` to load a specific server's tools (see list_mcp_servers).",
  input: z.object({
    description: z.string().describe("What the sub-agent should do."),
    role: text("explorer, executor, tester, debugger, reviewer, architect, or verifier."),
    allowed_files: list("Files/directories this sub-agent may access; null means unrestricted."),
    context: text("Relevant context for the sub-agent."),
    tool_allowlist: list("Built-in tool names to restrict this sub-agent to."),
    office: z
      .boolean()
      .describe("Give it the tools that create and edit Word, Excel and PowerPoint files.")
      .optional(),
    mcp_servers: list("MCP server names to load for this sub-agent (see list_mcp_servers)."),
    max_steps: z.number().describe("Max reasoning steps (1-30).").optional(),
    resume_from: text(
      "A prior sub-task id to resume from. Injects that sub-task's action history so this run continues instead of restarting (do not repeat those actions).",
    ),
    mission_slug: text("Mission slug whose consensus ledger owns this worker action."),
    bot_name: text("Worker persona name shown in approval requests and the ledger."),
  }),
  failure: () => "Error running sub-agent",
  run: (input, { spawnSubAgent }) =>
    spawnSubAgent?.({
      description: input.description,
      role: input.role,
      allowedFiles: input.allowed_files,
      context: input.context,
      toolAllowlist: input.tool_allowlist,
      needsOfficeTools: input.office,
      mcpServers: input.mcp_servers,
      maxSteps: input.max_steps,
      resumeFromTaskId: input.resume_from,
      missionSlug: input.mission_slug,
      botName: input.bot_name,
    }) ?? notAvailable,
});
