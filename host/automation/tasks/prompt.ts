import type { TaskRow } from "#host/core/database/index.ts";
import { missionPersonas } from "../missions/personas.ts";

/** `serverNames` are the MCP servers that the task may use. */
export function composeTaskPrompt(task: TaskRow, serverNames: string[]): string {
  const persona = Object.values(missionPersonas).find((one) => one.archetype === task.botType);
  return [
    persona?.systemPrompt,
    mcpBoundary(serverNames),
    task.missionSlug && missionContract(task),
    "TASK OBJECTIVE:",
    task.prompt,
  ]
    .filter(Boolean)
    .join("\n\n");
}

function mcpBoundary(names: string[]): string {
  return names.length === 0
    ? "SELECTIVE MCP BOUNDARY: No MCP servers are provisioned for this task."
    : `SELECTIVE MCP BOUNDARY: You may use only these configured MCP servers for this task: ${names.join(", ")}. When delegating, pass exactly these names in mcp_servers.`;
}

function missionContract({ missionSlug: slug, missionMilestoneId, botName, title }: TaskRow) {
  const milestone = missionMilestoneId ?? "unassigned";
  const bot = botName ?? title;
  return `MISSION EXECUTION CONTRACT: This is mission '${slug}', milestone '${milestone}', and your bot name is '${bot}'. Every spawn_subagent call MUST pass mission_slug='${slug}' and bot_name='${bot}'. Read the consensus ledger before acting, save durable artifacts, and finish with evidence plus a recommendation for the manager.`;
}
