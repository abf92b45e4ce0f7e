/*
 * Runs a state machine: events go into a queue, and a single drain loop takes each through
 * transition, validation, commit, projection, outcomes, listeners, observer and scheduling of
 * commands. Commands run through the scheduler and answer by sending new events, which join the
 * same queue. Hooks supplied by the owner run guarded, so that their errors become reports and do
 * not break the loop. Stopping admission is what ends the loop: later events, and those still
 * queued, settle as disposed.
 */
import { SnapshotStore } from "./snapshot-store.ts";
import {
  type AppliedTransition,
  type TransitionResult,
  validateTransitionResult,
} from "./transition.ts";

type MaybePromise<T> = T | Promise<T>;

export interface CommandBatch<Command> {
  /** 1, 2, 3 and so on for each dispatcher. */
  sequence: number;
  commands: readonly Command[];
}

/** Decides when each command of a batch starts; `run` gives a promise that never fails. */
export interface CommandScheduler<Command> {
  schedule(
    batch: CommandBatch<Command>,
    run: (command: Command) => Promise<void>,
  ): MaybePromise<void>;
}

/** Starts all commands of a batch at once, in their order. */
export function immediateScheduler<Command>(): CommandScheduler<Command> {
  return {
    schedule: async ({ commands }, run) => {
      // A command starts running synchronously inside map, so an event that it sends before its
      // first await is queued behind the event being processed.
      await Promise.all(commands.map(run));
    },
  };
}

/** Comes with events that a window sent. */
export interface DispatchContext {
  messageId: string;
  correlationId?: string;
  causationId?: string;
}

export interface TransitionObserver<State, Event, Command> {
  onTransitionApplied?(transition: {
    previous: State;
    event: Event;
    state: State;
    commands: readonly Command[];
    dispatchContext?: DispatchContext;
  }): void;
  onEventIgnored?(transition: {
    state: State;
    event: Event;
    reason: string;
    dispatchContext?: DispatchContext;
  }): void;
}

/**
 * Synchronous, so that an outcome is out before anybody can see the new state. (Typed by methods,
 * which lets publishers of different machines share a table.)
 */
export type OutcomePublisher<Outcome> = { publish(outcome: Outcome): void }["publish"] & {
  /**
   * When present, this replaces the calls for single outcomes. It is called once per applied
   * transition, also with an empty list.
   */
  publishBatch?(outcomes: readonly Outcome[]): void;
};

/** How an event ended; a ticket never fails. */
export type DispatchResult<State> =
  | { kind: "applied"; state: State }
  | { kind: "ignored"; state: State; reason: string }
  | { kind: "failed"; stage: "transition" | "validation" | "before-admission"; error: unknown }
  | { kind: "disposed" };

export interface DispatchTicket<State> {
  settled: Promise<DispatchResult<State>>;
}

export interface DispatcherFailureReport<Command = unknown> {
  stage:
    | "subscriber"
    | "transition"
    | "validation"
    | "before-commit"
    | "scheduler"
    | "command"
    | "command-error-mapper"
    | "observer"
    | "outcome"
    | "projection";
  error: unknown;
  command?: Command;
}

export interface DispatcherOptions<State, Event, Command, Outcome> {
  initialState: State;
  transition(state: State, event: Event): TransitionResult<State, Command, Outcome>;
  scheduler: CommandScheduler<Command>;
  runCommand(command: Command, send: (event: Event) => void): MaybePromise<void>;
  /**
   * Cannot veto a commit by throwing, since the error is only reported. Stopping admission from
   * here does prevent the commit.
   */
  beforeCommit?(previous: State, next: State): void;
  /** Called with every committed state, before its outcomes are published. */
  project?(state: State): void;
  observer?: TransitionObserver<State, Event, Command>;
  publishOutcome?: OutcomePublisher<Outcome>;
  /** The event to send when a command fails unexpectedly. */
  mapUnexpectedCommandError?(command: Command, error: unknown): Event | undefined;
  reportError?(report: DispatcherFailureReport<Command>): void;
}

interface Entry<State, Event> {
  event: Event;
  dispatchContext: DispatchContext | undefined;
  /**
   * Called only for events that were processed; those dropped from the queue just have their
   * ticket resolved.
   */
  onSettled?(result: DispatchResult<State>): void;
  resolve(result: DispatchResult<State>): void;
}

const asynchronousPublisher = "Transition outcome publisher must be synchronous and non-thenable";

/**
 * Runs the events of one machine strictly one at a time, in their order of arrival. Events that
 * arrive from code which the dispatcher itself calls wait until the current one is settled.
 */
