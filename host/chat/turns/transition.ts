/*
 * Decides how a chat's turn and its view of the queue move on. chatStreamTransition takes the
 * present state and one event and returns the next state with commands for others to run; nothing
 * here waits or alters the state it was given. A submission first asks for admission and streams
 * only after ADMISSION_ACCEPTED. Events that advance the active turn must carry its intent id and
 * invocation reference, while queue edits are guarded by a revision and a single pending mutation
 * id.
 */
import {
  type ActiveChatTurn,
  type ChatQueueMutation,
  type ChatStreamCommand,
  type ChatStreamHostEvent,
  type ChatStreamIntent,
  type ChatStreamState,
  type ChatStreamWindowTypes,
  type ChatTurnCompletion,
  isChatIdle,
  type QueueView,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import type { ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";

export type ChatStreamEvent = ChatStreamIntent | ChatStreamHostEvent;

export interface ChatStreamTypes extends ChatStreamWindowTypes {
  state: ChatStreamState;
  event: ChatStreamEvent;
  command: ChatStreamCommand;
  outcome: never;
}

type EventOf<Type> = Extract<ChatStreamEvent, { type: Type }>;
/**
 * An intent belongs here by having a string mutationId. The default branch of chatStreamTransition
 * relies on that: an event left unhandled there that has none does not compile.
 */
type QueueIntent = Extract<ChatStreamIntent, { mutationId: string }>;
type TurnEvent = Extract<ChatStreamHostEvent, { invocationRef: unknown }>;
type Result = TransitionResult<ChatStreamState, ChatStreamCommand>;

/**
 * A CANCEL that arrives while cancelling is ignored rather than answered with another command. A
 * finalizing turn already has its completion recorded.
 */
export const isCancellable = ({ phase }: ChatStreamState) =>
  phase === "admitting" || phase === "streaming";

export function toQueueFields({ queueRevision, paused, entries }: QueueView) {
  return { queueRevision, queuePaused: paused, queue: entries };
}

/** A turn runs idle, admitting, streaming, finalizing, idle; then the next queued one starts. */
export function chatStreamTransition(state: ChatStreamState, event: ChatStreamEvent): Result {
  switch (event.type) {
    case "SUBMIT":
      return submit(state, event.intent);
    case "CANCEL":
      if (!state.active || !isCancellable(state))
        return ignoredTransition(state, "not-cancellable");
      if (!isSameInvocationRef(event.invocationRef, state.active.invocationRef))
        return ignoredTransition(state, "stale-invocation");
      // The turn stays active while it is being cancelled, because its closing event is still
      // matched against it.
      return change(
        state,
        { phase: "cancelling" },
        { type: "cancel-active", invocationRef: event.invocationRef },
      );
    case "REPORT_ERROR":
      return change(state, {
        error: event.error,
        phase: isChatIdle(state) ? "errored" : state.phase,
      });
    case "TURN_UNDONE":
      // Prompts that wait because of an error are told why.
      return change(state, state.queue.length > 0 ? {} : { error: null });
    case "ADMISSION_QUEUED":
      return change(state, {
        queueRevision: event.queueRevision,
        queue: [...state.queue, event.entry],
        lastAcceptance: { intentId: event.intentId, acceptance: "queued" },
      });
    case "ADMISSION_REPLAYED":
      return replay(state, event);
    case "ADMISSION_REJECTED":
      return reject(state, event);
    case "ADMISSION_ACCEPTED":
    case "STREAM_ENDED":
    case "STREAM_ERRORED":
    case "LIFECYCLE_COMMAND_FAILED": {
      // A late event of an earlier turn, or of another run of the same intent, must not move the
      // present one, so both identities have to match.
      const { active } = state;
      return active?.intent.intentId === event.intentId &&
        isSameInvocationRef(active.invocationRef, event.invocationRef)
        ? advanceTurn(state, active, event)
        : ignoredTransition(state, "stale-invocation");
    }
    case "QUEUE_MUTATED":
      return takeQueue(state, event);
    case "QUEUE_MUTATION_REJECTED": {
      const { mutationId, error } = event;
      if (mutationId !== state.pendingQueueMutationId)
        return ignoredTransition(state, "invalid-host-event");
      // A refused edit brings a queue view with it, which replaces the outdated one, and clearing
      // the pending id lets the next edit through.
      return change(state, {
        ...toQueueFields(event),
        pendingQueueMutationId: null,
        lastQueueMutation: { mutationId, outcome: "rejected", error },
      });
    }
    default:
      return editQueue(state, event);
  }
}

function submit(state: ChatStreamState, intent: ChatTurnIntent): Result {
  if (!isChatIdle(state)) return change(state, {}, { type: "persist-queued", intent });
  const { intentId, invocationRef, appId = null } = intent;
  // Without an invocation reference no later event could be matched to the turn, so it is refused
  // before it becomes active and the phase stays as it was.
  if (!invocationRef) {
    const error = "Chat submission is missing an invocation identity";
    return change(state, { error, lastAcceptance: { intentId, acceptance: "rejected", error } });
  }
  return change(
    state,
    { phase: "admitting", active: { intent, invocationRef, targetAppId: appId }, error: null },
    { type: "admit-and-start", intent, invocationRef },
  );
}

function replay(state: ChatStreamState, event: EventOf<"ADMISSION_REPLAYED">): Result {
  const { type: _, ...lastAcceptance } = event;
  const isRejected = event.acceptance === "rejected";
  // An accepted message reported while still admitting means that the turn ran before, so it ends
  // here instead of streaming again. In another phase, for another intent, or when the replay says
  // queued, the answer is only recorded.
  const hasRunBefore = event.acceptance === "message-accepted" && state.phase === "admitting";
  if (state.active?.intent.intentId !== event.intentId || !(isRejected || hasRunBefore))
    return change(state, { lastAcceptance });
  return change(
    state,
    {
      phase: isRejected ? "errored" : "idle",
      active: null,
      error: isRejected ? "Chat submission was previously rejected" : null,
      lastAcceptance,
    },
    ...dispatchNext(state),
  );
}

function reject(state: ChatStreamState, event: EventOf<"ADMISSION_REJECTED">): Result {
  const { intentId, error, refusedByQueue } = event;
  const lastAcceptance = { intentId, acceptance: "rejected", error } as const;
  const { active } = state;
  if (refusedByQueue || active?.intent.intentId !== intentId)
    return change(state, { lastAcceptance });
  // The turn stays active until takeQueue clears it. The errored completion stored here makes that
  // step end in errored instead of idle.
  return change(
    state,
    { phase: "finalizing", error, lastAcceptance, lastCompletion: failure(active, error) },
    { type: "finalize", intentId, error },
  );
}

function advanceTurn(state: ChatStreamState, active: ActiveChatTurn, event: TurnEvent): Result {
  const { intentId, invocationRef } = event;
  switch (event.type) {
    case "ADMISSION_ACCEPTED": {
      const { acceptedMessageId, targetAppId } = event;
      return change(state, {
        phase: "streaming",
        active: { ...active, targetAppId },
        lastAcceptance: { intentId, acceptance: "message-accepted", acceptedMessageId },
      });
    }
    case "STREAM_ENDED": {
      const { response, targetAppId } = event;
      const lastCompletion: ChatTurnCompletion = {
        intentId,
        invocationRef,
        targetAppId,
        outcome: response.wasCancelled ? "cancelled" : "completed",
        chatSummary: response.chatSummary,
        pausePromptQueue: response.pausePromptQueue,
        updatedFiles: response.updatedFiles,
        extraFiles: response.extraFiles,
        extraFilesError: response.extraFilesError,
        warningMessages: response.warningMessages,
      };
      return change(
        state,
        { phase: "finalizing", lastCompletion },
        { type: "finalize", intentId, response },
      );
    }
    case "STREAM_ERRORED": {
      const { error, warningMessages, updatedFiles, targetAppId } = event;
      // The order matters: the event's app id has to replace the one that failure copies from the
      // active turn.
      const lastCompletion = {
        ...failure(active, error),
        warningMessages,
        updatedFiles,
        targetAppId,
      };
      return change(
        state,
        { phase: "finalizing", error, lastCompletion },
        { type: "finalize", intentId, error },
      );
    }
    default:
      // No finalize command is sent here, so there is no finalizing phase to clear the turn later.
      // It is closed at once.
      return change(state, {
        ...toQueueFields(event),
        phase: "errored",
        active: null,
        error: event.error,
        lastCompletion: failure(active, event.error),
      });
  }
}

function takeQueue(state: ChatStreamState, event: EventOf<"QUEUE_MUTATED">): Result {
  const { mutationId } = event;
  // An event without a mutationId is taken as it is. One with an id must answer the pending edit:
  // with "a" pending, an event for "b" is ignored.
  if (mutationId !== undefined && mutationId !== state.pendingQueueMutationId)
    return ignoredTransition(state, "invalid-host-event");
  const next: ChatStreamState = { ...state, ...toQueueFields(event) };
  if (mutationId !== undefined) {
    next.pendingQueueMutationId = null;
    next.lastQueueMutation = { mutationId, outcome: "applied" };
  }
  if (state.phase === "finalizing") {
    next.phase = state.lastCompletion?.outcome === "errored" ? "errored" : "idle";
    next.active = null;
  }
  // After a failure the queue waits for a new turn, or for the user to resume it.
  const isFree = state.phase === "errored" ? state.queuePaused : isChatIdle(next);
  // An errored chat goes on only when its queue was paused before and is not now: with two entries
  // left, that gives one dispatch-next. A pending edit also holds back the start, since
  // takeNextQueuedTurn raises the revision and mutateChatQueue would then refuse the edit.
  const mayGoOn = isFree && next.pendingQueueMutationId === null;
  return change(state, next, ...(mayGoOn ? dispatchNext(next) : []));
}

function editQueue(state: ChatStreamState, intent: QueueIntent): Result {
  const { expectedQueueRevision, mutationId } = intent;
  // One edit at a time, and only on the current revision: at revision 7, an intent that expects 6
  // is dropped. The entries stay unchanged until a host event brings the new queue.
  if (expectedQueueRevision !== state.queueRevision || state.pendingQueueMutationId !== null)
    return ignoredTransition(state, "queue-revision-conflict");
  return change(
    state,
    { pendingQueueMutationId: mutationId },
    { type: "mutate-queue", mutation: toMutation(intent), expectedQueueRevision, mutationId },
  );
}

function toMutation(intent: QueueIntent): ChatQueueMutation {
  switch (intent.type) {
    case "EDIT_QUEUE_ENTRY": {
      const { itemId, prompt, attachments, selectedComponents } = intent;
      return { type: "edit", itemId, prompt, attachments, selectedComponents };
    }
    case "REORDER_QUEUE_ENTRY":
      return { type: "reorder", itemId: intent.itemId, toIndex: intent.toIndex };
    case "REMOVE_QUEUE_ENTRY":
      return { type: "remove", itemId: intent.itemId };
    case "CLEAR_QUEUE":
      return { type: "clear" };
    // A missing reason is passed on as it is: mutateChatQueue then pauses for "user", while a
    // resume lifts every pause.
    case "PAUSE_QUEUE":
      return { type: "pause", reason: intent.reason };
    default:
      return { type: "resume", reason: intent.reason };
  }
}

function dispatchNext({ queuePaused, queue }: ChatStreamState): ChatStreamCommand[] {
  return queuePaused || queue.length === 0 ? [] : [{ type: "dispatch-next" }];
}

function failure(turn: ActiveChatTurn, error: string): ChatTurnCompletion {
  const { intent, invocationRef, targetAppId } = turn;
  return { intentId: intent.intentId, invocationRef, targetAppId, outcome: "errored", error };
}

function change(
  state: ChatStreamState,
  changes: Partial<ChatStreamState>,
  ...commands: ChatStreamCommand[]
): Result {
  const next = { ...state, ...changes };
  // Equal contents keep the old state object, but the commands go out either way. A submission to
  // a busy chat relies on this, as it changes nothing and only asks to be persisted.
  return appliedTransition(deepEqual(state, next) ? state : next, commands);
}
