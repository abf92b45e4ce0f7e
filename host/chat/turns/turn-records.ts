// Every turn that the host was given, and the queue of each chat. Nothing here waits, so no change
// can interleave with another one.
import { createHash, randomUUID } from "node:crypto";
import type {
  ChatQueueMutation,
  QueuedChatTurn,
  QueuePause,
  QueueView,
} from "#bridge/shared/chat-turns/chat-stream.ts";
import { canonicalChatTurnPayload, type ChatTurnIntent } from "#bridge/shared/chat-turns/intent.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { fitsStructuredByteBudget } from "#bridge/shared/remote-protocol/byte-budget.ts";
import { forgetQueuedPrompt, storeQueuedPrompt } from "../records/drafts.ts";
import { userInputService } from "../user-input/index.ts";

/** What a turn that is delivered again is answered with. */
export interface TurnReplay {
  acceptance: "queued" | "message-accepted" | "rejected";
  acceptedMessageId?: number;
}

/** Outlives the turn, without its payload, so that a turn never runs twice. */
interface ChatTurnRecord {
  chatId: number;
  payloadHash: string;
  outcome: TurnReplay;
  /** The turn was in the queue, so no window holds its prompt any more. */
  hasWaited: boolean;
}

interface ChatTurnQueue {
  revision: number;
  /** The queue goes on when none is left. */
  pauses: ReadonlySet<QueuePause>;
  /** The next one first. */
  intents: readonly ChatTurnIntent[];
}

/** The whole queue travels in every snapshot. */
const maxQueueBytes = 48 * 1024 * 1024;

const records = new Map<string, ChatTurnRecord>();
const queues = new Map<number, ChatTurnQueue>();

/** Adds the hash that a window computes with `hashChatTurnPayload`. */
export function sealChatTurn(payload: Omit<ChatTurnIntent, "payloadHash">): ChatTurnIntent {
  const payloadHash = createHash("sha256").update(canonicalChatTurnPayload(payload)).digest("hex");
  return { ...payload, payloadHash };
}

export function getTurnAcceptance(intentId: string): TurnReplay["acceptance"] | undefined {
  return records.get(intentId)?.outcome.acceptance;
}

/** After a wait, the last exchange may be another one than the user wants to have again. */
export const replacesLastExchange = ({ redo, intentId }: ChatTurnIntent): boolean =>
  redo === true && records.get(intentId)?.hasWaited !== true;

export function readTurnQueue(chatId: number): QueueView {
  const { revision, pauses, intents } = queueOf(chatId);
  return {
    queueRevision: revision,
    paused: pauses.size > 0,
    entries: intents.map(toQueuedChatTurn),
  };
}

/** Records a turn that starts at once. Returns the outcome so far of one that is known. */
export function registerStartingTurn(intent: ChatTurnIntent): TurnReplay | undefined {
  const replay = findReplay(intent);
  if (replay) return replay;
  assertFollowUpIsDue(intent);
  record(intent, { hasWaited: false });
  return undefined;
}

/** Records a turn that has to wait, unless it is known. */
export function persistQueuedTurn(
  intent: ChatTurnIntent,
): { replay: TurnReplay } | { entry: QueuedChatTurn; queueRevision: number } {
  const replay = findReplay(intent);
  if (replay) return { replay };
  assertFollowUpIsDue(intent);
  const intents = [...queueOf(intent.chatId).intents, intent];
  assertQueueFits(intents);
  record(intent, { hasWaited: true });
  storePrompts([intent]);
  return {
    entry: toQueuedChatTurn(intent),
    queueRevision: changeQueue(intent.chatId, { intents }),
  };
}

export function takeNextQueuedTurn(chatId: number): ChatTurnIntent | undefined {
  const { pauses, intents } = queueOf(chatId);
  if (pauses.size > 0 || intents.length === 0) return undefined;
  changeQueue(chatId, { intents: intents.slice(1) });
  return intents[0];
}

/** The user's message of the turn is stored. */
export function markTurnAccepted(intent: ChatTurnIntent, acceptedMessageId: number): void {
  decide(intent, { acceptance: "message-accepted", acceptedMessageId });
}

