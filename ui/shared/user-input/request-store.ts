/*
 * Keeps a window's copy of the host's user input requests and sends the answers to them. `start`
 * subscribes to the host's events and then fetches the pending list; events that arrive in between
 * are applied at once and also noted, so that `reconcile` can let them win over the older list.
 * Answers go out through `respond`, but an accepted one stays marked as responding until an armed
 * or settled event comes. State changes pass through `#publish`, which replaces the snapshot and
 * skips changes that alter nothing.
 */
import type {
  UserInputRequest,
  UserInputResponse,
  UserInputSettledOutcome,
} from "#bridge/contracts/user-input.ts";
import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { TaskScope } from "#bridge/shared/state/task-scope.ts";
import { ipcClient as windowIpcClient, type IpcClient } from "#bridge/window/ipc-client.ts";
import { withEntry, withMember, withoutEntry, withoutMember } from "#ui/base/state/collections.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { phrase } from "#ui/base/translations/translator.ts";
import {
  applyUpdate,
  type LateEvent,
  reconcile,
  type RequestUpdate,
  type UserInputRequests,
  withoutOldestSettled,
} from "./entries.ts";

export interface UserInputSnapshot {
  /**
   * Open and settled requests together, by request id. Maps and sets are replaced, not changed in
   * place, because `#publish` compares references.
   */
  requests: UserInputRequests;
  /** Answered from this window, and not yet settled or armed by the host. */
  respondingRequestIds: ReadonlySet<string>;
  /** Whether the host has told what runs ask by now. */
  isLoaded: boolean;
}

interface Services {
  ipcClient?: IpcClient;
  showErrorToast?: (error: unknown) => void;
}

/** How long the transcript confirms a submitted questionnaire. */
const submittedShownMs = 2000;

