/*
 * Creates, finds and retires the actors of one placement and decides which events and watchers
 * reach them. Each registered machine has a record with its gate, its actors by key text, its
 * generation and a running disposal or fence; the methods work on that record. A call first checks
 * that its machine may be used, then looks up the key, and may build an actor in `#create`.
 * Machines have to be registered first, and typed calls must pass the same definition object.
 * Disposing a machine is temporary, disposing the host is final.
 */
import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type { Clock } from "#bridge/shared/state/clock.ts";
import type { DispatchContext } from "#bridge/shared/state/dispatcher.ts";
import {
  ActorAdmissionError,
  type ActorTicket,
  checkAdmission,
  refusedTicket,
} from "./actor-admission.ts";
import { type GateGeneration, KeyedAdmissionGate, type KeyFence } from "./admission-gate.ts";
import { Construction } from "./construction.ts";
import type {
  ActorDisposalCause,
  ActorDisposalRecord,
  ActorMetadata,
  MachineDefinition,
  MachineTypes,
} from "./definition.ts";
import { waitForEvery } from "./disposal.ts";
import {
  actorDisposing,
  actorMissing,
  assertNotFenced,
  disposeActors,
  fenceKey,
  findActor,
  hostDisposed,
  type HostedMachine,
  keyText,
  machineDisposing,
} from "./hosted-machine.ts";
import { LocalActor } from "./local-actor.ts";
import { beginMachineFence, type MachineFence } from "./machine-fence.ts";

export interface ActorHostOptions {
  placement: string;
  clock: Clock;
  ids: IdSource;
  reportError?(report: { machineId: string; key: unknown; failure: unknown }): void;
}

/** Captured before work that waits and handed back with it: what ended meanwhile refuses it. */
export interface AdmissionGeneration {
  /**
   * Goes up by one with each disposal of the machine: a capture that holds 0 is stale once the
   * number is 1, also after that disposal has ended.
   */
  machine: number;
  gate: GateGeneration;
}

export interface ActorDisposalNotice extends ActorDisposalRecord {
  machineId: string;
}

export interface FenceOptions<T extends MachineTypes> {
  /** The events that still come in while admitted work ends. */
  allowDuringDrain(event: T["event"]): boolean;
}

const disposalFailed = "ActorHost disposal failed";

/** Holds the actors of all machines of one placement, at most one for each key. */
export class ActorHost {
  readonly #options: ActorHostOptions;
  readonly #machines = new Map<string, HostedMachine>();
  readonly #disposalListeners = new Set<(notice: ActorDisposalNotice) => void>();
  /**
   * Never cleared once set, so the host stays closed after the promise has settled.
   */
  #disposal: Promise<void> | null = null;

  constructor(options: ActorHostOptions) {
    this.#options = options;
  }

  register<T extends MachineTypes>(definition: MachineDefinition<T>): void {
    const { id, host, lifecycle } = definition;
    const { placement } = this.#options;
    if (this.#disposal) throw hostDisposed();
    if (host !== placement) throw new Error(`Machine ${id} is placed in ${host}, not ${placement}`);
    // Without `isTerminal` nothing could tell when the retention period should begin.
    if (lifecycle.terminalRetention.kind === "dispose-after" && !lifecycle.isTerminal)
      throw new Error(`Machine ${id} requires isTerminal for bounded terminal retention`);
    if (this.#machines.has(id)) throw new Error(`Machine ${id} is already registered`);
    this.#machines.set(id, {
      definition,
      gate: new KeyedAdmissionGate(),
      actors: new Map(),
      untrackedKeys: new Set(),
      generation: 0,
      disposal: null,
      fence: null,
    });
  }

  /** Is notified of every actor that has been disposed, while it still holds its place. */
  onActorDisposed(listener: (notice: ActorDisposalNotice) => void): () => void {
    // The listeners form a set, so adding the same function twice has it called once, and one
    // removal is enough.
    this.#disposalListeners.add(listener);
    return () => void this.#disposalListeners.delete(listener);
  }

  captureAdmissionGeneration(machineId: string, key: unknown): AdmissionGeneration {
    const machine = this.#machine(machineId);
    this.#assertOpen(machine);
    return {
      machine: machine.generation,
      gate: machine.gate.captureGeneration(keyText(machine, key)),
    };
  }

