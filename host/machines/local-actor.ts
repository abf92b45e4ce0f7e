/*
 * Runs one state machine for one key. An event passes the gate's checks in enqueue, gets a
 * generation and a continuation, and goes to the dispatcher, which runs the transition, takes over
 * the new state and starts the commands. Commands answer through sinks, whose events come back by
 * the same way. Until activate is called, events from the context and the sinks are put aside.
 * Disposal happens once, on request or by a retention timer, and runs its steps in a fixed order.
 */
import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type { Clock } from "#bridge/shared/state/clock.ts";
import {
  immediateScheduler,
  isThenable,
  StateMachineDispatcher,
} from "#bridge/shared/state/dispatcher.ts";
import { KeyedTimerSet } from "#bridge/shared/state/keyed-timer-set.ts";
import { TaskScope } from "#bridge/shared/state/task-scope.ts";
import { createTransitionTraceObserver } from "#bridge/shared/state/transition-trace.ts";
import {
  type ActorAdmission,
  ActorAdmissionError,
  type ActorTicket,
  checkAdmission,
  refusedTicket,
} from "./actor-admission.ts";
import type { GateGeneration, KeyedAdmissionGate } from "./admission-gate.ts";
import { type CapturedSink, createCapturedSink, type SinkRevisionPolicy } from "./captured-sink.ts";
import { Continuation, scheduleTracked } from "./continuation.ts";
import type {
  ActorDisposalCause,
  ActorDisposalRecord,
  ActorMetadata,
  MachineContext,
  MachineDefinition,
  MachineTypes,
  Retention,
} from "./definition.ts";
import { runEveryStep } from "./disposal.ts";

/** What an actor needs of the host that holds it. */
export interface ActorSurroundings {
  readonly gate: KeyedAdmissionGate;
  /** The text of the actor's key. */
  readonly keyText: string;
  readonly clock: Clock;
  readonly ids: IdSource;
  /** A command runner gave no promise, so nobody can tell when its work ends. */
  onUntrackedCommand(): void;
  onDisposed(record: ActorDisposalRecord): void;
  /** The very last sign of the actor. */
  onGone(): void;
  report(failure: unknown): void;
}

/** An event on its way to the transition. */
interface AdmittedEvent<Event> {
  event: Event;
  /**
   * The sinks of the commands that follow from the event inherit this generation.
   */
  generation: GateGeneration;
  /**
   * The gate tracks its `settled` promise, and that is how a fence knows of the event.
   */
  continuation: Continuation;
}

type Dispatcher<T extends MachineTypes> = StateMachineDispatcher<
  T["state"],
  AdmittedEvent<T["event"]>,
  T["command"],
  T["outcome"]
>;

/** One running machine for one key; only the actor host makes it. */
export class LocalActor<T extends MachineTypes = MachineTypes> {
  readonly actorInstanceId: string;
  readonly #tasks = new TaskScope();
  readonly #timers: KeyedTimerSet<T["event"]>;
  /** Ends the actor once nobody needs it. */
  readonly #retention: KeyedTimerSet<"idle" | "terminal">;
  readonly #definition: MachineDefinition<T>;
  readonly #key: T["key"];
  readonly #surroundings: ActorSurroundings;
  readonly #dispatcher: Dispatcher<T>;
  #state: T["state"];
  /**
   * Rises only when a transition gives another state object, while the transaction sequence rises
   * with each transition. Example: of two events only the second changes the state, so the
   * revision is 1 and the sequence is 2.
   */
  #revision = 0;
  #transactionSequence = 0;
  #subscribers = 0;
  /** What was sent while the actor was being built; null once it is in use. */
  #deferred: (() => void)[] | null = [];
  #disposal: Promise<void> | null = null;

  constructor(definition: MachineDefinition<T>, key: T["key"], surroundings: ActorSurroundings) {
    const { clock, ids } = surroundings;
    this.#definition = definition;
    this.#key = key;
    this.#surroundings = surroundings;
    this.actorInstanceId = ids.next(`${definition.id}-actor`);
    this.#timers = new KeyedTimerSet(clock);
    this.#retention = new KeyedTimerSet(clock);
    // Has to come before the dispatcher, which starts from this state and whose context reads it.
    this.#state = definition.initialState(key);
    // The hooks of the definition run in here and may have started timers or tasks before one of
    // them throws, so these have to be ended.
    try {
      this.#dispatcher = this.#createDispatcher();
    } catch (error) {
      throw this.#abandon(error);
    }
  }

