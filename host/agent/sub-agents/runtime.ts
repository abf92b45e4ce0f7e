/*
 * Plans, runs and records the sub-agents of a turn. A request becomes a task with a role, a step
 * limit and a model; the task is entered in the records, answered from the cache or run under the
 * semaphore, and closed in the records again. The cache and the semaphore belong to the module and
 * so are shared by all turns, while each runtime keeps only its context. An error of the run does
 * not reach the caller but becomes a blocked report.
 */
import { randomUUID } from "node:crypto";
import { clamp } from "#bridge/shared/clamp.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { mapTexts } from "#host/base/map-texts.ts";
import { readCallsOfSubAgent } from "#host/chat/history/sub-agent-calls.ts";
import { findMissionWorker } from "#host/chat/records/mission-worker.ts";
import { Semaphore } from "#host/base/semaphore.ts";
import { estimateModelCostUsd } from "./model-prices.ts";
import type { SubAgentRequest } from "./request.ts";
import { subAgentResultCache } from "./result-cache.ts";
import {
  isEditingSubAgentRole,
  subAgentModelTier,
  subAgentRoleBudgets,
  toSubAgentRole,
} from "./roles.ts";
import { routerModelOf } from "./router-model.ts";
import { runSubtask, type SubAgentRuntimeContext, type SubAgentTask } from "./run-subtask.ts";
import { maxKeptActions, previewOf, type SubtaskResult } from "./subtask.ts";
import { runTaskGraph, type TaskGraph } from "./task-graph.ts";
import { recordTaskEnd, recordTaskStart } from "./task-records.ts";

const defaultConcurrency = 3;
/**
 * Holds whatever the request asks for.
 */
const maxStepLimit = 30;

/** Bounds the running sub-agents of all chats together. */
const subAgentSemaphore = new Semaphore(readConcurrency());

/**
 * Unset or "abc" gives 3, while "0" and "-2" give 1, since with no place at all every task would
 * wait for good. It is read once, when the module loads.
 */
function readConcurrency(): number {
  const wanted = Number.parseInt(process.env.VELKRIN_STUDIO_AGENT_CONCURRENCY ?? "", 10);
  return Number.isFinite(wanted) ? Math.max(1, wanted) : defaultConcurrency;
}

/** The sub-agents of one turn. Both functions return JSON, which the parent model reads. */
export function createSubAgentRuntime(context: SubAgentRuntimeContext) {
  const spawnSubAgent = (request: SubAgentRequest) => runTask(context, planTask(context, request));
  // A graph starts each subtask through the same function, so budgets, cache and concurrency hold
  // there too.
  return { spawnSubAgent, planTaskGraph: (graph: TaskGraph) => runTaskGraph(graph, spawnSubAgent) };
}

function planTask({ turn }: SubAgentRuntimeContext, request: SubAgentRequest): SubAgentTask {
  const role = toSubAgentRole(request.role);
  const steps = request.maxSteps ?? subAgentRoleBudgets[role].executionBudget;
  // The model is told to pass both, and may forget it.
  const worker = findMissionWorker(turn.chatId);
  // Undefined also when the router model may not read this chat, and then a fast role runs on the
  // selected model.
  const fastModel = subAgentModelTier(role) === "fast" ? routerModelOf(turn) : undefined;
  // What follows the spread overrides the request. The mission of the worker record wins over the
  // one asked for, but a bot name in the request wins over the record. Steps of 0 become 1, 2.7
  // become 2 and 100 become 30.
  return {
    ...request,
    missionSlug: worker?.missionSlug ?? request.missionSlug,
    botName: request.botName ?? worker?.botName ?? undefined,
    taskId: `agent-task:${randomUUID()}`,
    role,
    maxSteps: clamp(Math.floor(steps), 1, maxStepLimit),
    model: fastModel ?? turn.selectedModel,
  };
}

