import { z } from "zod";
import type { LocalAgentToolOptions } from "./options.ts";

export interface MissionAction {
  projectPath: string;
  missionSlug: string;
  toolName: string;
  args: unknown;
}

/** Holds the risky actions of a mission's agents until the user has decided. */
export interface MissionGate {
  /** The category under which the mission's policy blocks an action, if it does. */
  blockedCategory(action: MissionAction): string | undefined;
  requestApproval(
    request: MissionAction & { requestingBot: string; summary: string },
  ): Promise<{ approved: boolean; reason?: string }>;
}

const commandSchema = z.looseObject({ command: z.string(), args: z.array(z.string()) });

/** Returns the refusal of a call that the mission does not let through, or null. */
export async function passMissionGate(
  gate: MissionGate,
  { appPath, agentTaskContext: task }: LocalAgentToolOptions,
  call: {
    /** An MCP tool has two names, and the policy may know either. */
    names: string[];
    input: unknown;
    /** Stands in the summary when the task names no bot. */
    defaultBot: string;
  },
): Promise<string | null> {
  if (!task?.missionSlug) return null;
  const args = joinCommandLine(call.input);
  for (const toolName of call.names) {
    const action = { projectPath: appPath, missionSlug: task.missionSlug, toolName, args };
    const category = gate.blockedCategory(action);
    if (!category) continue;
    const { approved, reason } = await gate.requestApproval({
      ...action,
      requestingBot: task.botName ?? task.agentRole,
      summary: `${task.botName ?? call.defaultBot} requested ${category}.`,
    });
    return approved ? null : `BLOCKED: ${reason || "The user rejected this action."}`;
  }
  return null;
}

/** The policy looks for words in a row, such as "git push", which a list of arguments hides. */
function joinCommandLine(input: unknown): unknown {
  const parsed = commandSchema.safeParse(input).data;
  if (!parsed) return input;
  const { command, args, ...rest } = parsed;
  return { command: [command, ...args].join(" "), ...rest };
}
