/*
 * Defines how windows and the host speak about the turns of one chat. A window sends an intent,
 * the host works with state, events and commands, and the window gets back a snapshot projected
 * from the state. Intents and snapshots are zod schemas, from which their types are inferred,
 * because the window machine at the end uses them as codecs; events, commands and state are plain
 * types without a runtime check. Queue edits carry a revision and an id through intent, command
 * and outcome, so that each answer can be matched to its edit.
 */
import { z } from "zod";
import {
  chatStreamInvocationRefSchema,
  type ChatResponseEnd,
  type ChatStreamInvocationRef,
  chatStreamRequestSchema,
  chatTurnLimits,
  encodedAttachmentsSchema,
} from "./request.ts";
import type { WindowMachineDefinition } from "#bridge/shared/machines/window-machine.ts";
import { remoteProtocolVersion } from "#bridge/shared/remote-protocol/records.ts";
import { type ChatTurnIntent, chatTurnIntentSchema } from "./intent.ts";

const id = z.int().positive();
const name = z.string().min(1).max(chatTurnLimits.id);
/**
 * Starts at 0, which is why it also serves as the target index of a reorder.
 */
const revision = z.int().nonnegative();
/**
 * Queue entries and queue edits take these schemas from the request itself, so a limit such as the
 * prompt length holds for a waiting turn exactly as for a submitted one.
 */
const {
  appId,
  includePlannerTasks,
  isSpoken,
  prompt,
  redo,
  requestedChatMode,
  selectedComponents,
} = chatStreamRequestSchema.shape;

/** The turns of one chat. */
export interface ChatActorKey {
  chatId: number;
}
export const chatActorKey = (chatId: number): ChatActorKey => ({ chatId });

/** A turn that waits, as windows see it. */
const queuedChatTurnSchema = z.strictObject({
  itemId: name,
  intentId: name,
  prompt,
  attachments: encodedAttachmentsSchema.optional(),
  selectedComponents,
  redo,
  appId,
  requestedChatMode,
  includePlannerTasks,
  isSpoken,
  /** The queue does not outlive the application. */
  persistence: z.literal("main-session"),
  editable: z.boolean(),
  removable: z.boolean(),
});
export type QueuedChatTurn = z.infer<typeof queuedChatTurnSchema>;

/**
 * Spread into each intent that changes the queue. The expected revision shows which queue the
 * window was looking at, and the mutationId comes back in lastQueueMutation.
 */
const queueEdit = { expectedQueueRevision: revision, mutationId: name };

/** What a window may ask of a chat. */
export const chatStreamIntentSchema = z.discriminatedUnion("type", [
  z.strictObject({ type: z.literal("SUBMIT"), intent: chatTurnIntentSchema }),
  z.strictObject({ type: z.literal("CANCEL"), invocationRef: chatStreamInvocationRefSchema }),
  z.strictObject({
    type: z.literal("REPORT_ERROR"),
    error: z.string().min(1).max(chatTurnLimits.errorText),
  }),
  z.strictObject({
    type: z.enum(["PAUSE_QUEUE", "RESUME_QUEUE"]),
    /** One of several pauses, which then ends alone. Without it, the user presses the button. */
    reason: z.enum(["edit", "answer"]).optional(),
    ...queueEdit,
  }),
  z.strictObject({ type: z.literal("CLEAR_QUEUE"), ...queueEdit }),
  z.strictObject({
    type: z.literal("EDIT_QUEUE_ENTRY"),
    itemId: name,
    ...queueEdit,
    prompt,
    attachments: encodedAttachmentsSchema.optional(),
    selectedComponents,
  }),
  z.strictObject({
    type: z.literal("REORDER_QUEUE_ENTRY"),
    itemId: name,
    toIndex: revision,
    ...queueEdit,
  }),
  z.strictObject({ type: z.literal("REMOVE_QUEUE_ENTRY"), itemId: name, ...queueEdit }),
]);
export type ChatStreamIntent = z.infer<typeof chatStreamIntentSchema>;

const chatTurnAcceptanceSchema = z.strictObject({
  intentId: name,
  acceptance: z.enum(["queued", "message-accepted", "replayed", "rejected"]),
  /** The stored message of the user. */
  acceptedMessageId: id.optional(),
  error: z.string().optional(),
});
export type ChatTurnAcceptance = z.infer<typeof chatTurnAcceptanceSchema>;

/**
 * targetAppId is nullable but not optional: a turn without an app must say null, while the other
 * details may simply be absent.
 */
