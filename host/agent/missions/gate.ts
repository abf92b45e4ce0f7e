import { z } from "zod";
import { commandLine } from "#bridge/shared/command-line.ts";
import { folderOfApp } from "#host/apps/app-records.ts";
import { findMissionWorker } from "#host/chat/records/mission-worker.ts";
import { userInputService } from "#host/chat/user-input/index.ts";
import { restoreInput } from "../tool-set/input.ts";
import type { LocalAgentToolOptions } from "../tool-set/options.ts";
import { skipped, type ToolCall } from "../tool-set/tool.ts";
import { missionHitlPolicy, requestMissionApproval } from "./approvals.ts";
import { evaluateHitlPolicy, websiteSubmission } from "./hitl-policy.ts";

const commandSchema = z.looseObject({ command: z.string(), args: z.array(z.string()) });

/** The ledger keeps what it shows, and the workers read it. */
const longestShownCall = 2000;

const missionOf = ({ chatId, agentTaskContext }: LocalAgentToolOptions) =>
  agentTaskContext?.missionSlug ? agentTaskContext : findMissionWorker(chatId);

/** Throws unless the user lets a mission's worker send this to a website. Absent where nobody wants to be asked. */
export function findSubmissionGate(
  call: ToolCall,
): ((submission: object) => Promise<void>) | undefined {
  const { missionSlug } = missionOf(call) ?? {};
  if (!missionSlug) return undefined;
  const policy = missionHitlPolicy(folderOfApp(call.appId), missionSlug);
  if (!evaluateHitlPolicy(websiteSubmission, {}, policy)) return undefined;
  return async (submission) => {
    const { refusal, isApproved } = await passMissionGate(call, {
      names: [websiteSubmission],
      input: submission,
      defaultBot: "Mission worker",
      abortSignal: call.abortSignal,
    });
    if (refusal) throw skipped(refusal);
    const description = "Send all of this from a website.";
    if (isApproved === false) await call.ask({ description, shown: submission, evenAlways: true });
  };
}

interface GateAnswer {
  refusal?: string;
  /**
   * The user lets the call run: whether he has seen all of it. If not, the tool's own question shows it, also to one
   * who always allows the tool.
   */
  isApproved?: boolean;
}

/** Holds a risky call of a mission's worker, or of its sub-agents, until the user has decided. */
export async function passMissionGate(
  options: LocalAgentToolOptions,
  call: {
    /** An MCP tool has two names, and the policy may know either. */
    names: string[];
    input: unknown;
    /** Stands in the summary when the task names no bot. */
    defaultBot: string;
    /** It sends nothing, whatever its input mentions, such as a file named webhook.ts. */
    staysInProject?: boolean;
    abortSignal: AbortSignal | undefined;
  },
): Promise<GateAnswer> {
  const { appId, chatId, agentTaskContext } = options;
  const { missionSlug, botName } = missionOf(options) ?? {};
  if (!missionSlug) return {};
  const projectFolder = () => folderOfApp(appId);
  const policy = {
    ...missionHitlPolicy(projectFolder(), missionSlug),
    ...(call.staysInProject && { blockExternalCommunication: false }),
  };
  // Not as one line: there, a script and what it quotes would all be one value.
  const input = restoreInput(call.input);
  for (const toolName of call.names) {
    const category = evaluateHitlPolicy(toolName, input, policy);
    if (!category) continue;
    const args = joinCommandLine(call.input);
    const command = `${toolName}(${JSON.stringify(args ?? {})})`;
    const isWhole = command.length <= longestShownCall;
    const answered = new AbortController();
    const answer = await requestMissionApproval(
      {
        projectFolder,
        missionSlug,
        requestingBot: botName ?? agentTaskContext?.agentRole ?? call.defaultBot,
        toolName,
        command: isWhole ? command : `${command.slice(0, longestShownCall)} …`,
        category,
        summary: `${botName ?? call.defaultBot} requested ${category}.`,
      },
      call.abortSignal,
      // The chat asks, too: it stands still until then.
      (approval) => {
        const held = { chatId, projectId: appId, missionSlug, approval };
        const request = { kind: "mission-approval", classifier: "none", ...held } as const;
        void userInputService.park(userInputService.request(request), answered.signal);
      },
    ).finally(() => answered.abort());
    if (!answer.approved) return { refusal: `BLOCKED: ${answer.reason}` };
    return { isApproved: isWhole };
  }
  return {};
}

/** The user is asked about one command line, not about a program and a list. */
function joinCommandLine(input: unknown): unknown {
  const parsed = commandSchema.safeParse(restoreInput(input)).data;
  if (!parsed) return input;
  const { command, args, ...rest } = parsed;
  return { command: [command, ...(args.length > 0 ? [commandLine(args)] : [])].join(" "), ...rest };
}