  getSnapshot(): T["state"] {
    return this.#state;
  }

  getMetadata(): ActorMetadata {
    return {
      actorInstanceId: this.actorInstanceId,
      snapshotRevision: this.#revision,
      transactionSequence: this.#transactionSequence,
    };
  }

  /** Is notified of every new state; the actor is not idle meanwhile. */
  subscribe(listener: () => void): () => void {
    // An actor that is ending takes no subscriber: the count stays as it is, and the returned
    // function does nothing.
    if (this.isDisposing() || !this.#dispatcher.isAccepting()) return () => {};
    // Only the idle timer is stopped. A terminal actor still ends on time, whoever is subscribed.
    this.#retention.remove("idle");
    this.#subscribers += 1;
    const unsubscribe = this.#dispatcher.subscribe(listener);
    let subscribed = true;
    return () => {
      // A second call must not lower the count again, or the actor would seem idle while others
      // still listen.
      if (!subscribed) return;
      subscribed = false;
      unsubscribe();
      this.#subscribers -= 1;
      this.#reconcileRetention();
    };
  }

  send(event: T["event"], admission?: ActorAdmission): void {
    this.enqueue(event, admission);
  }

  /** Every event enters here. A refusal is a ticket too. */
  enqueue(event: T["event"], admission: ActorAdmission = {}): ActorTicket<T["state"]> {
    let admitted: AdmittedEvent<T["event"]>;
    try {
      admitted = checkAdmission(() => this.#admit(event, admission));
    } catch (error) {
      return refusedTicket(error);
    }

    let settledMetadata: ActorMetadata | undefined;
    const { settled } = this.#dispatcher.enqueue(
      admitted,
      () => {
        // Kept from the moment the dispatcher calls back, so later transitions don't change what
        // the ticket tells. Until then the ticket gives undefined.
        settledMetadata = this.getMetadata();
        admission.onSettled?.(settledMetadata);
      },
      admission.dispatchContext,
    );
    void settled.then((result) => {
      admitted.continuation.observeTicket();
      // The event may have led into a terminal state or out of one, so the timers are checked
      // again.
      if (result.kind !== "disposed") this.#reconcileRetention();
    });
    return { settled, getSettledMetadata: () => settledMetadata };
  }

  /** For work that begins now and reports later. */
  captureSink(options: { revisionPolicy?: SinkRevisionPolicy } = {}): CapturedSink<T["event"]> {
    const { gate, keyText } = this.#surroundings;
    // The generation is taken now and travels with the sink, so the gate judges later events by
    // the time of the capture.
    return this.#createSink(gate.captureGeneration(keyText), options.revisionPolicy);
  }

  /** Runs outside work as part of the sink's era: a fence of the key waits for it. */
  trackCaptured<R>(
    { actor, admissionGeneration }: CapturedSink,
    work: () => Promise<R>,
  ): Promise<R> {
    const { gate, keyText } = this.#surroundings;
    // The same instance is not enough if the sink names a revision: a change of state since then
    // is refused, before the work begins.
    if (!this.#isAt(actor))
      throw new ActorAdmissionError(
        "stale-actor-revision",
        "Captured external work does not target the current actor revision",
      );
    return gate.trackCaptured(keyText, admissionGeneration, work);
  }

  /** Delivers what was sent while the actor was being built. */
  activate(generation: GateGeneration): void {
    const { gate, keyText } = this.#surroundings;
    const deferred = this.#deferred ?? [];
    // Cleared before the loop, so what the deliveries send goes straight to enqueue and not into
    // the list being walked. A second activation finds nothing to deliver.
    this.#deferred = null;
    for (const deliver of deferred) {
      // Asked before each delivery, since an earlier one may have made the generation outdated.
      // The remaining events are then dropped.
      if (!gate.isGenerationCurrent(keyText, generation)) break;
      deliver();
    }
    this.#reconcileRetention();
  }

  isDisposing(): boolean {
    return this.#disposal !== null;
  }

  /** Ends the actor at once for all who send; the steps of the disposal follow. */
  dispose(cause: ActorDisposalCause): Promise<void> {
    // The first cause wins. A later call gets the same promise, and its own cause is ignored.
    if (!this.#disposal) {
      // The record is made at once, so all steps see the state and metadata of the moment when the
      // disposal was asked for.
      this.#disposal = this.#runDisposal({
        key: this.#key,
        cause,
        metadata: this.getMetadata(),
        snapshot: this.#state,
      });
      this.#dispatcher.stopAdmission();
      this.#retention.dispose();
    }
    return this.#disposal;
  }

