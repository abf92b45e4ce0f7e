// Turns that the host itself starts. They go through the chat's actor like those of a window.
import { randomUUID } from "node:crypto";
import type { ChatResponseChunk } from "#bridge/contracts/chat-stream.ts";
import {
  chatActorKey,
  type ChatStreamState,
  chatStreamWindowMachine,
  type ChatTurnCompletion,
  isChatIdle,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { withoutAppMentions } from "#bridge/shared/outside-text.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import type { LocalActor } from "#host/machines/local-actor.ts";
import { mainActorHost } from "#host/machines/main-actor-host.ts";
import type { DueFollowUp } from "../user-input/service.ts";
import { assertChatAvailable } from "./holds.ts";
import { getTurnAcceptance, readTurnQueue, resumeQueue, sealChatTurn } from "./turn-records.ts";
import { type ChatStreamTypes, isCancellable } from "./transition.ts";
import { turnChunkListeners } from "./turn-listeners.ts";

export type TurnAdmission = "accepted" | "rejected";

type HostTurnFields = Omit<ChatTurnIntent, "schemaVersion" | "payloadHash">;

const machineId = chatStreamWindowMachine.id;

/** Returns whether it cancelled a turn. A queued turn may start right afterwards. */
export async function waitForChatActorIdle(
  chatId: number,
  { cancelActive = false, signal }: { cancelActive?: boolean; signal?: AbortSignal } = {},
): Promise<boolean> {
  signal?.throwIfAborted();
  const actor = mainActorHost.peek<ChatStreamTypes>(machineId, chatActorKey(chatId));
  if (!actor) return false;
  const state = actor.getSnapshot();
  const cancelled = cancelActive && isCancellable(state) ? state.active : null;
  const idle = watch(actor, (next) => isChatIdle(next) || undefined, signal);
  if (cancelled) actor.send({ type: "CANCEL", invocationRef: cancelled.invocationRef });
  await idle;
  return cancelled !== null;
}

/** The prompts that wait for the running turn go on when the user says so. */
export function pauseWaitingPrompts(chatId: number): void {
  const actor = mainActorHost.peek<ChatStreamTypes>(machineId, chatActorKey(chatId));
  const { queue = [], queuePaused, queueRevision = 0 } = actor?.getSnapshot() ?? {};
  if (queue.length === 0 || queuePaused) return;
  const mutationId = randomUUID();
  actor?.send({ type: "PAUSE_QUEUE", mutationId, expectedQueueRevision: queueRevision });
}

/** To be called once the user has approved or rejected what an answer proposes: the queue waits for that. */
export function endWaitForDecision(chatId: number): void {
  resumeQueue(chatId, "answer");
  const actor = mainActorHost.peek<ChatStreamTypes>(machineId, chatActorKey(chatId));
  actor?.send({ type: "QUEUE_MUTATED", ...readTurnQueue(chatId) });
}

/** How the chat's last turn ended; nothing once the chat is deleted. */
export function findLastTurnCompletion(chatId: number): ChatTurnCompletion | undefined {
  const actor = mainActorHost.peek<ChatStreamTypes>(machineId, chatActorKey(chatId));
  return actor?.getSnapshot().lastCompletion ?? undefined;
}

/** To be called once the chat's last turn is taken back, and with it the reason of its error. */
export function forgetTurnError(chatId: number): void {
  const actor = mainActorHost.peek<ChatStreamTypes>(machineId, chatActorKey(chatId));
  actor?.send({ type: "TURN_UNDONE" });
}

/** Resolves when the turn's user message is stored or will never be; a queued turn takes long. */
async function dispatchChatIntentAndWait(
  intent: ChatTurnIntent,
  signal?: AbortSignal,
): Promise<TurnAdmission> {
  const { chatId, intentId } = intent;
  signal?.throwIfAborted();
  assertChatAvailable(chatId);
  const actor = mainActorHost.ensureById<ChatStreamTypes>(machineId, chatActorKey(chatId));
  const admission = watch(
    actor,
    ({ lastAcceptance, lastCompletion }): TurnAdmission | undefined => {
      const recorded = getTurnAcceptance(intentId);
      if (recorded === "message-accepted") return "accepted";
      const isRefused =
        lastAcceptance?.intentId === intentId && lastAcceptance.acceptance === "rejected";
      const isOver = recorded === "rejected" || lastCompletion?.intentId === intentId;
      return isRefused || isOver ? "rejected" : undefined;
    },
    signal,
  );
  actor.send({ type: "SUBMIT", intent });
  return (await admission) ?? "rejected";
}

/**
 * Runs a turn once the chat is idle, and returns how it ended. It waits outside the chat's queue,
 * which after a failure or a pause stands still until somebody at a window resumes it.
 */
export async function runHostTurn(
  turn: HostTurnFields,
  onChunk: (chunk: ChatResponseChunk) => void,
): Promise<Pick<ChatTurnCompletion, "outcome" | "error">> {
  const { chatId, intentId } = turn;
  const actor = mainActorHost.ensureById<ChatStreamTypes>(machineId, chatActorKey(chatId));
  while (!isChatIdle(actor.getSnapshot()) && !actor.isDisposing())
    await watch(actor, (state) => isChatIdle(state) || undefined);
  assertChatAvailable(chatId);

  turnChunkListeners.set(intentId, onChunk);
  try {
    const ended = watch(actor, ({ lastCompletion }) =>
      lastCompletion?.intentId === intentId ? lastCompletion : undefined,
    );
    actor.send({ type: "SUBMIT", intent: hostTurn(intentId, turn) });
    return (await ended) ?? { outcome: "cancelled" };
  } finally {
    turnChunkListeners.delete(intentId);
  }
}

/** A model may have written the task, and nobody reads it before it runs. */
export function dispatchScheduledTaskTurn(turn: {
  chatId: number;
  appId: number;
  prompt: string;
  requestedChatMode: ChatMode | null;
  includePlannerTasks?: boolean;
  redo?: boolean;
}): Promise<TurnAdmission> {
  const prompt = withoutAppMentions(turn.prompt);
  return dispatchChatIntentAndWait(
    hostTurn(`${randomUUID()}${unattendedSuffix}`, { ...turn, prompt, intentId: randomUUID() }),
  );
}

const unattendedSuffix = ":scheduled";

/** Whether the chat's running turn is such a one: the user did not ask for it just now, and may be busy. */
export function isUnattended(chatId: number): boolean {
  const actor = mainActorHost.peek<ChatStreamTypes>(machineId, chatActorKey(chatId));
  const turn = actor?.getSnapshot().active?.invocationRef;
  return turn?.operationId.endsWith(unattendedSuffix) ?? false;
}

/** The ids derive from the hand-off, so that repeating this starts no second turn. */
export async function dispatchPlanImplementationTurn(request: {
  handoffId: string;
  targetChatId: number;
  appId: number;
  planSlug: string;
  originWindowSessionId?: string;
  signal: AbortSignal;
}): Promise<void> {
  const { handoffId, targetChatId, appId, planSlug, originWindowSessionId, signal } = request;
  const intent = hostTurn(`${handoffId}:stream`, {
    intentId: `${handoffId}:implementation`,
    chatId: targetChatId,
    appId,
    prompt: `/implement-plan=${planSlug}`,
    requestedChatMode: "local-agent",
    owner: { kind: "plan-handoff", handoffId },
    originWindowSessionId,
  });
  if ((await dispatchChatIntentAndWait(intent, signal)) === "rejected")
    throw new Error("Implementation turn was rejected");
}

export function dispatchUserInputFollowUp(followUp: DueFollowUp): Promise<TurnAdmission> {
  const { requestId, chatId, prompt } = followUp;
  return dispatchChatIntentAndWait(
    hostTurn(`${requestId}:follow-up`, {
      intentId: requestId,
      chatId,
      prompt,
      userInputRequestId: requestId,
      owner: { kind: "user-input-follow-up", requestId },
    }),
  );
}

function hostTurn(operationId: string, fields: HostTurnFields): ChatTurnIntent {
  return sealChatTurn({
    ...fields,
    schemaVersion: 1,
    invocationRef: { kind: "chat-stream", entityKey: fields.chatId, operationId },
    selectedComponents: [],
  });
}

/** The first value that `decide` finds in a state of the actor; undefined if it is disposed first. */
async function watch<T>(
  actor: LocalActor<ChatStreamTypes>,
  decide: (state: ChatStreamState) => T | undefined,
  signal?: AbortSignal,
): Promise<T | undefined> {
  const { promise, resolve, reject } = Promise.withResolvers<T | undefined>();
  const check = () => {
    const decision = decide(actor.getSnapshot());
    if (decision !== undefined || actor.isDisposing()) resolve(decision);
  };
  const abort = () => reject(signal?.reason);
  const subscriptions = [actor.subscribe(check), mainActorHost.onActorDisposed(check)];
  signal?.addEventListener("abort", abort);
  check();
  try {
    return await promise;
  } finally {
    for (const unsubscribe of subscriptions) unsubscribe();
    signal?.removeEventListener("abort", abort);
  }
}
