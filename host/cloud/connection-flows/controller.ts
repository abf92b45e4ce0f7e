/*
 * Keeps one connection state per provider and changes it only through `#dispatch`, which asks
 * `reduceConnectionFlow` whether a step applies. An applied step replaces the state, resets the
 * provider's timer and then informs the callback given to the constructor; an ignored one returns
 * false and changes nothing. A flow starts with `start`, becomes ready with `markPrepared`, and is
 * claimed by `claimReturn` before `completeTokenExchange` or `fail` ends it. Callers must keep the
 * `invocationRef` from `start`, as the later steps are matched by it.
 */
import {
  type ConnectionFlowFailureReason,
  type ConnectionFlowInvocationRef as FlowRef,
  type ConnectionFlowProvider as Provider,
  type ConnectionFlowSnapshot,
  type ConnectionFlowState,
  initialConnectionFlows,
} from "#bridge/contracts/connection-flow.ts";
import { createInvocationRef, defaultIdSource } from "#bridge/shared/invocation-ref.ts";
import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import { createLogger } from "#host/base/logging.ts";
import {
  type ConnectionFlowEvent,
  type DeviceCodePrompt,
  reduceConnectionFlow,
} from "./transition.ts";

const logger = createLogger("connection_flow");

/** How long the user has for the provider's page. GitHub's device code expires by itself. */
const returnTimeoutsMs: Partial<Record<Provider, number>> = { neon: 300_000, supabase: 300_000 };

/**
 * Holds each provider's attempt to connect an account. Every step names its attempt, so a late
 * result of an earlier one changes nothing. The steps return whether they were applied.
 */
export class ConnectionFlowController {
  readonly #onStateChange: (provider: Provider, state: ConnectionFlowState) => void;
  readonly #trace = createTransitionTraceObserver<ConnectionFlowState, ConnectionFlowEvent, never>(
    "connection_flow",
  );
  /**
   * Holds the latest timer of each provider; a cleared one may remain until it is replaced.
   */
  readonly #timers = new Map<Provider, NodeJS.Timeout>();
  #states = initialConnectionFlows;
  #isDisposed = false;

  constructor(onStateChange: (provider: Provider, state: ConnectionFlowState) => void) {
    this.#onStateChange = onStateChange;
  }

  getState(provider: Provider): ConnectionFlowState {
    return this.#states[provider];
  }

  getSnapshot(): ConnectionFlowSnapshot {
    return this.#states;
  }

  /** Whether a window that has seen this revision knows the current state. */
  isCurrent(provider: Provider, revision: number): boolean {
    // Each applied step brings a new revision. A window that still holds 0 after a start has moved
    // the flow to 2 is out of date. After `dispose` no revision is current.
    return !this.#isDisposed && this.getState(provider).revision === revision;
  }

  /** Joins the active flow if there is one. */
  start(provider: Provider): { invocationRef: FlowRef; started: boolean } {
    // Read before the dispatch, because a joined flow has to be reported under its own reference
    // and not under the one created below.
    const previous = this.getState(provider);
    const invocationRef = createInvocationRef("connection-flow", provider, defaultIdSource);
    const started = this.#dispatch(provider, { type: "start", invocationRef });
    // A disconnected state has no reference to join, so a start that was ignored there, as after
    // `dispose`, returns the fresh one with `started` false.
    return started || previous.status === "disconnected"
      ? { invocationRef, started }
      : { invocationRef: previous.invocationRef, started };
  }

  markPrepared(provider: Provider, invocationRef: FlowRef, prompt?: DeviceCodePrompt): boolean {
    return this.#dispatch(provider, { type: "prepared", invocationRef, ...prompt });
  }

  /**
   * Returns the flow that takes the tokens, if any. A deep link cannot name its flow, but a provider
   * has only one at a time.
   */
  claimReturn(provider: Provider, expected?: FlowRef): FlowRef | undefined {
    const state = this.getState(provider);
    // Covers returns before the flow is prepared, after it has ended, and a second return while
    // the first is being exchanged.
    if (state.status !== "awaiting-return") return undefined;
    // A caller that knows its flow passes `expected`, and the reducer checks it. Without it, the
    // waiting flow's own reference is used.
    const invocationRef = expected ?? state.invocationRef;
    const isClaimed = this.#dispatch(provider, { type: "return-received", invocationRef });
    return isClaimed ? invocationRef : undefined;
  }

  completeTokenExchange(provider: Provider, invocationRef: FlowRef): boolean {
    return this.#dispatch(provider, { type: "token-exchanged", invocationRef });
  }

  fail(
    provider: Provider,
    invocationRef: FlowRef,
    reason: ConnectionFlowFailureReason,
    message: string,
  ): boolean {
    return this.#dispatch(provider, { type: "fail", invocationRef, reason, message });
  }

  cancel(provider: Provider, invocationRef: FlowRef): boolean {
    return this.#dispatch(provider, { type: "cancel", invocationRef });
  }

  acknowledge(provider: Provider, invocationRef: FlowRef): boolean {
    return this.#dispatch(provider, { type: "acknowledge", invocationRef });
  }

  dispose(): void {
    // From here on `#dispatch` refuses every step, so work that finishes late can neither change a
    // state nor start a timer.
    this.#isDisposed = true;
    for (const timer of this.#timers.values()) clearTimeout(timer);
  }

  #dispatch(provider: Provider, event: ConnectionFlowEvent): boolean {
    if (this.#isDisposed) return false;
    const previous = this.getState(provider);
    const result = reduceConnectionFlow(previous, event);
    if (result.kind === "ignored") {
      logger.debug(`[${provider}] ignored flow event ${event.type}: ${result.reason}`);
      this.#trace.onEventIgnored?.({ state: previous, event, reason: result.reason });
      return false;
    }
    const { state } = result;
    // A new object is made each time, so snapshots handed out earlier, and the shared initial
    // value, stay as they were.
    this.#states = { ...this.#states, [provider]: state };
    // Comes before the callback, which may itself trigger another step. Resetting afterwards could
    // arm a timer for a state that this inner step has already left.
    this.#resetTimer(provider, state);
    logger.debug(
      `[${provider}] flow state -> ${state.status} (${event.invocationRef.operationId})`,
    );
    this.#onStateChange(provider, state);
    this.#trace.onTransitionApplied?.({ previous, event, state, commands: [] });
    return true;
  }

  #resetTimer(provider: Provider, state: ConnectionFlowState): void {
    clearTimeout(this.#timers.get(provider));
    const timeoutMs = returnTimeoutsMs[provider];
    // Only the wait for the provider's page is limited: for Neon and Supabase 300,000 ms, counted
    // from entering "awaiting-return". Providers without an entry get no timer.
    if (state.status !== "awaiting-return" || !timeoutMs) return;
    // The reference is fixed when the timer is set, so the timeout can only concern this attempt.
    const timeout = { type: "timeout", invocationRef: state.invocationRef } as const;
    this.#timers.set(
      provider,
      setTimeout(() => this.#dispatch(provider, timeout), timeoutMs),
    );
  }
}