  async #runDisposal(record: ActorDisposalRecord<T>): Promise<void> {
    const { id, lifecycle } = this.#definition;
    // Example: with the cause "idle" the flush always runs, with "shutdown" only if
    // flushOnShutdown is set.
    const flushes = record.cause !== "shutdown" || lifecycle.flushOnShutdown;
    // Gives way once, so that dispose has stored the promise and stopped admission before the
    // first step runs. A hook that calls dispose again thus gets the running disposal and doesn't
    // start another.
    await Promise.resolve();
    try {
      // The order counts: waiters are settled while timers and tasks still exist, the flush comes
      // after both are disposed, and the dispatcher goes before the disposal is announced.
      await runEveryStep(
        [
          () => lifecycle.settleWaiters?.(record),
          () => lifecycle.projectTerminal?.(record),
          () => this.#timers.dispose(),
          () => this.#tasks.dispose(),
          () => (flushes ? lifecycle.flush?.(record) : undefined),
          () => this.#dispatcher.dispose(),
          () => lifecycle.onDisposed?.(record),
          () => this.#surroundings.onDisposed(record),
        ],
        `Actor ${id} disposal failed`,
      );
    } finally {
      // Must happen even if steps failed. The failure still rejects the promise that dispose
      // returned.
      this.#surroundings.onGone();
    }
  }

  /** Undoes a construction that failed. */
  #abandon(error: unknown): unknown {
    this.#timers.dispose();
    // A failing clean-up must not hide the first error, so both are combined, the original one
    // first. The result is returned because the constructor throws it.
    try {
      this.#tasks.dispose();
      return error;
    } catch (cleanUpError) {
      const message = `Actor ${this.#definition.id} construction failed`;
      return new AggregateError([error, cleanUpError], message);
    }
  }

  #createDispatcher(): Dispatcher<T> {
    const definition = this.#definition;
    const { id } = definition;
    // These functions are called without their object, so an implementation must not depend on
    // `this`.
    const { keyText, onUntrackedCommand, report } = this.#surroundings;
    // The hooks below get this context while #dispatcher is still unset. What they send must
    // therefore wait in #deferred.
    const context = this.#createContext();
    const observer = definition.createObserver?.(context);
    const beforeCommit = definition.createBeforeCommit?.(context);
    const publishOutcome = definition.createOutcomePublisher?.(context);
    const runner = definition.createCommandRunner(context);
    const scheduler = definition.createScheduler?.(this.#key) ?? immediateScheduler();
    const trace = createTransitionTraceObserver(id, keyText);
    /** The event of the latest transition. */
    let current: AdmittedEvent<T["event"]>;
    /** The event that asked for the command which is being started. */
    let cause: AdmittedEvent<T["event"]>;

    return new StateMachineDispatcher({
      initialState: this.#state,
      transition: (state, admitted) => {
        // The scheduler is given commands but not their event, so the event is remembered here.
        current = admitted;
        // Counted first, so a transition that throws counts as well.
        this.#transactionSequence += 1;
        return definition.transition(state, admitted.event, this.#key);
      },
      scheduler: {
        schedule: (batch, run) => {
          // Copied at once, because a scheduler may start the batch later, when `current` already
          // holds another event.
          const event = current;
          const start = (command: T["command"]) => {
            // Set anew before each start, since batches of different events may take turns.
            // runCommand reads it to find the event behind its command.
            cause = event;
            return run(command);
          };
          return scheduleTracked(scheduler, batch, start, event.continuation);
        },
      },
      runCommand: (command) => {
        // The generation is that of the event which asked for the command, but the metadata is
        // read when the command starts.
        const sink = this.#createSink(cause.generation, definition.commandSinkRevisionPolicy);
        const work = runner(command, sink.send);
        // Any result that is not thenable counts, also the undefined of a runner whose work is
        // already over.
        if (!isThenable(work)) onUntrackedCommand();
        return work;
      },
      beforeCommit,
      project: (state) => {
        // Compared by identity: a state changed in place would neither raise the revision nor
        // count as new.
        if (state === this.#state) return;
        this.#state = state;
        this.#revision += 1;
      },
      observer: {
        onTransitionApplied: (transition) => {
          // Observers get the bare event, without the generation and continuation around it.
          const step = { ...transition, event: transition.event.event };
          trace.onTransitionApplied?.(step);
          observer?.onTransitionApplied?.(step);
        },
        onEventIgnored: (transition) => {
          const step = { ...transition, event: transition.event.event };
          trace.onEventIgnored?.(step);
          observer?.onEventIgnored?.(step);
        },
      },
      publishOutcome,
      reportError: report,
    });
  }

  #createContext(): MachineContext<T> {
    return Object.freeze<MachineContext<T>>({
      key: this.#key,
      actorInstanceId: this.actorInstanceId,
      ids: this.#surroundings.ids,
      tasks: this.#tasks,
      timers: this.#timers,
      getMetadata: () => this.getMetadata(),
      getSnapshot: () => this.#state,
      // The empty admission lets #admit take the generation at the time of sending, not that of
      // the context's creation.
      send: (event) => this.#deliver(event, () => ({})),
      captureSink: (options) => this.captureSink(options),
    });
  }

  #createSink(
    generation: GateGeneration,
    revisionPolicy: SinkRevisionPolicy = "captured",
  ): CapturedSink<T["event"]> {
    return createCapturedSink(this.getMetadata(), generation, revisionPolicy, (event, admission) =>
      this.#deliver(event, admission),
    );
  }

  #deliver(event: T["event"], admission: () => ActorAdmission): void {
    // The admission is asked for at delivery, so a deferred event is judged by what holds then.
    // Direct calls of send and enqueue are not deferred.
    if (this.#deferred) this.#deferred.push(() => this.send(event, admission()));
    else this.send(event, admission());
  }

  /** Throws the refusal; an admitted event holds up the fences of its key. */
  #admit(
    event: T["event"],
    { generation: captured, expected }: ActorAdmission,
  ): AdmittedEvent<T["event"]> {
    const { gate, keyText } = this.#surroundings;
    const generation = captured ?? gate.captureGeneration(keyText);
    if (captured) gate.assertCapturedDispatchAllowed(keyText, event, captured);
    else gate.assertDispatchAllowed(keyText, event);
    // The gate has been asked before, so a sender that is both fenced out and stale gets the
    // gate's refusal.
    if (expected && !this.#isAt(expected)) throw this.#staleError(expected);
    const continuation = new Continuation();
    // Comes after all checks. The continuation of a refused event would never settle, and a fence
    // of the key would wait for it.
    void gate.trackCaptured(keyText, generation, () => continuation.settled);
    return { event, generation, continuation };
  }

  #staleError({ actorInstanceId }: NonNullable<ActorAdmission["expected"]>): ActorAdmissionError {
    const { id } = this.#definition;
    return actorInstanceId === this.actorInstanceId
      ? new ActorAdmissionError(
          "stale-actor-revision",
          `Actor ${id} changed after the producer sink was captured`,
        )
      : new ActorAdmissionError("stale-actor-instance", `Actor ${id} was recreated`);
  }

  #isAt({
    actorInstanceId,
    snapshotRevision = this.#revision,
  }: NonNullable<ActorAdmission["expected"]>): boolean {
    return actorInstanceId === this.actorInstanceId && snapshotRevision === this.#revision;
  }

  #reconcileRetention(): void {
    if (this.isDisposing()) return;
    const { idleEviction, isTerminal, terminalRetention } = this.#definition.lifecycle;
    let terminal: boolean;
    // If the definition can't tell, the failure is reported and both timers stay as they are.
    try {
      terminal = isTerminal?.(this.#state) ?? false;
    } catch (error) {
      this.#surroundings.report(error);
      return;
    }
    // At most one of the two timers may run, so the one that doesn't fit the state goes first.
    // Subscribers hold off the idle timer, but not the terminal one.
    this.#retention.remove(terminal ? "idle" : "terminal");
    if (terminal) this.#disposeLater("terminal", terminalRetention);
    else if (this.#subscribers === 0) this.#disposeLater("idle", idleEviction);
  }

  #disposeLater(cause: "idle" | "terminal", retention: Retention): void {
    // A timer that runs is not started again, so further events don't prolong it. Example: with a
    // delay of 1000 ms, an event at 600 ms leaves the end at 1000 ms, not 1600 ms.
    if (retention.kind === "retain" || this.#retention.has(cause)) return;
    this.#retention.replace(
      cause,
      undefined,
      retention.delayMs,
      () => cause,
      () => void this.dispose(cause).catch(this.#surroundings.report),
    );
  }
}