  isAdmissionGenerationCurrent(
    machineId: string,
    key: unknown,
    generation: AdmissionGeneration,
  ): boolean {
    const machine = this.#machine(machineId);
    // The two disposal checks refuse work while something is closing; the two generations also
    // refuse it afterwards, when the machine is open again but the capture is from before.
    return (
      !this.#disposal &&
      !machine.disposal &&
      machine.generation === generation.machine &&
      machine.gate.isGenerationCurrent(keyText(machine, key), generation.gate)
    );
  }

  inspectAdmission(machineId: string, key: unknown) {
    const machine = this.#machine(machineId);
    return machine.gate.inspect(keyText(machine, key));
  }

  /** The actor of the key, made if need be. */
  ensure<T extends MachineTypes>(definition: MachineDefinition<T>, key: T["key"]): LocalActor<T> {
    const machine = this.#registered(definition);
    this.#assertOpen(machine);
    // Comes before the lookup, so a fenced machine refuses here even if the key has an actor.
    assertNotFenced(machine);
    const actor = findActor(machine, keyText(machine, key)) ?? this.#create(machine, key);
    return actor as LocalActor<T>;
  }

  /** For host code that has only the machine's id, as its definition is made with services. */
  ensureById<T extends MachineTypes>(machineId: string, key: T["key"]): LocalActor<T> {
    return this.ensure(this.#machine(machineId).definition, key) as LocalActor<T>;
  }

  /** The actor of the key if there is one that takes events. */
  peek<T extends MachineTypes = MachineTypes>(
    machineId: string,
    key: T["key"],
  ): LocalActor<T> | undefined {
    const machine = this.#machine(machineId);
    const actor = machine.actors.get(keyText(machine, key));
    // The entry may be the placeholder of an actor under construction, which is not a `LocalActor`
    // and counts as none.
    return actor instanceof LocalActor && !actor.isDisposing()
      ? (actor as LocalActor<T>)
      : undefined;
  }

  /** The actor for somebody who wants to watch it; the machine decides whether that makes one. */
  localRef<T extends MachineTypes>(
    definition: MachineDefinition<T>,
    key: T["key"],
    generation: AdmissionGeneration,
  ): LocalActor<T> {
    const machine = this.#registered(definition);
    const { id, lifecycle } = definition;
    this.#assertCurrent(id, key, generation, "acquiring");
    const text = keyText(machine, key);
    // A current generation is not enough, as one can be captured while a fence is up. The gate is
    // asked before the lookup, so an existing actor gets no new watchers during a fence either.
    checkAdmission(() => machine.gate.assertCreateAllowed(text, generation.gate));
    const actor = findActor(machine, text);
    if (!actor && !lifecycle.subscriptionCreates)
      throw new ActorAdmissionError(
        "subscription-does-not-create",
        `Subscription does not create ${id}`,
      );
    return (actor ?? this.#create(machine, key)) as LocalActor<T>;
  }

  /** Sends an event from outside. */
  dispatch<T extends MachineTypes>(
    definition: MachineDefinition<T>,
    key: T["key"],
    event: T["event"],
    expectedActorInstanceId?: string,
    dispatchContext?: DispatchContext,
  ): ActorTicket<T["state"]> {
    // Stays outside the wrapper, so a definition that is not registered throws instead of giving a
    // refused ticket.
    const machine = this.#registered(definition);
    const { id, lifecycle } = definition;
    return refusalAsTicket(() => {
      this.#assertOpen(machine);
      const actor = findActor(machine, keyText(machine, key));
      // Comes before the question of creation, because a new actor would have another instance id
      // than the one expected.
      if (!actor && expectedActorInstanceId !== undefined) throw actorMissing(id);
      if (!actor && !lifecycle.dispatchCreates)
        throw new ActorAdmissionError("dispatch-does-not-create", `Dispatch does not create ${id}`);
      const expected =
        expectedActorInstanceId === undefined
          ? undefined
          : { actorInstanceId: expectedActorInstanceId };
      return (actor ?? this.#create(machine, key)).enqueue(event, { expected, dispatchContext });
    });
  }

  /** Sends an event that was prepared for one state of one actor. */
  dispatchCaptured<T extends MachineTypes>(
    definition: MachineDefinition<T>,
    key: T["key"],
    event: T["event"],
    generation: AdmissionGeneration,
    expected: ActorMetadata,
    dispatchContext?: DispatchContext,
  ): ActorTicket<T["state"]> {
    this.#registered(definition);
    const { id } = definition;
    return refusalAsTicket(() => {
      this.#assertCurrent(id, key, generation, "dispatching");
      // Uses `peek` and never creates: the event was prepared for an actor that existed, so one
      // that is missing, being built or being disposed refuses it.
      const actor = this.peek(id, key);
      if (!actor) throw actorMissing(id);
      return actor.enqueue(event, { generation: generation.gate, expected, dispatchContext });
    });
  }

  /** Closes one key, for a step that nothing may cross. */
  beginFence<T extends MachineTypes>(
    definition: MachineDefinition<T>,
    { key, allowDuringDrain }: FenceOptions<T> & { key: T["key"] },
  ): KeyFence {
    const machine = this.#registered(definition);
    this.#assertOpen(machine);
    return fenceKey(machine, keyText(machine, key), allowDuringDrain);
  }

  /** Closes all keys of a machine. */
  beginMachineFence<T extends MachineTypes>(
    definition: MachineDefinition<T>,
    { allowDuringDrain }: FenceOptions<T>,
  ): MachineFence {
    const machine = this.#registered(definition);
    this.#assertOpen(machine);
    if (machine.fence) throw machineDisposing(definition.id);
    // Only keys with an actor get a fence of their own. The others are closed by the `fence`
    // field, which `#create` checks before it builds anything; the last callback clears that field
    // and opens them again.
    machine.fence = beginMachineFence(
      machine.actors.keys(),
      (text) => fenceKey(machine, text, allowDuringDrain),
      () => {
        machine.fence = null;
      },
    );
    return machine.fence;
  }

  /** Ends when the key has no actor; the cause of an earlier disposal stands. */
  async disposeKey(
    machineId: string,
    key: unknown,
    cause: ActorDisposalCause = "explicit",
  ): Promise<void> {
    const machine = this.#machine(machineId);
    // A key without an entry ends at once. A placeholder can be disposed too, so a request made
    // during construction is not lost.
    await machine.actors.get(keyText(machine, key))?.dispose(cause);
  }

  /** Tells that the entity behind the key is gone. */
  async entityDeleted(machineId: string, key: unknown): Promise<void> {
    // Under any other policy the deletion leaves the actor as it is.
    if (this.#machine(machineId).definition.lifecycle.entityDeletion === "dispose")
      await this.disposeKey(machineId, key, "entity-deletion");
  }

  /** Disposes all actors of a machine, which may have new ones afterwards. */
  disposeMachine(machineId: string): Promise<void> {
    const machine = this.#machine(machineId);
    if (!machine.disposal) {
      // Raised before the first actor is disposed, so machine code that runs during the disposal
      // already finds older captures stale.
      machine.generation += 1;
      const disposals = disposeActors(machine, "machine-disposal");
      // Later calls share this promise while it runs. It is cleared even if a disposal failed;
      // otherwise the machine would stay closed.
      machine.disposal = waitForEvery(disposals, disposalFailed).finally(() => {
        machine.disposal = null;
      });
    }
    return machine.disposal;
  }

  /** Disposes everything, for good. */
  dispose(): Promise<void> {
    if (!this.#disposal) {
      const machines = [...this.#machines.values()];
      const disposals = machines.flatMap((machine) => disposeActors(machine, "shutdown"));
      this.#disposal = waitForEvery(disposals, disposalFailed).finally(() => {
        // The gates go last, whether or not a disposal failed. A seal that still waits for work is
        // then rejected instead of waiting for ever.
        for (const { gate } of machines) gate.dispose();
      });
    }
    return this.#disposal;
  }

  /**
   * The machine's own code runs while the actor is being built. Whatever it does to the host, no
   * actor comes out of it that should not be there.
   */
  #create(machine: HostedMachine, key: unknown): LocalActor {
    // Repeated here because `localRef` and `dispatch` come without having asked about a fence of
    // the machine.
    assertNotFenced(machine);
    const { definition, gate, actors } = machine;
    const text = keyText(machine, key);
    // Captured before any code of the machine runs, so that a change of era during the
    // construction can be noticed below.
    const generation = checkAdmission(() => {
      gate.assertCreateAllowed(text);
      return gate.captureGeneration(text);
    });
    const construction = new Construction();
    // The construction counts as admitted work, so a fence that begins meanwhile waits for its
    // end.
    void gate.trackCaptured(text, generation, () => construction.ended);
    // The placeholder takes the key before the machine's code runs. A nested `ensure` then finds
    // it and is refused with "actor-constructing" instead of building a second actor.
    actors.set(text, construction);
    let actor: LocalActor;
    try {
      actor = new LocalActor(definition, key, {
        gate,
        keyText: text,
        clock: this.#options.clock,
        ids: this.#options.ids,
        // Remembered for the key, since a fence could not wait for a command whose end is unknown.
        onUntrackedCommand: () => machine.untrackedKeys.add(text),
        onDisposed: (record) => this.#announce({ machineId: definition.id, ...record }),
        onGone: () => actors.delete(text),
        report: (failure) => this.#report(definition.id, key, failure),
      });
    } catch (error) {
      // The key is freed before the construction is failed, so whoever reacts to the failure finds
      // no dead entry.
      actors.delete(text);
      construction.fail(error);
      throw error;
    }
    // The actor takes the place of the placeholder before the construction finishes, so code that
    // waited for it finds the real actor under the key.
    actors.set(text, actor);
    // False if the era of the key changed while the actor was being built. The construction is
    // told, and the caller then gets a refusal instead of the actor.
    const allowed = gate.isGenerationCurrent(text, generation);
    construction.finish(actor, allowed);
    this.#assertOpen(machine);
    if (!allowed) checkAdmission(() => gate.assertCreateAllowed(text, generation));
    // An actor whose disposal was asked for during construction is not activated. The next line
    // asks again, because activation can itself lead to a disposal.
    if (!actor.isDisposing()) actor.activate(generation);
    if (actor.isDisposing()) throw actorDisposing(definition.id);
    return actor;
  }

  #machine(machineId: string): HostedMachine {
    const machine = this.#machines.get(machineId);
    if (!machine) throw new Error(`Machine ${machineId} is not registered`);
    return machine;
  }

  #registered<T extends MachineTypes>(definition: MachineDefinition<T>): HostedMachine {
    const machine = this.#machine(definition.id);
    // Compares the object and not just the id: the casts to `LocalActor<T>` rely on the actor
    // having been made from this very definition.
    if (machine.definition !== definition)
      throw new Error(`Machine ${definition.id} is not registered`);
    return machine;
  }