async function runTask(context: SubAgentRuntimeContext, task: SubAgentTask): Promise<string> {
  const { appId, chatId, requestId, abortSignal } = context.turn;
  const { taskId, role, description, allowedFiles, mcpServers, resumeFromTaskId } = task;
  const budget = { ...subAgentRoleBudgets[role], executionBudget: task.maxSteps };
  // Comes before the cache and the semaphore, so tasks that are answered from the cache or still
  // wait for a place are listed too.
  recordTaskStart(
    { id: taskId, chatId, requestId, description, role, allowedFiles, ...budget },
    { role, description, resumeFromTaskId, ...modelOf(task) },
  );

  // What a plugin tells, such as whether a reply has come, changes without the app.
  const isCacheable =
    subAgentModelTier(role) === "fast" && !mcpServers?.length && !resumeFromTaskId;
  // The step limit is not part of the key: the same question with another limit finds the same
  // result.
  const cacheKey = subAgentResultCache.keyOf(appId, role, description, task.context);
  const cached = isCacheable && subAgentResultCache.get(cacheKey);
  if (cached) return finishFromCache(task, cached);

  try {
    // The signal is passed here as well, so that a cancel also reaches a task that still waits for
    // its place.
    const result = await subAgentSemaphore.run(() => runSubtask(context, task), abortSignal);
    const envelope = finish(task, result);
    // A partial or blocked result is not kept, so asking again starts a new run.
    if (isCacheable && result.status === "complete") subAgentResultCache.set(cacheKey, envelope);
    return envelope;
  } catch (error) {
    return finishBlocked(task, errorMessage(error));
  } finally {
    // Also through MCP tools, which report no changes.
    if (isEditingSubAgentRole(role)) subAgentResultCache.invalidateApp(appId);
  }
}

function modelOf({ model, role }: SubAgentTask) {
  return { model: model.name, tier: subAgentModelTier(role) };
}

function finish(task: SubAgentTask, result: SubtaskResult): string {
  const { taskId, role } = task;
  const { status, notes, inputTokens, outputTokens } = result;
  // The inputs of calls hold whole files, which whoever goes on with the work can read.
  const actionsTaken = mapTexts(result.actionsTaken, (text) => previewOf(text));
  const costUsd = estimateModelCostUsd(task.model.name, inputTokens, outputTokens);
  const figures = { inputTokens, outputTokens, costUsd };
  const outputs = { result: result.text };
  // The records say "completed" where the report says "complete"; the other statuses are the same
  // in both.
  recordTaskEnd(taskId, status === "complete" ? "completed" : status, {
    artifact: { status, role, ...modelOf(task), ...figures, outputs, notes, actionsTaken },
    event: figures,
  });
  const envelope = { taskId, status, outputs, notes, ...modelOf(task), ...figures };
  // A complete result speaks for itself. In the other cases the parent needs the actions to decide
  // how to go on.
  return JSON.stringify(status === "complete" ? envelope : { ...envelope, actionsTaken });
}

/**
 * The parent gets the earlier envelope unchanged, with the task id and figures of the run that
 * made it. The new task's record shows zero tokens and no cost, so nothing is counted twice.
 */
function finishFromCache(task: SubAgentTask, envelope: string): string {
  recordTaskEnd(task.taskId, "completed", {
    artifact: {
      status: "complete",
      cached: true,
      role: task.role,
      ...modelOf(task),
      inputTokens: 0,
      outputTokens: 0,
      costUsd: 0,
      outputs: { result: envelope },
      notes: "Served from the result cache (no model call).",
    },
    event: { cached: true },
  });
  return envelope;
}

function finishBlocked(task: SubAgentTask, error: string): string {
  const failure = { outputs: { error }, notes: "Sub-agent crashed or errored." };
  // An error leaves no result to take the actions from, so they are read from the recorded calls,
  // of which the latest are kept.
  const actionsTaken = readCallsOfSubAgent(task.taskId).slice(-maxKeptActions);
  recordTaskEnd(task.taskId, "blocked", {
    artifact: { status: "blocked", role: task.role, ...modelOf(task), ...failure },
    event: { error },
  });
  // The task id is added only together with actions, since without them there is nothing to resume
  // from.
  const report = { status: "blocked", ...failure, ...modelOf(task) };
  // Whoever tries again must not repeat them.
  return JSON.stringify(
    actionsTaken.length > 0 ? { taskId: task.taskId, ...report, actionsTaken } : report,
  );
}