/** This window's mirror of what running turns ask of the user. Every answer goes through it. */
export class UserInputRequestStore {
  readonly #ipc: IpcClient;
  readonly #showError: (error: unknown) => void;
  readonly #state = new SnapshotStore<UserInputSnapshot>({
    requests: new Map(),
    respondingRequestIds: new Set(),
    isLoaded: false,
  });
  /**
   * Kept after the host has accepted an answer, since the settled event names only the outcome and
   * `#settle` has to know what was sent.
   */
  readonly #sentAnswers = new Map<string, UserInputResponse>();
  /** The events since the latest reload began; null while none is under way. */
  #lateEvents: Map<string, LateEvent[]> | null = null;
  #running: { scope: TaskScope; stop: () => void } | null = null;

  constructor({ ipcClient = windowIpcClient, showErrorToast = showError }: Services = {}) {
    this.#ipc = ipcClient;
    this.#showError = showErrorToast;
  }

  getSnapshot(): UserInputSnapshot {
    return this.#state.getSnapshot();
  }

  subscribe(listener: () => void): () => void {
    return this.#state.subscribe(listener);
  }

  /** Follows the host until the returned function is called. */
  start(): () => void {
    // A second start shares the first run, and its stop function ends that run for both callers.
    if (this.#running) return this.#running.stop;
    const scope = new TaskScope();
    const events = this.#ipc.events.userInput;
    // Subscribed before the reload below, so that no event falls between the list and the first
    // subscription.
    const subscriptions = {
      requested: events.onRequested((request) => this.#open(request)),
      armed: events.onArmed(({ requestId, followUpPrompt }) =>
        this.#update(requestId, { type: "armed", followUpPrompt }),
      ),
      classified: events.onClassified(({ requestId, reason }) =>
        this.#update(requestId, { type: "classified", reason }),
      ),
      settled: events.onSettled(({ requestId, outcome }) => this.#settle(requestId, outcome)),
      "follow-up-due": events.onFollowUpDue(({ requestId, prompt }) =>
        this.#update(requestId, { type: "due", followUpPrompt: prompt }),
      ),
    };
    for (const [name, end] of Object.entries(subscriptions))
      scope.replace(`subscription:${name}`, end);

    const stop = () => {
      // A stop function kept from an earlier run does nothing once another run has begun.
      if (this.#running?.scope !== scope) return;
      this.#running = null;
      // Makes a reload that is still under way discard its list.
      this.#lateEvents = null;
      scope.dispose();
    };
    // Set before the two calls below, as both do nothing useful without a running scope.
    this.#running = { scope, stop };
    // Confirmations left from an earlier run lost their timer with its scope.
    this.#removeExpiredConfirmations();
    this.#reload().catch(this.#showError);
    return stop;
  }

  /** Resolves to whether the host accepted the answer; a failure shows as a toast. */
  async respond(requestId: string, response: UserInputResponse): Promise<boolean> {
    // Stored before sending, because the settled event may arrive before the call returns.
    this.#sentAnswers.set(requestId, response);
    this.#publish({
      respondingRequestIds: withMember(this.getSnapshot().respondingRequestIds, requestId),
    });
    try {
      await this.#ipc.userInput.respond({ requestId, response });
      return true;
    } catch (error) {
      this.#sentAnswers.delete(requestId);
      if (error instanceof VelkrinStudioError && error.kind === "not_found") {
        // The host no longer knows the request, so offering it again would be pointless; after
        // other errors it becomes answerable again.
        await this.#dropExpired(requestId);
      } else {
        this.#publish(this.#withoutResponding(requestId));
        this.#showError(error);
      }
      return false;
    }
  }

  async #dropExpired(id: string): Promise<void> {
    this.#noteLate(id, { type: "closed" });
    this.#publish({
      requests: withoutEntry(this.getSnapshot().requests, id),
      ...this.#withoutResponding(id),
    });
    // A failure here stays silent: the entry has already gone, and the toast below tells the user
    // why.
    await this.#reload().catch(() => {});
    this.#showError(String(phrase("home:shared.userInput.requestExpired")));
  }

  #open(descriptor: UserInputRequest): void {
    const { requestId, deadlineAt, classifier } = descriptor;
    // Lets `reconcile` keep this entry even if the list was put together before the request
    // opened.
    this.#noteLate(requestId, { type: "requested" });
    const entry = { status: "awaiting", descriptor, deadlineAt, classifier } as const;
    this.#publish({ requests: withEntry(this.getSnapshot().requests, requestId, entry) });
  }

  /**
   * An update for an unknown request changes no entry, but it is noted, and `reconcile` replays it
   * once the list brings the request. A settled entry is left as it is.
   */
  #update(id: string, update: RequestUpdate): void {
    this.#noteLate(id, update);
    const { requests } = this.getSnapshot();
    const entry = requests.get(id);
    const isOpen = entry && entry.status !== "settled";
    // An armed request stays open although its answer has been taken, so the responding mark ends
    // here and not in `#settle`.
    this.#publish({
      ...(isOpen && { requests: withEntry(requests, id, applyUpdate(entry, update)) }),
      ...(update.type === "armed" && this.#withoutResponding(id)),
    });
  }

  #settle(requestId: string, outcome: UserInputSettledOutcome): void {
    this.#noteLate(requestId, { type: "closed" });
    const answer = this.#sentAnswers.get(requestId);
    this.#sentAnswers.delete(requestId);
    const { requests } = this.getSnapshot();
    // Both are undefined for a request that this window never saw open; a running reload can still
    // fill them in.
    const { descriptor, deadlineAt } = requests.get(requestId) ?? {};
    const settled = withEntry(requests, requestId, {
      status: "settled",
      requestId,
      outcome,
      settledAt: Date.now(),
      descriptor,
      deadlineAt,
      questionnaireSubmitted:
        outcome === "human" && answer?.kind === "questionnaire" && answer.answers !== null,
    });
    this.#publish({
      requests: withoutOldestSettled(settled),
      ...this.#withoutResponding(requestId),
    });
    // After publishing, so that a questionnaire settled just now gets its timer.
    this.#removeExpiredConfirmations();
  }

  /**
   * Fetches the pending list and merges it into the entries. If the call fails, the error goes to
   * the caller, and the entries and `isLoaded` stay as they are.
   */
  async #reload(): Promise<void> {
    const lateEvents = new Map<string, LateEvent[]>();
    // The map also identifies this reload: a newer one puts its own map here, and the comparisons
    // below then fail for the older one.
    this.#lateEvents = lateEvents;
    try {
      const pending = await this.#ipc.userInput.getPending();
      // A stop or a newer reload makes this list obsolete.
      if (!this.#running || this.#lateEvents !== lateEvents) return;
      // Reads the snapshot after the wait, so that it includes the events applied meanwhile.
      const requests = reconcile(this.getSnapshot().requests, pending, lateEvents);
      this.#publish({ requests, isLoaded: true });
    } finally {
      // An overtaken reload must not clear the map in which the newer one collects its events.
      if (this.#lateEvents === lateEvents) this.#lateEvents = null;
    }
  }

  #noteLate(id: string, event: LateEvent): void {
    this.#lateEvents?.set(id, [...(this.#lateEvents.get(id) ?? []), event]);
  }

  /**
   * Removes submitted questionnaires whose time is up and sets one timer for the next. With two
   * settled at 10000 and 11500 ms, a run at 11500 waits 500 ms; the run at 12000 removes the first
   * and waits 1500 ms for the second.
   */
  #removeExpiredConfirmations(): void {
    const scope = this.#running?.scope;
    if (!scope) return;
    scope.remove("settled-cleanup");
    let { requests } = this.getSnapshot();
    let nextInMs = Infinity;
    // The loop walks the map it began with, even when `requests` is reassigned inside.
    for (const [id, entry] of requests) {
      if (entry.status !== "settled" || !entry.questionnaireSubmitted) continue;
      const remainingMs = entry.settledAt + submittedShownMs - Date.now();
      if (remainingMs <= 0) requests = withoutEntry(requests, id);
      else nextInMs = Math.min(nextInMs, remainingMs);
    }
    this.#publish({ requests });
    if (nextInMs === Infinity) return;
    const timer = setTimeout(() => this.#removeExpiredConfirmations(), nextInMs);
    scope.replace("settled-cleanup", () => clearTimeout(timer));
  }

  #withoutResponding(id: string) {
    return { respondingRequestIds: withoutMember(this.getSnapshot().respondingRequestIds, id) };
  }

  /**
   * Listeners hear of a change only if one of the three fields is a different reference, so
   * callers may pass on unchanged values.
   */
  #publish(changes: Partial<UserInputSnapshot>): void {
    const current = this.getSnapshot();
    const next = { ...current, ...changes };
    const isSame =
      next.requests === current.requests &&
      next.isLoaded === current.isLoaded &&
      next.respondingRequestIds === current.respondingRequestIds;
    if (!isSame) this.#state.setState(next);
  }
}

/**
 * Keyed weakly, so an entry here doesn't keep a window's state store in memory.
 */
const stores = new WeakMap<WindowStateStore, UserInputRequestStore>();

/** Returns the one store of a window; the services count only for the first call. */
export function getUserInputRequestStore({
  store,
  ...services
}: { store: WindowStateStore } & Services): UserInputRequestStore {
  const known = stores.get(store) ?? new UserInputRequestStore(services);
  stores.set(store, known);
  return known;
}
