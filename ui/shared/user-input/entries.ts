import type {
  PendingUserInputRequest,
  UserInputRequest,
  UserInputSettledOutcome,
} from "#bridge/contracts/user-input.ts";

interface SettledUserInputRequest {
  status: "settled";
  requestId: string;
  outcome: UserInputSettledOutcome;
  /** When the event arrived, by this window's clock. */
  settledAt: number;
  /** Absent when this window never saw the request open. */
  descriptor?: UserInputRequest;
  deadlineAt?: number;
  /** This window sent the answers that settled it. */
  questionnaireSubmitted: boolean;
}

type UserInputRequestEntry = PendingUserInputRequest | SettledUserInputRequest;
export type UserInputRequests = ReadonlyMap<string, UserInputRequestEntry>;

/** An event that moves an open request on. */
export type RequestUpdate =
  | { type: "classified"; reason?: string }
  | { type: "armed" | "due"; followUpPrompt: string };

/** What happened to a request while the pending list was being fetched. */
export type LateEvent = RequestUpdate | { type: "requested" | "closed" };

/** Returns the same entry when the update does not apply to it. */
export function applyUpdate(
  entry: PendingUserInputRequest,
  update: RequestUpdate,
): PendingUserInputRequest {
  const isAwaiting = entry.status === "awaiting";
  if (update.type === "classified")
    return isAwaiting ? { ...entry, classifier: "review", classifierReason: update.reason } : entry;
  const applies = update.type === "due" || (isAwaiting && entry.descriptor.kind === "integration");
  return applies ? { ...entry, status: update.type, followUpPrompt: update.followUpPrompt } : entry;
}

const isUpdate = (event: LateEvent): event is RequestUpdate =>
  event.type !== "requested" && event.type !== "closed";

/**
 * Merges the host's pending list into the window's entries. The list may be older than the events
 * that arrived while it was fetched, so those win.
 */
export function reconcile(
  current: UserInputRequests,
  pending: readonly PendingUserInputRequest[],
  lateEvents: ReadonlyMap<string, readonly LateEvent[]>,
): UserInputRequests {
  const next = new Map(
    [...current].filter(([id, { status }]) => status === "settled" || lateEvents.has(id)),
  );
  for (const item of pending) {
    const { descriptor, deadlineAt } = item;
    const id = descriptor.requestId;
    const events = lateEvents.get(id);
    const kept = next.get(id);
    if (!events) next.set(id, item);
    else if (kept?.status === "settled")
      next.set(id, { ...kept, ...(!kept.descriptor && { descriptor, deadlineAt }) });
    else if (!kept && events.every(isUpdate)) next.set(id, events.reduce(applyUpdate, item));
  }
  return next;
}

const maxSettledEntries = 1000;

export function withoutOldestSettled(requests: UserInputRequests): UserInputRequests {
  const settled = [...requests].filter(([, { status }]) => status === "settled");
  if (settled.length <= maxSettledEntries) return requests;
  const next = new Map(requests);
  for (const [id] of settled.slice(0, -maxSettledEntries)) next.delete(id);
  return next;
}