/**
 * The turn is over. One that failed or was cancelled before its acceptance stays rejected; but a prompt
 * of the user's that had waited for it goes back into the queue, which stands still then.
 */
export function settleChatTurn(
  intent: ChatTurnIntent,
  end: { pause?: QueuePause; hasBrokenOff: boolean },
): void {
  const { chatId, intentId, owner } = intent;
  const hasWaited = records.get(intentId)?.hasWaited;
  if (end.hasBrokenOff && getTurnAcceptance(intentId) === "queued") {
    decide(intent, { acceptance: "rejected" });
    if (hasWaited && !owner) queueAgain(intent);
  }
  if (end.pause && queueOf(chatId).intents.length > 0) pauseQueue(chatId, end.pause);
}

function pauseQueue(chatId: number, reason: QueuePause): void {
  changeQueue(chatId, { pauses: new Set(queueOf(chatId).pauses).add(reason) });
}

/** Without a reason, whatever it stands still for. */
export function resumeQueue(chatId: number, reason?: QueuePause): void {
  const left = [...queueOf(chatId).pauses].filter((one) => reason && one !== reason);
  changeQueue(chatId, { pauses: new Set(left) });
}

/** As a turn of its own: windows act on the end of each turn once. */
function queueAgain({ invocationRef, ...intent }: ChatTurnIntent): void {
  const again = sealChatTurn({
    ...intent,
    intentId: randomUUID(),
    invocationRef: invocationRef && { ...invocationRef, operationId: randomUUID() },
  });
  const intents = [again, ...queueOf(intent.chatId).intents];
  record(again, { hasWaited: true });
  storePrompts(intents);
  changeQueue(intent.chatId, { intents });
  pauseQueue(intent.chatId, "user");
}

export function mutateChatQueue(
  chatId: number,
  mutation: ChatQueueMutation,
  expectedQueueRevision: number,
): void {
  const { revision, intents } = queueOf(chatId);
  if (revision !== expectedQueueRevision)
    throw new VelkrinStudioError("Chat queue changed in another window", ErrorKind.Conflict);
  const index = intents.findIndex(
    ({ intentId }) => "itemId" in mutation && intentId === mutation.itemId,
  );
  const target = intents[index];
  if (target?.owner && (mutation.type === "edit" || mutation.type === "reorder")) {
    const message = "Machine-owned queued messages cannot be edited or reordered";
    throw new VelkrinStudioError(message, ErrorKind.Precondition);
  }

  switch (mutation.type) {
    case "pause":
      pauseQueue(chatId, mutation.reason ?? "user");
      break;
    case "resume":
      resumeQueue(chatId, mutation.reason);
      break;
    case "edit": {
      if (!target) throw queuedMessageNotFound();
      const { prompt, attachments, selectedComponents } = mutation;
      const edited = sealChatTurn({ ...target, prompt, attachments, selectedComponents });
      const changed = intents.with(index, edited);
      assertQueueFits(changed);
      record(edited, { hasWaited: true });
      storePrompts(changed);
      changeQueue(chatId, { intents: changed });
      break;
    }
    case "reorder": {
      if (!target || mutation.toIndex >= intents.length)
        throw new VelkrinStudioError(
          "Queued message reorder is out of range",
          ErrorKind.Validation,
        );
      const changed = intents.toSpliced(index, 1).toSpliced(mutation.toIndex, 0, target);
      storePrompts(changed);
      changeQueue(chatId, { intents: changed });
      break;
    }
    case "remove":
      if (!target) throw queuedMessageNotFound();
      if (!isRemovable(target)) {
        const message = "Plan implementation turns cannot be removed while their handoff is active";
        throw new VelkrinStudioError(message, ErrorKind.Precondition);
      }
      removeQueuedTurns(chatId, [target]);
      break;
    case "clear":
      removeQueuedTurns(chatId, intents.filter(isRemovable));
  }
}

/** If this run ends before their turns, the user finds them in this order. */
function storePrompts(intents: readonly ChatTurnIntent[]): void {
  for (const intent of intents) if (!intent.owner) storeQueuedPrompt(intent);
}