export class StateMachineDispatcher<State, Event, Command = never, Outcome = never> {
  readonly #options: DispatcherOptions<State, Event, Command, Outcome>;
  readonly #store: SnapshotStore<State>;
  readonly #queue: Entry<State, Event>[] = [];
  /**
   * True while a drain loop is on the stack. It keeps a nested send from starting a second loop,
   * and tells stopAdmission to leave the queue to the running one.
   */
  #processing = false;
  #accepting = true;
  #disposed = false;
  #nextBatchSequence = 1;

  constructor(options: DispatcherOptions<State, Event, Command, Outcome>) {
    const { publishOutcome } = options;
    // Catches only functions declared async. A plain function that returns a promise is found when
    // it is first called, in #refusePending.
    if (isAsyncFunction(publishOutcome) || isAsyncFunction(publishOutcome?.publishBatch))
      throw new Error(asynchronousPublisher);
    this.#options = options;
    this.#store = new SnapshotStore(options.initialState);
  }

  getSnapshot(): State {
    return this.#store.getSnapshot();
  }

  subscribe(listener: () => void): () => void {
    if (!this.#accepting) return () => {};
    // The guard keeps a throwing listener from stopping the listeners after it or the commit that
    // notifies them.
    return this.#store.subscribe(() => this.#guard("subscriber", listener));
  }

  isAccepting(): boolean {
    return this.#accepting;
  }

  isDisposed(): boolean {
    return this.#disposed;
  }

  send(event: Event, dispatchContext?: DispatchContext): void {
    this.enqueue(event, undefined, dispatchContext);
  }

  /** `onSettled` is notified of events that reached the machine, before any later event is processed. */
  enqueue(
    event: Event,
    onSettled?: (result: DispatchResult<State>) => void,
    dispatchContext?: DispatchContext,
  ): DispatchTicket<State> {
    if (!this.#accepting) return { settled: Promise.resolve({ kind: "disposed" }) };
    const { promise, resolve } = Promise.withResolvers<DispatchResult<State>>();
    this.#queue.push({ event, dispatchContext, onSettled, resolve });
    // Outside the loop, the event is processed before enqueue returns, so the caller can read the
    // new snapshot at once. Inside it, the event only waits in the queue.
    if (!this.#processing) this.#drain();
    return { settled: promise };
  }

  /** Runs one command of a batch, unless admission has stopped. */
  async executeCommand(command: Command): Promise<void> {
    if (!this.#accepting) return;
    try {
      // Events go through send, so those from a command that outlives the end of admission are
      // dropped by enqueue.
      await this.#options.runCommand(command, (event) => this.send(event));
    } catch (error) {
      this.#report({ stage: "command", error, command });
      this.#guard("command-error-mapper", () => {
        const event = this.#options.mapUnexpectedCommandError?.(command, error);
        if (event !== undefined) this.send(event);
      });
    }
  }

  /** Every event that has not been committed yet ends as "disposed". */
  stopAdmission(): void {
    this.#accepting = false;
    // During processing the current event must still settle with its own result, so the drain loop
    // empties the queue when it ends.
    if (!this.#processing) this.#disposePending();
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    // Admission has to end before the store is disposed, because a disposed store ignores new
    // states and a later event would look applied without being stored.
    this.stopAdmission();
    this.#store.dispose();
  }

  #drain(): void {
    this.#processing = true;
    try {
      while (this.#accepting) {
        const entry = this.#queue.shift();
        if (!entry) return;
        const result = this.#process(entry);
        try {
          entry.onSettled?.(result);
        } finally {
          // The ticket is resolved even when onSettled throws, so nobody waits on it forever.
          entry.resolve(result);
        }
      }
    } finally {
      this.#processing = false;
      // Reached with entries left when a hook, listener or onSettled stopped admission during the
      // loop.
      if (!this.#accepting) this.#disposePending();
    }
  }

  #disposePending(): void {
    // splice empties the queue before the first ticket is resolved, so no entry can be settled
    // twice.
    for (const entry of this.#queue.splice(0)) entry.resolve({ kind: "disposed" });
  }

  #process({ event, dispatchContext }: Entry<State, Event>): DispatchResult<State> {
    const previous = this.getSnapshot();
    // Spreading undefined adds nothing, so observers get no dispatchContext key for an event sent
    // without one.
    const context = dispatchContext && { dispatchContext };
    const result = this.#transition(previous, event);
    if (result.kind === "failed") return result;
    if (result.kind === "ignored") {
      const { reason } = result;
      this.#guard("observer", () =>
        this.#options.observer?.onEventIgnored?.({ state: previous, event, reason, ...context }),
      );
      return { kind: "ignored", state: previous, reason };
    }

    // The number is taken before the commit is certain. If beforeCommit stops admission, that
    // number is skipped: after batch 4, the next batch would be 6 had the machine gone on.
    const batch = this.#reserveBatch(result.commands);
    this.#guard("before-commit", () => this.#options.beforeCommit?.(previous, result.state));
    if (!this.#accepting) return { kind: "disposed" };
    this.#commit(previous, result);
    this.#guard("observer", () =>
      this.#options.observer?.onTransitionApplied?.({
        previous,
        event,
        state: this.getSnapshot(),
        commands: result.commands,
        ...context,
      }),
    );
    // Checked again because projection, publisher, listeners or observer may have stopped
    // admission since the commit. The state then stays applied, but its commands do not start.
    if (this.#accepting) this.#schedule(batch, (command) => this.executeCommand(command));
    return { kind: "applied", state: this.getSnapshot() };
  }

