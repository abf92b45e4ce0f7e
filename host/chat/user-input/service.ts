/*
 * Keeps one state per request id, moves it on by passing events through `userInputTransition`, and
 * carries out the commands that come back: broadcasts, deadline timers, storing a lasting consent
 * and releasing whoever waits in `park`. The methods that change a request all go through
 * `#dispatch`, which stores the new state before it runs the commands. A caller first calls
 * `request` and then parks on the returned id; an answer that arrives in between is not lost,
 * because its promise stays in `#parks`. Settled states are kept for a while, so a late event is
 * recognised as late rather than as unknown.
 */
import {
  type PendingUserInputRequest,
  userInputEvents,
  type UserInputRequest,
  type UserInputResponse,
} from "#bridge/contracts/user-input.ts";
import { notFoundError } from "#bridge/shared/errors.ts";
import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type { Clock } from "#bridge/shared/state/clock.ts";
import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import {
  isOpenUserInput,
  type UserInputCommand,
  type UserInputEvent,
  type UserInputRequestState,
  userInputTransition,
  type UserInputValue,
} from "./transition.ts";

/**
 * The conditional type distributes over the union, so each kind of request keeps its own fields. A
 * plain `Omit` on the union would keep only the keys that all kinds share.
 */
type WithoutIdentity<T> = T extends unknown ? Omit<T, "requestId" | "deadlineAt"> : never;
export type NewUserInputRequest = WithoutIdentity<UserInputRequest>;

type ConsentRequest = Extract<UserInputRequest, { kind: "agent-consent" | "mcp-consent" }>;

export interface DueFollowUp {
  requestId: string;
  chatId: number;
  prompt: string;
}

export interface UserInputServiceOptions {
  clock: Clock;
  idSource: IdSource;
  /**
   * `#run` takes this function and `persistAlways` off the options object before it calls them, so
   * neither may rely on `this`.
   */
  broadcast(channel: string, payload: unknown): void;
  /** Stores that the tool of a consent request may always run. */
  persistAlways(descriptor: UserInputRequest): void;
  /**
   * Hears of each failed command as it happens, including later ones whose error `#dispatch` does
   * not throw.
   */
  onCommandError(command: UserInputCommand, error: unknown): void;
}

const minute = 60_000;
/**
 * Time to answer in milliseconds, so `5 * minute` is 300,000. The `Record` type makes a new kind
 * fail to compile until it has an entry here.
 */
const deadlines: Record<UserInputRequest["kind"], number> = {
  "mcp-consent": 5 * minute,
  "agent-consent": 5 * minute,
  questionnaire: 5 * minute,
  "mission-approval": 10 * minute,
  // No turn waits for it, and the user may first have to open an account.
  integration: 24 * 60 * minute,
  "test-assertions": 30 * minute,
};

/** How many settled requests are remembered, for callers that park late. */
const settledLimit = 1000;

/** Holds each question to the user from the moment it is asked until it is settled. */
export class UserInputService {
  readonly #options: UserInputServiceOptions;
  readonly #states = new Map<string, UserInputRequestState>();
  /**
   * Created by `request`, resolved by the `resolve-park` command, and removed once `park` has
   * handed out the value.
   */
  readonly #parks = new Map<string, PromiseWithResolvers<UserInputValue>>();
  /**
   * Handles from `clock.schedule`. An armed follow-up has none, as its answer cancelled the
   * deadline.
   */
  readonly #deadlines = new Map<string, unknown>();
  /**
   * In the order of settling, oldest first; `#rememberSettled` forgets from the front.
   */
  readonly #settledIds: string[] = [];
  readonly #followUpListeners = new Set<(followUp: DueFollowUp) => void>();
  readonly #refusalListeners = new Set<(consent: ConsentRequest) => void>();
  readonly #trace = createTransitionTraceObserver<
    UserInputRequestState,
    UserInputEvent,
    UserInputCommand
  >("user_input");

  constructor(options: UserInputServiceOptions) {
    this.#options = options;
  }

