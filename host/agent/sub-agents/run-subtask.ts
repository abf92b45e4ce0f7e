/*
 * Carries one planned task from its tool set to its final result. The tools come first, because
 * both prompts depend on them: the system prompt tells whether documents can be written, and the
 * user prompt names the MCP servers that were not found. The prepared subtask then goes to
 * OpenCode when the model and the task allow it, and to the built-in loop when OpenCode was not
 * tried or gave up before acting. Whichever ran, the opening word of the report may lower the
 * status, and a report that rests on outside text is marked as such.
 */
import { relative, resolve } from "node:path";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { writeForTurn } from "#host/apps/changes/write-for-turn.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { readAiRules } from "#host/chat/prompts/index.ts";
import { KnownFiles } from "#host/chat/known-files/known-files.ts";
import type { TurnToolContext } from "#host/chat/stream/agent-tools.ts";
import { getModelClient, type ModelClient } from "#host/models/clients/model-client.ts";
import { getModelTemperature, resolveMaxOutputTokens, THINKING_ROOM } from "#host/models/limits.ts";
import { scheduleCloudSandboxSync } from "#host/runner/cloud/sync.ts";
import type { McpClients } from "../services.ts";
import { buildLocalAgentTools } from "../tool-set/build-tools.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import type { LocalAgentToolOptions } from "../tool-set/options.ts";
import type { AgentTool } from "../tool-set/tool.ts";
import { runBuiltInLoop } from "./built-in-loop.ts";
import { createCallRecorder } from "./record-calls.ts";
import { createMcpCallJudge } from "./mcp-call-judge.ts";
import { searchWhenMany } from "./mcp-tool-search.ts";
import { loadSubAgentMcpTools } from "./mcp-tools.ts";
import { shouldUseOpenCodeRuntime } from "./opencode/eligibility.ts";
import { OpenCodeRuntimeError, runOpenCodeSubtask } from "./opencode/run-session.ts";
import { buildSubAgentSystemPrompt, buildSubtaskPrompt } from "./prompts.ts";
import type { SubAgentRequest } from "./request.ts";
import {
  isEditingSubAgentRole,
  subAgentModelTier,
  type SubAgentRole,
  subAgentRoleBudgets,
} from "./roles.ts";
import { joinTexts, type Subtask, type SubtaskResult, type SubtaskTools } from "./subtask.ts";
import { readActionsOfTask } from "./task-records.ts";

const log = createLogger("agent-orchestrator");

export interface SubAgentRuntimeContext {
  turn: TurnToolContext;
  /**
   * What the sub-agent's own tools are built from, and what the call recorder is created with. MCP
   * tools are loaded apart from it.
   */
  toolbox: readonly AgentTool[];
  mcp: McpClients;
}

/** A request with what was decided about it before it runs. */
export interface SubAgentTask extends SubAgentRequest {
  taskId: string;
  role: SubAgentRole;
  /**
   * Already a whole number from 1 to 30, so the code here does not check it again.
   */
  maxSteps: number;
  /**
   * The router model for a fast role where that is allowed, otherwise the model of the turn.
   */
  model: ModelSelection;
}

/** On the external runtime where that is possible, otherwise on the built-in loop. */
export async function runSubtask(
  context: SubAgentRuntimeContext,
  task: SubAgentTask,
): Promise<SubtaskResult> {
  // Settles once the run is over, whether it returned or threw. The tools get it in their task
  // context and can tie what must not outlive the run to it.
  const { promise: ended, resolve: end } = Promise.withResolvers<void>();
  return runWithTools(context, task, await buildTools(context, task, ended)).finally(end);
}

async function runWithTools(
  { turn }: SubAgentRuntimeContext,
  task: SubAgentTask,
  offer: SubtaskTools,
): Promise<SubtaskResult> {
  const subtask = await prepareSubtask(turn, task, offer);
  // False when OpenCode does not suit the task, undefined when it failed before acting. Both lead
  // to the built-in loop, which takes the same prepared subtask.
  const external =
    shouldUseOpenCodeRuntime(subtask.model, task) && (await tryOpenCode(turn, task, subtask));
  const result = withOwnVerdict(task.role, external || (await runBuiltInLoop(subtask, offer)));
  // What a stranger has written may go on in the sub-agent's words.
  return result.hasReadOutsideText
    ? { ...result, text: markOutsideText(result.text, "a sub-agent's report on outside text") }
    : result;
}