  #assertOpen({ definition, disposal }: HostedMachine): void {
    // The host comes first, so after a shutdown the refusal is "host-disposed" whatever the state
    // of the machine.
    if (this.#disposal) throw hostDisposed();
    if (disposal) throw machineDisposing(definition.id);
  }

  #assertCurrent(
    machineId: string,
    key: unknown,
    generation: AdmissionGeneration,
    purpose: string,
  ): void {
    if (!this.isAdmissionGenerationCurrent(machineId, key, generation))
      throw new ActorAdmissionError(
        "stale-admission-generation",
        `Admission changed while ${purpose} ${machineId}`,
      );
  }

  #announce(notice: ActorDisposalNotice): void {
    for (const listener of this.#disposalListeners) {
      // Caught for each listener separately, so one that throws neither keeps the others from
      // hearing of the disposal nor disturbs the disposal itself.
      try {
        listener(notice);
      } catch (error) {
        this.#report(notice.machineId, notice.key, error);
      }
    }
  }

  #report(machineId: string, key: unknown, failure: unknown): void {
    try {
      this.#options.reportError?.({ machineId, key, failure });
    } catch {
      // A failing report must not stop the machine that it reports on.
    }
  }
}

/**
 * Turns only refusals of admission into a failed ticket. Other errors, such as one thrown by the
 * machine's code while its actor is built, go on to the caller.
 */
function refusalAsTicket<State>(send: () => ActorTicket<State>): ActorTicket<State> {
  try {
    return send();
  } catch (error) {
    if (error instanceof ActorAdmissionError) return refusedTicket(error);
    throw error;
  }
}
