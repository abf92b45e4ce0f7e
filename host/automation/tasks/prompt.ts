import type { TaskRow } from "#host/core/database/index.ts";
import { missionPersonas } from "../missions/personas.ts";
import { verdictContract } from "../missions/verdict.ts";
import { failureContract } from "./reported-failure.ts";

interface TaskRunFacts {
  /** The MCP servers that the task may use. */
  serverNames: string[];
  /** The chat holds earlier work on the same task, which was cut off or did not pass. */
  hasBegun: boolean;
}

/** Each prompt of a run has it, by which it is found again. */
export const objectiveHeading = "TASK OBJECTIVE:";

export function composeTaskPrompt(task: TaskRow, { serverNames, hasBegun }: TaskRunFacts): string {
  // The prompt of a mission's worker has its persona already.
  const persona =
    !task.missionSlug &&
    Object.values(missionPersonas).find((one) => one.archetype === task.botType);
  return [
    persona && persona.systemPrompt,
    // The user has chosen a kind of coworker, not a job: a scout may watch the weather.
    persona &&
      "The task objective below decides what you do. Of your role, use only what serves it.",
    mcpBoundary(serverNames),
    task.missionSlug && missionContract(task),
    objectiveHeading,
    task.prompt,
    hasBegun &&
      "YOU HAVE BEGUN WITH THIS BEFORE, as you see above. Find out what is done by now, and do only what is left. Never do anything twice that changes or sends something.",
    hasBegun &&
      !task.missionSlug &&
      "What has come due again since then, such as a new day's report, is not done yet. What has failed may work now: try it again.",
    !task.missionSlug && failureContract,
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
  const folder = `.morvint/missions/${slug}`;
  return `MISSION EXECUTION CONTRACT: This is mission '${slug}', milestone '${milestone}', and your bot name is '${bot}'. Every spawn_subagent call MUST pass mission_slug='${slug}' and bot_name='${bot}'. Read the consensus ledger ${folder}/consensus.md before acting; it exists, although list_files leaves it out. Save durable artifacts in ${folder}/artifacts, and finish with evidence plus a recommendation for the manager. ${verdictContract}`;
}