  /** Shows the request in every window and returns its id. An open one of that id is replaced. */
  request(
    fields: NewUserInputRequest,
    requestId = this.#options.idSource.next(fields.kind),
  ): string {
    const deadlineMs = deadlines[fields.kind];
    // With the clock at 1,000 a questionnaire gets a `deadlineAt` of 301,000, while the timer runs
    // on the 300,000 of `deadlineMs`.
    const descriptor = { ...fields, requestId, deadlineAt: this.#options.clock.now() + deadlineMs };
    // Must come before the new promise is stored: replacing an open request resolves the promise
    // found under this id with null, which has to be the old one.
    this.#dispatch(requestId, { type: "requested", descriptor, deadlineMs });
    this.#parks.set(requestId, Promise.withResolvers());
    return requestId;
  }

  /** Waits for the answer, which is handed out once. An abort withdraws the request. */
  async park(requestId: string, signal?: AbortSignal): Promise<UserInputValue> {
    const park = this.#parks.get(requestId);
    // Either the id is unknown or its answer has already been handed out.
    if (!park) return null;
    const withdraw = () => void this.#dispatch(requestId, { type: "chat-swept" });
    // A signal that is already aborted fires no more events, so the withdrawal is made directly.
    // If the request was answered before, the event is ignored and the caller still gets the
    // answer.
    if (signal?.aborted) withdraw();
    signal?.addEventListener("abort", withdraw);
    const value = await park.promise;
    signal?.removeEventListener("abort", withdraw);
    // While this call waited, the id may have been requested again. The newer promise then belongs
    // to another caller and has to stay.
    if (this.#parks.get(requestId) === park) this.#parks.delete(requestId);
    return value;
  }

  respond(requestId: string, response: UserInputResponse): void {
    if (!this.#dispatch(requestId, { type: "human-decided", response }))
      throw notFoundError(`No pending user-input request: ${requestId}`);
  }

  /** Returns false when the user was faster. */
  classifierDecided(requestId: string, approved: boolean, reason?: string): boolean {
    // A disapproval that arrives in time also returns true, but leaves the request open for the
    // user to decide.
    return this.#dispatch(requestId, { type: "classifier-decided", approved, reason });
  }

  /** Withdraws what a failed turn left open. The database that an earlier answer asked for is still wanted. */
  sweepChat(chatId: number): void {
    // This spares integration requests in every open state, so an armed follow-up survives too.
    // `settleChat` makes no such exception.
    const ofTurn = this.#pendingOf(chatId).filter(
      ({ descriptor }) => descriptor.kind !== "integration",
    );
    this.#dispatchAll(ofTurn, { type: "chat-swept" });
  }

  settleChat(chatId: number): void {
    this.#dispatchAll(this.#pendingOf(chatId), { type: "chat-swept" });
  }

  settleAll(): void {
    this.#dispatchAll(this.getPending(), { type: "chat-swept" });
  }

  /** Makes the chat's armed follow-ups due. */
  streamFinished(chatId: number): void {
    // Requests that still await an answer, or are already due, ignore this event.
    this.#dispatchAll(this.#pendingOf(chatId), { type: "stream-finished" });
  }

  followUpDispatched(requestId: string): void {
    if (!this.#dispatch(requestId, { type: "follow-up-dispatched" }))
      throw notFoundError(`No due user-input request: ${requestId}`);
  }

  followUpRejected(requestId: string): void {
    // A follow-up may have been settled, for instance by `settleChat`, before its rejection is
    // reported. That is accepted quietly, while an unknown, unanswered or merely armed request
    // throws.
    if (this.#states.get(requestId)?.status === "settled") return;
    if (!this.#dispatch(requestId, { type: "follow-up-rejected" }))
      throw notFoundError(`No live user-input follow-up: ${requestId}`);
  }

  /** The follow-up of the request, while it is due. */
  dueFollowUp(requestId: string): DueFollowUp | undefined {
    const state = this.#states.get(requestId);
    if (state?.status !== "due") return undefined;
    return { requestId, chatId: state.descriptor.chatId, prompt: state.followUpPrompt };
  }

  /** The listener sends the prompt into the chat. Returns the function that removes it. */
  onFollowUpDue(listener: (followUp: DueFollowUp) => void): () => void {
    this.#followUpListeners.add(listener);
    return () => void this.#followUpListeners.delete(listener);
  }

  /** Tells of each consent that the user declines, or does not give in time. */
  onConsentRefused(listener: (consent: ConsentRequest) => void): () => void {
    this.#refusalListeners.add(listener);
    return () => void this.#refusalListeners.delete(listener);
  }

  getPending(): PendingUserInputRequest[] {
    // Armed and due requests count as pending as well, and still carry their original
    // `deadlineAt`.
    return [...this.#states.values()]
      .filter(isOpenUserInput)
      .map((state) => ({ ...state, deadlineAt: state.descriptor.deadlineAt }));
  }

  dispose(): void {
    // Has to run before the maps are cleared: it cancels the timers and resolves the waiting parks
    // with null, for which it needs their entries.
    this.settleAll();
    this.#states.clear();
    this.#parks.clear();
    this.#settledIds.length = 0;
  }

  #pendingOf(chatId: number): PendingUserInputRequest[] {
    return this.getPending().filter(({ descriptor }) => descriptor.chatId === chatId);
  }

  #dispatchAll(requests: PendingUserInputRequest[], event: UserInputEvent): void {
    for (const { descriptor } of requests) this.#dispatch(descriptor.requestId, event);
  }

  /** Returns whether the event was taken. Throws a command's failure after all commands ran. */
  #dispatch(requestId: string, event: UserInputEvent): boolean {
    // An id without a state counts as idle, in which only `requested` is accepted.
    const previous = this.#states.get(requestId) ?? { status: "idle" };
    const result = userInputTransition(previous, event);
    if (result.kind === "ignored") {
      this.#trace.onEventIgnored?.({ state: previous, event, reason: result.reason });
      return false;
    }
    const { state, commands } = result;
    this.#trace.onTransitionApplied?.({ previous, event, state, commands });
    // Stored before listeners and commands run, so that one that calls back into the service, such
    // as a follow-up listener calling `followUpDispatched`, meets the new state.
    this.#states.set(requestId, state);
    if (state.status === "settled") this.#rememberSettled(requestId);
    // The descriptor is taken from the previous state because a settled one no longer has it. The
    // `toolName` check narrows it to the two consent kinds.
    if (isOpenUserInput(previous) && "toolName" in previous.descriptor && isRefusal(event))
      for (const listener of this.#refusalListeners) listener(previous.descriptor);

    const failures: unknown[] = [];
    for (const command of commands) {
      // A consent that could not be stored is not acted on.
      const isVoid = command.type === "resolve-park" && failures.length > 0;
      try {
        // For "accept-always" the commands are persist, cancel, broadcast, resolve. If persisting
        // throws, the other three still run, but the park receives null instead of the acceptance.
        this.#run(requestId, isVoid ? { ...command, value: null } : command);
      } catch (error) {
        this.#options.onCommandError(command, error);
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
    return true;
  }

  #run(requestId: string, command: UserInputCommand): void {
    const { broadcast, clock, persistAlways } = this.#options;
    const { requested, armed, classified, settled, followUpDue } = userInputEvents;
    switch (command.type) {
      case "broadcast-requested":
        broadcast(requested.channel, command.descriptor);
        break;
      case "broadcast-armed":
        broadcast(armed.channel, { requestId, followUpPrompt: command.followUpPrompt });
        break;
      case "broadcast-classified":
        broadcast(classified.channel, { requestId, reason: command.reason });
        break;
      case "broadcast-settled":
        broadcast(settled.channel, { requestId, outcome: command.outcome });
        break;
      case "broadcast-follow-up-due": {
        const followUp = { requestId, chatId: command.chatId, prompt: command.prompt };
        broadcast(followUpDue.channel, followUp);
        this.#followUpListeners.forEach((listener) => listener(followUp));
        break;
      }
      case "persist-always":
        persistAlways(command.descriptor);
        break;
      case "resolve-park":
        // A promise resolves only once. When an answered follow-up settles later, the null of that
        // second command therefore changes nothing.
        this.#parks.get(requestId)?.resolve(command.value);
        break;
      case "schedule-deadline": {
        const expire = () => void this.#dispatch(requestId, { type: "timed-out" });
        this.#deadlines.set(requestId, clock.schedule(expire, command.ms));
        break;
      }
      case "cancel-deadline":
        // The handle's type is unknown, so the presence of the key, not the value, tells whether a
        // deadline is running.
        if (this.#deadlines.has(requestId)) clock.cancel(this.#deadlines.get(requestId));
        this.#deadlines.delete(requestId);
    }
  }

  #rememberSettled(requestId: string): void {
    this.#settledIds.push(requestId);
    if (this.#settledIds.length <= settledLimit) return;
    const oldest = this.#settledIds.shift()!;
    // The 1,001st settled id pushes out the first. If that id has been requested again and is
    // open, its state and promise must stay.
    if (this.#states.get(oldest)?.status !== "settled") return;
    this.#states.delete(oldest);
    this.#parks.delete(oldest);
  }
}

/**
 * A timeout counts as a refusal, but a sweep or a classifier's verdict does not. Answers without a
 * `decision`, such as those to a questionnaire, never do.
 */
function isRefusal(event: UserInputEvent): boolean {
  if (event.type !== "human-decided") return event.type === "timed-out";
  return "decision" in event.response && event.response.decision === "decline";
}
