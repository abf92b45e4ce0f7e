/*
 * Hands a bounded subtask from the main agent to a sub-agent and returns its report. The model's
 * snake_case fields become the options of the turn's own spawnSubAgent, and passOnReport then
 * shortens the report or turns it into a tool failure if a status in it says "blocked".
 */
import { z } from "zod";
import { defineTool, notAvailable } from "../tool-set/tool.ts";
import { passOnReport } from "./sub-agent-report.ts";

const text = (description: string) => z.string().describe(description).optional();
const list = (description: string) => z.array(z.string()).describe(description).optional();

export const spawnSubagentTool = defineTool({
  name: "spawn_subagent",
  effect: "edits",
  runsBeside: true,
  offeredTo: ["main"],
  summary: "Delegate a bounded subtask to a sub-agent worker with its own file permissions.",
  description:
    "Delegate an isolated subtask to a sub-agent, which knows only what you tell it. Only sub-agents reach MCP servers and office tools.",
  input: z.object({
    description: z.string(),
    role: text(
      "explorer, reviewer or architect (read), executor or debugger (write), tester or verifier (check).",
    ),
    allowed_files: list("The only files and folders that it may use."),
    context: text("What it needs to know."),
    tool_allowlist: list("The only tools that it gets."),
    office: z.boolean().describe("Gives it the office tools.").optional(),
    mcp_servers: list("Names of MCP servers whose tools it gets."),
    max_steps: z.number().describe("1 to 30.").optional(),
    resume_from: text("The taskId of an earlier subtask that it goes on with."),
    mission_slug: z.string().optional(),
    bot_name: z.string().optional(),
  }),
  failure: () => "Error running sub-agent",
  lengthFactor: 2,
  async run(input, { spawnSubAgent, maxLength }) {
    // A turn may come without a way to start sub-agents; the tool then answers so and starts
    // nothing.
    if (!spawnSubAgent) return notAvailable;
    // Fields that the model left out are passed as undefined, so defaults are up to spawnSubAgent.
    const report = await spawnSubAgent({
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
    });
    // A report that is a JSON object has its long texts cut one by one, with a cap that shrinks by
    // a fifth each round (1000, 800, 640), so it stays readable as JSON.
    return passOnReport(report, maxLength);
  },
});
