import { eq, inArray, or } from "drizzle-orm";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { lacksProject } from "#bridge/contracts/task.ts";
import { endsWithCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { readInterruption, saysAnything } from "#bridge/shared/chat-turns/interruption.ts";
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { findApp } from "#host/apps/app-records.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  dispatchScheduledTaskTurn,
  findLastTurnCompletion,
  waitForChatActorIdle,
} from "#host/chat/turns/dispatch.ts";
import { streamsOfChat } from "#host/chat/turns/running-streams.ts";
import { findLastAnswer } from "#host/chat/records/last-answer.ts";
import { loadChat, updateChatRow } from "#host/chat/records/load-chat.ts";
import { messagesOf } from "#host/chat/records/load-messages.ts";
import { userInputService } from "#host/chat/user-input/index.ts";
import { db, mcpServers, type TaskRow, tasks } from "#host/core/database/index.ts";
import { createRunChat, deleteUnusedRunChat, waitForAnswer } from "../run-chat.ts";
import { composeTaskPrompt, objectiveHeading } from "./prompt.ts";
import {
  findTask,
  findTaskChat,
  loadTask,
  noteTaskChat,
  updateTask,
  updateTaskIfExists,
} from "./records.ts";
import { findReportedFailure } from "./reported-failure.ts";

const log = createLogger("task_scheduler");

const maxSummaryLength = 500;
/** In one chat, while none comes to its end. */
const maxTries = 12;
/** Each try that a power cut or a lost connection has ended adds two messages to those before. */
const amongAllTries = { amongLast: 1_000 };
const acceptedSummary = "Bot mission accepted by the agent runtime.";

export interface TaskRun {
  chatId: number;
  appId: number;
  summary: string;
  /** Only of a run that was waited for. */
  answer?: string;
  /** The tools that the user did not let run, or not in time. */
  refusedTools: string[];
}

/** The chats in which a task's own turn runs. */
export const openRuns = new Set<number>();

/** A run may take longer than its interval. The next one waits, or both would do the same work. */
export const isAtWork = ({ lastStatus, lastChatId }: TaskRow): boolean =>
  lastStatus === "running" || (lastChatId !== null && streamsOfChat(lastChatId).length > 0);

/** For whoever wants a run at once. He may not have seen that there is one. */
export async function runTaskNow(taskId: number): Promise<TaskRun> {
  const task = loadTask(taskId);
  if (isAtWork(task))
    throw new VelkrinStudioError("This task is at work already.", ErrorKind.Conflict);
  if (lacksProject(task))
    throw new VelkrinStudioError(
      `${task.lastResultSummary} The user first has to choose another in its settings.`,
      ErrorKind.Precondition,
    );
  return runTask(taskId);
}

interface RunOptions {
  waitForCompletion?: boolean;
  signal?: AbortSignal;
  /** What to ask after a waited turn, if its answer lacks something. */
  followUp?(answer: string): string | undefined;
}

/**
 * One agent turn, in a new chat unless it goes on with earlier work. A run that nobody waits for is
 * completed when its turn is accepted, and becomes failed if the turn then fails.
 */
export async function runTask(taskId: number, options: RunOptions = {}): Promise<TaskRun> {
  const { waitForCompletion = false, signal } = options;
  signal?.throwIfAborted();
  const task = loadTask(taskId);
  const appId = task.projectId ?? ensureDefaultChatProject().id;
  if (!findApp(appId)) throw new VelkrinStudioError("Task project not found", ErrorKind.NotFound);
  updateTask(taskId, { lastStatus: "running", lastResultSummary: null });
  try {
    const chatId = await startTurn(task, appId, signal);
    const end = waitForCompletion
      ? await waitForRun(task, { chatId, appId }, options)
      : { summary: acceptedSummary, refusedTools: [] };
    updateTaskIfExists(taskId, {
      lastStatus: "completed",
      lastResultSummary: end.summary,
      lastRunAt: new Date(),
      lastChatId: chatId,
    });
    if (!waitForCompletion) {
      recordLateFailure(taskId, chatId).catch((error: unknown) =>
        log.error(`Could not record the failure of task ${taskId}:`, error),
      );
    }
    return { chatId, appId, ...end };
  } catch (error) {
    recordFailure(taskId, error);
    throw error;
  }
}