/** A turn whose owner could not be told keeps its place. */
function removeQueuedTurns(chatId: number, targets: ChatTurnIntent[]): void {
  const failures: unknown[] = [];
  const removed = targets.filter(({ owner }) => {
    try {
      if (owner?.kind === "user-input-follow-up")
        userInputService.followUpRejected(owner.requestId);
      return true;
    } catch (error) {
      failures.push(error);
      return false;
    }
  });
  const intents = queueOf(chatId).intents.filter((intent) => !removed.includes(intent));
  changeQueue(chatId, { intents });
  for (const intent of removed) decide(intent, { acceptance: "rejected" });
  if (failures.length > 0)
    throw new AggregateError(failures, "Failed to settle one or more queued message owners");
}

export function disposeChatTurnState(chatId: number): void {
  queues.delete(chatId);
  for (const [intentId, known] of records) if (known.chatId === chatId) records.delete(intentId);
}

function queueOf(chatId: number): ChatTurnQueue {
  return queues.get(chatId) ?? { revision: 0, pauses: new Set(), intents: [] };
}

/** Returns the new revision. */
function changeQueue(chatId: number, change: Partial<Omit<ChatTurnQueue, "revision">>): number {
  const queue = queueOf(chatId);
  const revision = queue.revision + 1;
  queues.set(chatId, { ...queue, ...change, revision });
  return revision;
}

function record(
  { intentId, chatId, payloadHash }: ChatTurnIntent,
  { hasWaited }: Pick<ChatTurnRecord, "hasWaited">,
): void {
  records.set(intentId, { chatId, payloadHash, outcome: { acceptance: "queued" }, hasWaited });
}

/** A turn that only borrowed the id of another one decides nothing about it. */
function decide({ intentId, chatId, payloadHash }: ChatTurnIntent, outcome: TurnReplay): void {
  const known = records.get(intentId);
  if (known?.payloadHash !== payloadHash || known.chatId !== chatId) return;
  known.outcome = outcome;
  forgetQueuedPrompt({ intentId, chatId });
  const { intents } = queueOf(chatId);
  const index = intents.findIndex((queued) => queued.intentId === intentId);
  if (index >= 0) changeQueue(chatId, { intents: intents.toSpliced(index, 1) });
}

function findReplay(intent: ChatTurnIntent): TurnReplay | undefined {
  if (sealChatTurn(intent).payloadHash !== intent.payloadHash) {
    const message = "Chat turn payload hash does not match its immutable payload";
    throw new VelkrinStudioError(message, ErrorKind.Validation);
  }
  const known = records.get(intent.intentId);
  if (known && known.payloadHash !== intent.payloadHash) {
    const message = "Intent id was already used with a different immutable payload";
    throw new VelkrinStudioError(message, ErrorKind.Conflict);
  }
  return known?.outcome;
}

function assertFollowUpIsDue({ owner, chatId, prompt }: ChatTurnIntent): void {
  if (owner?.kind !== "user-input-follow-up") return;
  const due = userInputService.dueFollowUp(owner.requestId);
  if (due?.chatId !== chatId || due.prompt !== prompt)
    throw new VelkrinStudioError("No matching due user-input follow-up", ErrorKind.NotFound);
}

function assertQueueFits(intents: readonly ChatTurnIntent[]): void {
  if (fitsStructuredByteBudget(intents.map(toQueuedChatTurn), maxQueueBytes)) return;
  const message = "The queued messages are too large to synchronize between windows";
  throw new VelkrinStudioError(message, ErrorKind.RateLimited);
}

const isRemovable = ({ owner }: ChatTurnIntent) => owner?.kind !== "plan-handoff";

const queuedMessageNotFound = () =>
  new VelkrinStudioError("Queued message not found", ErrorKind.NotFound);

function toQueuedChatTurn(intent: ChatTurnIntent): QueuedChatTurn {
  return {
    itemId: intent.intentId,
    intentId: intent.intentId,
    prompt: intent.prompt,
    attachments: intent.attachments,
    selectedComponents: intent.selectedComponents,
    redo: intent.redo,
    appId: intent.appId,
    requestedChatMode: intent.requestedChatMode,
    includePlannerTasks: intent.includePlannerTasks,
    isSpoken: intent.isSpoken,
    persistence: "main-session",
    editable: !intent.owner,
    removable: isRemovable(intent),
  };
}