  #transition(
    previous: State,
    event: Event,
  ):
    | TransitionResult<State, Command, Outcome>
    | Extract<DispatchResult<State>, { kind: "failed" }> {
    // Moves on once the transition has returned, so that the catch block can tell a throwing
    // transition from a result that fails validation.
    let stage: "transition" | "validation" = "transition";
    try {
      const result = this.#options.transition(previous, event);
      stage = "validation";
      validateTransitionResult(previous, event, result);
      return result;
    } catch (error) {
      this.#report({ stage, error });
      return { kind: "failed", stage, error };
    }
  }

  #commit(previous: State, result: AppliedTransition<State, Command, Outcome>): void {
    // A frozen copy, so that neither the publisher nor the transition can change the list while it
    // is being published.
    const outcomes = Object.freeze([...(result.outcomes ?? [])]);
    const publish = () => {
      this.#guard("projection", () => this.#options.project?.(result.state));
      this.#publish(outcomes);
    };
    // The store ignores a state that it already holds and would not call publish. Calling it
    // directly still delivers the outcomes, without notifying listeners.
    if (result.state === previous) publish();
    else this.#store.setState(result.state, publish);
  }

  #publish(outcomes: readonly Outcome[]): void {
    const publisher = this.#options.publishOutcome;
    if (!publisher) return;
    if (publisher.publishBatch) {
      this.#guard("outcome", () => this.#refusePending(publisher.publishBatch?.(outcomes)));
      return;
    }
    // Each outcome has its own guard, so a failure on the first of three does not hold back the
    // other two.
    for (const outcome of outcomes)
      this.#guard("outcome", () => this.#refusePending(publisher(outcome)));
  }

  #refusePending(result: unknown): void {
    if (!isThenable(result)) return;
    // Handles a later rejection, which would otherwise go unhandled. The throw below reports the
    // refusal itself through the guard, so a promise that rejects leads to two reports.
    result.then(undefined, (error: unknown) => this.#report({ stage: "outcome", error }));
    throw new Error(asynchronousPublisher);
  }

  #reserveBatch(commands: readonly Command[]): CommandBatch<Command> {
    return { sequence: this.#nextBatchSequence++, commands: Object.freeze([...commands]) };
  }

  #schedule(batch: CommandBatch<Command>, run: (command: Command) => Promise<void>): void {
    this.#guard("scheduler", () => {
      const scheduled: unknown = this.#options.scheduler.schedule(batch, run);
      // The guard catches only synchronous errors, so the rejection of an asynchronous scheduler
      // is reported here. The loop does not wait for the scheduler to finish.
      if (isThenable(scheduled))
        scheduled.then(undefined, (error: unknown) => this.#report({ stage: "scheduler", error }));
    });
  }

  #guard(stage: DispatcherFailureReport["stage"], work: () => void): void {
    try {
      work();
    } catch (error) {
      this.#report({ stage, error });
    }
  }

  #report(report: DispatcherFailureReport<Command>): void {
    if (!this.#options.reportError) {
      console.error(`State-machine dispatcher ${report.stage} failure:`, report.error);
      return;
    }
    try {
      this.#options.reportError(report);
    } catch {
      // A failing report must not stop the machine that it reports on.
    }
  }
}

export function isThenable(value: unknown): value is PromiseLike<unknown> {
  // Any value with a then method counts, as it does for await. Optional chaining lets null and
  // undefined through as false.
  return typeof (value as PromiseLike<unknown> | undefined)?.then === "function";
}

function isAsyncFunction(value: unknown): boolean {
  return typeof value === "function" && value.constructor.name === "AsyncFunction";
}