async function waitForRun(
  task: TaskRow,
  { chatId, appId }: { chatId: number; appId: number },
  { signal, followUp }: RunOptions,
): Promise<Pick<TaskRun, "summary" | "answer" | "refusedTools">> {
  const { refusedTools, stopListening } = followRefusals(chatId);
  // A mission shows the consents that wait in this chat.
  publishInvalidations([{ family: "missions" }]);
  try {
    let { text: answer } = await waitForAnswer(chatId, signal);
    const summary = summarize(answer);
    const question = followUp?.(answer);
    if (question) {
      await submitPrompt(task, { chatId, appId, prompt: question });
      answer = (await waitForAnswer(chatId, signal)).text;
    }
    return { summary, answer, refusedTools };
  } finally {
    openRuns.delete(chatId);
    stopListening();
  }
}

/**
 * A model that may not open one page finds another, and what it finds worth reusing it saves unasked. It
 * changes a skill that exists because the task wants that.
 */
const dispensable = new Set(["web_fetch", "web_crawl", "create_skill"]);

function followRefusals(chatId: number) {
  const refusedTools: string[] = [];
  const stopListening = userInputService.onConsentRefused((consent) => {
    const { toolName } = consent;
    if (consent.chatId === chatId && !dispensable.has(toolName)) refusedTools.push(toolName);
  });
  return { refusedTools, stopListening };
}

/** For the user, who may have slept when he was asked. */
export const describeRefusals = (tools: string[]): string =>
  `${[...new Set(tools)].join(", ")} was declined, or not allowed in time`;

/** `lastRunAt` stays: a turn that fails is not paid for again at every pass of the scheduler. */
async function recordLateFailure(taskId: number, chatId: number): Promise<void> {
  const { refusedTools, stopListening } = followRefusals(chatId);
  try {
    await waitForAnswer(chatId);
    if (refusedTools.length > 0) throw new Error(`${describeRefusals(refusedTools)}.`);
    const failure = findReportedFailure(findRunAnswer(chatId) ?? "");
    if (failure !== undefined) throw new Error(failure);
  } catch (error) {
    if (findTask(taskId)?.lastChatId === chatId) recordFailure(taskId, error);
  } finally {
    stopListening();
    openRuns.delete(chatId);
  }
}

/** To be called at the start: a host that was killed has not recorded how its runs ended. */
export function recordInterruptedRuns(): void {
  const { lastStatus, lastResultSummary } = tasks;
  const isOpen = or(eq(lastStatus, "running"), eq(lastResultSummary, acceptedSummary));
  for (const task of db.select().from(tasks).where(isOpen).all())
    if (task.lastStatus === "running" || wasInterrupted(task))
      recordFailure(task.id, "Morvint Studio ended in the middle of this run.");
}

function wasInterrupted({ lastChatId }: TaskRow): boolean {
  const answer = lastChatId === null ? undefined : findRunAnswer(lastChatId);
  return answer !== undefined && readInterruption(answer) !== undefined;
}

const isRunPrompt = ({ role, content }: ChatMessage) =>
  role === "user" && content.includes(objectiveHeading);

/**
 * The next try takes the place of such a one. Else the model would read the objective once for each hour without a
 * network, and also as it was before the user has corrected it, and carry out all of them.
 */
function endsWithUnansweredTry(chatId: number): boolean {
  const said = messagesOf(chatId);
  const [prompt, answer] = said.slice(said.findLastIndex(({ role }) => role === "user"));
  return prompt !== undefined && isRunPrompt(prompt) && !saysAnything(answer?.content ?? "");
}