const chatTurnCompletionSchema = z.strictObject({
  intentId: name,
  invocationRef: chatStreamInvocationRefSchema,
  outcome: z.enum(["completed", "cancelled", "errored"]),
  chatSummary: z.string().optional(),
  pausePromptQueue: z.boolean().optional(),
  updatedFiles: z.boolean().optional(),
  extraFiles: z.array(z.string()).optional(),
  extraFilesError: z.string().optional(),
  warningMessages: z.array(z.string()).optional(),
  targetAppId: id.nullable(),
  error: z.string().optional(),
});
export type ChatTurnCompletion = z.infer<typeof chatTurnCompletionSchema>;

const chatQueueMutationOutcomeSchema = z.strictObject({
  mutationId: name,
  outcome: z.enum(["applied", "rejected"]),
  error: z.string().optional(),
});
type ChatQueueMutationOutcome = z.infer<typeof chatQueueMutationOutcomeSchema>;

/**
 * One list feeds both the schema and the type, so a new phase reaches the two together. It also
 * needs a decision in isChatIdle and in canCancel, which name their phases one by one.
 */
const phases = ["idle", "admitting", "streaming", "cancelling", "finalizing", "errored"] as const;
type ChatStreamPhase = (typeof phases)[number];

/** What windows see of a chat's turns. */
export const chatStreamSnapshotSchema = z.strictObject({
  schemaVersion: z.literal(1),
  chatId: id,
  revision,
  phase: z.enum(phases),
  /** The turn in progress. */
  invocationRef: chatStreamInvocationRefSchema.nullable(),
  error: z.string().nullable(),
  queueRevision: revision,
  queuePaused: z.boolean(),
  queue: z.array(queuedChatTurnSchema),
  capabilities: z.strictObject({
    canSubmit: z.boolean(),
    canCancel: z.boolean(),
    canPauseQueue: z.boolean(),
    canResumeQueue: z.boolean(),
  }),
  lastAcceptance: chatTurnAcceptanceSchema.nullable(),
  lastCompletion: chatTurnCompletionSchema.nullable(),
  lastQueueMutation: chatQueueMutationOutcomeSchema.nullable(),
});
export type ChatStreamSnapshot = z.infer<typeof chatStreamSnapshotSchema>;

export interface ActiveChatTurn {
  intent: ChatTurnIntent;
  invocationRef: ChatStreamInvocationRef;
  /** The app that the turn works on. */
  targetAppId: number | null;
}

/** The state of a chat's actor; "errored" takes new turns like "idle". */
export interface ChatStreamState {
  /**
   * Decides what a window may cancel and whether a new turn has to wait.
   */
  phase: ChatStreamPhase;
  active: ActiveChatTurn | null;
  error: string | null;
  /**
   * Counts separately from the revision of a snapshot, which the caller of the projection
   * supplies; queue edits are made against this one.
   */
  queueRevision: number;
  queuePaused: boolean;
  queue: readonly QueuedChatTurn[];
  lastAcceptance: ChatTurnAcceptance | null;
  lastCompletion: ChatTurnCompletion | null;
  /** The one queue edit under way. */
  pendingQueueMutationId: string | null;
  lastQueueMutation: ChatQueueMutationOutcome | null;
}

/**
 * A single shared object, also used for the unavailable snapshot, so build a new state by
 * spreading it. A change made in place would show up in every later use.
 */
export const idleChatStreamState: ChatStreamState = {
  phase: "idle",
  active: null,
  error: null,
  queueRevision: 0,
  queuePaused: false,
  queue: [],
  lastAcceptance: null,
  lastCompletion: null,
  pendingQueueMutationId: null,
  lastQueueMutation: null,
};

/**
 * Reduces the state to what windows may see. The intent of the active turn stays behind and only
 * its invocationRef is shown, or null when no turn is active.
 */
export function projectChatStreamSnapshot(
  state: ChatStreamState,
  chatId: number,
  snapshotRevision: number,
): ChatStreamSnapshot {
  // The rest goes into the snapshot as it is. A new internal member of the state must be taken out
  // here as well, or the strict snapshot schema will refuse the result.
  const { active, pendingQueueMutationId: _, queue, ...shown } = state;
  // While streaming with a running queue, a window may cancel and pause but not resume; once the
  // phase is "cancelling", canCancel turns false. The queue array is copied, but its entries are
  // shared with the state.
  return {
    ...shown,
    schemaVersion: 1,
    chatId,
    revision: snapshotRevision,
    invocationRef: active?.invocationRef ?? null,
    queue: [...queue],
    capabilities: {
      // A busy chat queues.
      canSubmit: true,
      canCancel: state.phase === "admitting" || state.phase === "streaming",
      canPauseQueue: !state.queuePaused,
      canResumeQueue: state.queuePaused,
    },
  };
}

/**
 * Holds the whole queue, not just a change to it. Its names differ from queuePaused and queue in
 * the state, so it has to be mapped, not spread.
 */
