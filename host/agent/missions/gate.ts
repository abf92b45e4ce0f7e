import { z } from "zod";
import { folderOfApp } from "#host/apps/app-records.ts";
import { restoreInput } from "../tool-set/input.ts";
import type { LocalAgentToolOptions } from "../tool-set/options.ts";
import { missionHitlPolicy, requestMissionApproval } from "./approvals.ts";
import { evaluateHitlPolicy } from "./hitl-policy.ts";

const commandSchema = z.looseObject({ command: z.string(), args: z.array(z.string()) });

/** Holds a risky call of a mission's sub-agent until the user has decided. Returns a refusal, or null. */
export async function passMissionGate(
  { appId, agentTaskContext: task }: LocalAgentToolOptions,
  call: {
    /** An MCP tool has two names, and the policy may know either. */
    names: string[];
    input: unknown;
    /** Stands in the summary when the task names no bot. */
    defaultBot: string;
    abortSignal: AbortSignal | undefined;
  },
): Promise<string | null> {
  if (!task?.missionSlug) return null;
  const projectFolder = () => folderOfApp(appId);
  const policy = missionHitlPolicy(projectFolder(), task.missionSlug);
  const args = joinCommandLine(call.input);
  for (const toolName of call.names) {
    const category = evaluateHitlPolicy(toolName, args, policy);
    if (!category) continue;
    const answer = await requestMissionApproval(
      {
        projectFolder,
        missionSlug: task.missionSlug,
        requestingBot: task.botName ?? task.agentRole,
        toolName,
        args,
        category,
        summary: `${task.botName ?? call.defaultBot} requested ${category}.`,
      },
      call.abortSignal,
    );
    return answer.approved ? null : `BLOCKED: ${answer.reason}`;
  }
  return null;
}

/** The user is asked about one command line, not about a program and a list. */
function joinCommandLine(input: unknown): unknown {
  const parsed = commandSchema.safeParse(restoreInput(input)).data;
  if (!parsed) return input;
  const { command, args, ...rest } = parsed;
  return { command: [command, ...args].join(" "), ...rest };
}