/** Of the newest run in the chat, which may hold earlier ones, and what the user has said since. */
function findRunAnswer(chatId: number): string | undefined {
  const said = messagesOf(chatId);
  const next = said[said.findLastIndex(isRunPrompt) + 1];
  return next?.role === "assistant" ? next.content : undefined;
}

function recordFailure(taskId: number, error: unknown): void {
  updateTaskIfExists(taskId, { lastStatus: "failed", lastResultSummary: errorMessage(error) });
}

/**
 * The chat of a run that has not done all of its work, where the next one goes on. In a new chat it
 * would not know what that one has sent or changed, and do it again.
 */
export function findBrokenRun({ lastChatId, lastStatus }: TaskRow) {
  if (lastChatId === null || lastStatus !== "failed") return undefined;
  const answer = findRunAnswer(lastChatId);
  const wasCut = answer !== undefined && readInterruption(answer) !== undefined;
  const isWhole =
    answer !== undefined &&
    !wasCut &&
    !endsWithCancellationMarker(answer) &&
    findReportedFailure(answer) === undefined;
  if (isWhole) return undefined;
  const tries = messagesOf(lastChatId).filter(({ role }) => role === "user").length;
  if (tries === 0 || tries >= maxTries) return undefined;
  return { chatId: lastChatId, hasReachedModel: saysAnything(answer ?? ""), wasCut, tries };
}

async function startTurn(task: TaskRow, appId: number, signal?: AbortSignal): Promise<number> {
  const { botType, title, modelSelection } = task;
  // The work of a mission is done once: whoever takes it up must see what was done before.
  const lastTry = task.missionSlug ? findTaskChat(task.id) : findBrokenRun(task)?.chatId;
  // The user may have given the task another project or model since, so that it works at last.
  const chatId =
    lastTry !== undefined && loadChat(lastTry).appId === appId
      ? lastTry
      : await createRunChat({
          appId,
          title: `[${botType.toUpperCase()}] ${title}`,
          initialChatMode: "local-agent",
        });
  try {
    // For a worker of a mission, the user can choose another model only in its chat.
    if (!task.missionSlug || chatId !== lastTry) updateChatRow(chatId, { modelSelection });
    // The user may be asking the worker something there. In the chat's queue the run could not be stopped.
    await waitForChatActorIdle(chatId, { signal });
    // Meanwhile, he may have corrected or deleted the task.
    const present = loadTask(task.id);
    const prompt = composeTaskPrompt(present, {
      serverNames: listServerNames(present.mcpServerIds ?? []),
      hasBegun: findLastAnswer(chatId, amongAllTries) !== undefined,
    });
    // The tools of the turn ask for both.
    noteTaskChat(task.id, chatId);
    openRuns.add(chatId);
    await submitPrompt(task, { chatId, appId, prompt, redo: endsWithUnansweredTry(chatId) });
  } catch (error) {
    openRuns.delete(chatId);
    await deleteUnusedRunChat(chatId).catch((failure: unknown) =>
      log.warn(`Could not delete the unused chat ${chatId}:`, failure),
    );
    throw error;
  }
  return chatId;
}

async function submitPrompt(
  task: TaskRow,
  turn: { chatId: number; appId: number; prompt: string; redo?: boolean },
): Promise<void> {
  const admission = await dispatchScheduledTaskTurn({
    ...turn,
    requestedChatMode: "local-agent",
    // Nobody is there to switch it on, and the user's own task may be about the cards.
    includePlannerTasks: !task.missionSlug,
  });
  if (admission === "accepted") return;
  const reason = findLastTurnCompletion(turn.chatId)?.error;
  throw new VelkrinStudioError(reason ?? "Scheduled task turn was rejected", ErrorKind.Conflict);
}

function listServerNames(ids: number[]): string[] {
  const servers = db.select().from(mcpServers).where(inArray(mcpServers.id, ids)).all();
  return servers.map(({ name }) => name);
}

function summarize(answer: string): string {
  return answer.slice(0, maxSummaryLength) || "Agent turn completed without a textual summary.";
}