/** A run that ends well may still have failed at its task, and says so. */
function withOwnVerdict(role: SubAgentRole, result: SubtaskResult): SubtaskResult {
  // Looks only at the start of the report, past spaces and Markdown signs, so "**FAIL:** no
  // access" counts. The word boundary keeps "FAILURE" and "PARTIALLY" out, and lower case does not
  // match.
  const verdict = /^[\s*_#]*(BLOCKED|PARTIAL|FAIL(?:ED)?)\b/.exec(result.text)?.[1];
  if (!verdict || result.status !== "complete") return result;
  // What was tested has failed, not the test.
  if (verdict.startsWith("FAIL") && (role === "tester" || role === "verifier")) return result;
  // FAIL and FAILED from the remaining roles mean the same as BLOCKED.
  const status = verdict === "PARTIAL" ? "partial" : "blocked";
  return { ...result, status, notes: "The sub-agent says that it did not finish its task." };
}

async function buildTools(
  { turn, toolbox, mcp }: SubAgentRuntimeContext,
  task: SubAgentTask,
  ended: Promise<void>,
): Promise<SubtaskTools> {
  // The tool context takes null for no limit, while the request leaves the field out.
  const { taskId, role, allowedFiles = null, toolAllowlist = null, missionSlug, botName } = task;
  const { inFolder, appId, chatId, requestId, chatMode, sender, onFilesChanged } = turn;
  const { onToolCallBegun, recordCalls } = createCallRecorder(taskId, toolbox);
  // Filled by onToolCallFailed while the tools run, and handed to the loop as the same map, so it
  // must not be copied on the way.
  const failures: SubtaskTools["failures"] = new Map();
  // Most of this is the turn's own, so consents, written tags and file changes reach the same
  // chat. KnownFiles is new, so the sub-agent does not start with what the parent has on record.
  const options: LocalAgentToolOptions = {
    inFolder,
    appId,
    chatId,
    requestId,
    knownFiles: new KnownFiles(),
    chatMode,
    sender,
    onFilesChanged,
    // The calls of a sub-agent are not in the chat's answer.
    requestToolConsent: (request) => turn.requestToolConsent({ ...request, toolCallId: undefined }),
    writeTag: turn.writeTag,
    onToolCallBegun,
    onToolCallFailed: (toolCallId, reason) => failures.set(toolCallId, reason),
    // Read anew at each call, so a consent that the user stores during the run counts from then
    // on.
    readConsents: () => readSettings().agentToolConsents,
    prompt: `${task.description}\n${task.context ?? ""}`,
    agentTaskContext: {
      taskId,
      ended,
      agentRole: role,
      allowedFiles,
      toolAllowlist,
      needsOfficeTools: task.needsOfficeTools,
      missionSlug,
      botName,
    },
  };
  const tools = recordCalls(buildLocalAgentTools(toolbox, options));
  if (!task.mcpServers?.length) return { tools, failures };

  const { settings } = turn;
  // Without a judge, no model has a say in whether an MCP call may skip the question to the user.
  const judge = settings.autoApproveSafeMcpTools ? createMcpCallJudge(turn) : undefined;
  const served = await loadSubAgentMcpTools(mcp, task.mcpServers, { role, options, judge });
  // The search needs sandbox scripts to be enabled as well as its own setting.
  const maySearch = settings.enableMcpToolSearch && settings.enableSandboxScriptExecution;
  const servedTools = recordCalls(served.tools, { ofPlugin: true });
  const offer = maySearch ? searchWhenMany(servedTools) : { tools: servedTools };
  // The merged tools must come after the spread of the offer, whose own tools would otherwise
  // replace the built-in ones. The spread keeps whatever else the search adds.
  return { ...offer, tools: { ...tools, ...offer.tools }, failures, missing: served.missing };
}

async function prepareSubtask(
  turn: TurnToolContext,
  task: SubAgentTask,
  { tools, missing = [] }: SubtaskTools,
): Promise<Subtask> {
  const { role, maxSteps, resumeFromTaskId } = task;
  const { contextBudget, outputBudget } = subAgentRoleBudgets[role];
  const economyMode = turn.settings.economyMode ?? false;
  const client = await resolveModelClient(turn, task);
  const modelLimit = await resolveMaxOutputTokens(task.model, economyMode);
  // The figure that the prompt tells the model, without the room for thinking. An executor is told
  // 16,000, or less when its model allows less.
  const answerLimit = Math.min(outputBudget, modelLimit ?? Infinity);
  // Only roles that change, design or judge code get the project's rules. An explorer, tester or
  // verifier does without them, and so does any role in a chat project.
  const followsRules =
    !turn.isChatProject &&
    (isEditingSubAgentRole(role) || role === "architect" || role === "reviewer");
  const earlierActions = resumeFromTaskId ? readResumeState(resumeFromTaskId) : [];
  // The system prompt is built inside inFolder, because it needs the path of the project and may
  // read the rules from it. The real output limit adds THINKING_ROOM to the role's budget: 16,000
  // and 8,192 make 24,192 for an executor, if the model allows that much.
  return {
    model: client.model,
    systemPrompt: await turn.inFolder(async (appPath) =>
      buildSubAgentSystemPrompt({
        role,
        appPath,
        economyMode,
        hasOfficeTools: "create_document" in tools,
        maxSteps,
        maxOutputTokens: answerLimit,
        allowedFiles: task.allowedFiles,
        aiRules: followsRules ? await readAiRules(appPath) : undefined,
      }),
    ),
    prompt: joinTexts([buildSubtaskPrompt(task, contextBudget, earlierActions), ...missing]),
    maxSteps,
    callSettings: {
      maxOutputTokens: Math.min(outputBudget + THINKING_ROOM, modelLimit ?? Infinity),
      temperature: await getModelTemperature(task.model),
      providerOptions: client.supportsCacheControl
        ? { anthropic: { cacheControl: { type: "ephemeral" } } }
        : undefined,
    },
    isChatProject: turn.isChatProject,
    abortSignal: turn.abortSignal,
    onTokensUsed: turn.onTokensUsed,
  };
}

/**
 * A record that cannot be read costs the sub-agent its knowledge of earlier actions, but does not
 * stop the run.
 */
function readResumeState(taskId: string): unknown[] {
  try {
    return readActionsOfTask(taskId);
  } catch (error) {
    log.warn(`Failed to load resume state for ${taskId}`, error);
    return [];
  }
}

async function resolveModelClient(
  { settings, selectedModel, modelClient }: TurnToolContext,
  { model, role }: SubAgentTask,
): Promise<ModelClient> {
  // The turn's client already serves the selected model, so a new one is made only for a different
  // provider or name. If that fails, the task still runs, on the turn's client.
  if (model.provider !== selectedModel.provider || model.name !== selectedModel.name) {
    try {
      return (await getModelClient(model, settings)).modelClient;
    } catch (error) {
      const tier = subAgentModelTier(role);
      log.warn(
        `Failed to resolve ${tier} model for role ${role}; falling back to the primary model`,
        error,
      );
    }
  }
  return modelClient;
}

/** Undefined when the runtime failed before it had done anything. */
async function tryOpenCode(
  turn: TurnToolContext,
  { role, allowedFiles }: SubAgentTask,
  subtask: Subtask,
): Promise<SubtaskResult | undefined> {
  try {
    // The runtime works with the path, so the folder keeps its place for as long.
    return await turn.inFolder((workspacePath) =>
      runOpenCodeSubtask({
        ...subtask,
        role,
        allowedFiles,
        workspacePath,
        // OpenCode may name files by absolute or relative path. Both become relative to the
        // project, so "/app/src/a.ts" in "/app" is recorded as "src/a.ts". The lock is held per
        // app, so that sub-agents working side by side on one app make their changes one after
        // another.
        changeFiles: (files, edit) => {
          const paths = files.map((file) => relative(workspacePath, resolve(workspacePath, file)));
          return withKeyedLock(`agent-files:${turn.appId}`, async () => {
            await writeForTurn(turn, "agent-change", paths, async () => edit());
          });
        },
        // Which files a command will touch cannot be told beforehand, so the change is recorded
        // for the whole project.
        runCommand: async (command) => {
          const place = { folder: workspacePath, record: turn.requestId };
          await recordChange(place, wholeProject, command);
        },
        // A stored "always" for this action spares the question. Otherwise the answer must be
        // exactly true, and anything else refuses the action.
        requestConsent: async ({ action, resources, message }) =>
          readSettings().agentToolConsents?.[`opencode:${action}`] === "always" ||
          (await turn.requestToolConsent({
            toolName: `opencode:${action}`,
            toolDescription: message ?? `Allow OpenCode to perform ${action}`,
            inputPreview: resources.join("\n"),
          })) === true,
      }),
    );
  } catch (error) {
    // Starting over on the other runtime could repeat what OpenCode has already done, so only an
    // error that rules this out leads to the fallback. Other errors end the task.
    if (!(error instanceof OpenCodeRuntimeError && error.safeToFallback)) throw error;
    log.warn("OpenCode failed before executing a tool; using the legacy runtime", error);
    return undefined;
  } finally {
    // OpenCode has tools of its own, which report no changes to us.
    if (isEditingSubAgentRole(role)) {
      // Also after an error, since the files changed before it stay changed.
      scheduleCloudSandboxSync({ appId: turn.appId, fullSync: true });
      turn.onFilesChanged();
    }
  }
}