export interface QueueView {
  queueRevision: number;
  paused: boolean;
  entries: readonly QueuedChatTurn[];
}

/**
 * Names both the submitted intent and its run, so that a late report can be told from one about
 * the current turn.
 */
interface TurnRef {
  intentId: string;
  invocationRef: ChatStreamInvocationRef;
}

/** What the actor's own commands and the undo of a turn report; never from a window. */
export type ChatStreamHostEvent =
  | { type: "TURN_UNDONE" }
  | ({
      type: "ADMISSION_ACCEPTED";
      acceptedMessageId?: number;
      targetAppId: number | null;
    } & TurnRef)
  | { type: "ADMISSION_QUEUED"; intentId: string; entry: QueuedChatTurn; queueRevision: number }
  | {
      /**
       * Leaves out "replayed", which ChatTurnAcceptance has, so the event says which of the other
       * three answers applies.
       */
      type: "ADMISSION_REPLAYED";
      intentId: string;
      acceptance: "queued" | "message-accepted" | "rejected";
      acceptedMessageId?: number;
    }
  | {
      type: "ADMISSION_REJECTED";
      intentId: string;
      error: string;
      /** The intent arrived while another turn ran, which goes on even if it has the same id. */
      refusedByQueue?: boolean;
    }
  | ({ type: "STREAM_ENDED"; response: ChatResponseEnd; targetAppId: number | null } & TurnRef)
  | ({
      /**
       * Carries its warnings and updatedFiles itself, since a failed stream has no ChatResponseEnd
       * to hold them.
       */
      type: "STREAM_ERRORED";
      error: string;
      warningMessages?: string[];
      updatedFiles?: boolean;
      targetAppId: number | null;
    } & TurnRef)
  | ({ type: "QUEUE_MUTATED"; mutationId?: string } & QueueView)
  | ({ type: "QUEUE_MUTATION_REJECTED"; mutationId: string; error: string } & QueueView)
  | ({
      /**
       * Brings the queue along with the turn, so one event is enough to bring both up to date.
       */
      type: "LIFECYCLE_COMMAND_FAILED";
      command: "cancel-active" | "finalize";
      error: string;
    } & TurnRef &
      QueueView);

/**
 * Why a queue stands still: until the user resumes it, while he edits one of its prompts, or until he has
 * decided what becomes of the last answer.
 */
export type QueuePause = "user" | "edit" | "answer";

/**
 * The reason may be "user" here, which the intent schema refuses from a window: there, leaving the
 * reason out stands for the user.
 */
export type ChatQueueMutation =
  | { type: "pause" | "resume"; reason?: QueuePause }
  | ({ type: "edit"; itemId: string } & Pick<
      QueuedChatTurn,
      "prompt" | "attachments" | "selectedComponents"
    >)
  | { type: "reorder"; itemId: string; toIndex: number }
  | { type: "remove"; itemId: string }
  | { type: "clear" };

/** What a transition asks the host to do. */
export type ChatStreamCommand =
  | { type: "persist-queued"; intent: ChatTurnIntent }
  | { type: "admit-and-start"; intent: ChatTurnIntent; invocationRef: ChatStreamInvocationRef }
  | { type: "cancel-active"; invocationRef: ChatStreamInvocationRef }
  | {
      type: "mutate-queue";
      mutation: ChatQueueMutation;
      expectedQueueRevision: number;
      mutationId: string;
    }
  | ({ type: "finalize"; intentId: string } & ({ response: ChatResponseEnd } | { error: string }))
  | { type: "dispatch-next" };

export interface ChatStreamWindowTypes {
  key: ChatActorKey;
  intent: ChatStreamIntent;
  snapshot: ChatStreamSnapshot;
}

export const chatStreamWindowMachine: WindowMachineDefinition<ChatStreamWindowTypes> = {
  id: "chat_stream",
  remote: {
    protocolVersion: remoteProtocolVersion,
    keyCodec: z.strictObject({ chatId: id }),
    keyToString: ({ chatId }) => String(chatId),
    eventCodec: chatStreamIntentSchema,
    snapshotCodec: chatStreamSnapshotSchema,
    // The idle state at revision 0 satisfies the snapshot schema. It still reports canSubmit as
    // true, so that flag does not tell a window whether the host can be reached.
    unavailableSnapshot: ({ chatId }) => projectChatStreamSnapshot(idleChatStreamState, chatId, 0),
  },
};

/** Whether a submitted turn starts at once. */
export function isChatIdle({ phase }: { phase: ChatStreamPhase }): boolean {
  // The other four phases count as busy, including "cancelling" and "finalizing", where the turn
  // can no longer be cancelled.
  return phase === "idle" || phase === "errored";
}
