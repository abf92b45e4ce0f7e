import type { IdSource } from "#bridge/shared/invocation-ref.ts";
import type {
  RemoteCodecs,
  RequestIdentity,
  WindowIntentContract,
  WindowMachineTypes,
} from "#bridge/shared/machines/window-machine.ts";
import type {
  RemoteActorPosition,
  RemoteRejectionReason,
} from "#bridge/shared/remote-protocol/records.ts";
import type {
  CommandScheduler,
  OutcomePublisher,
  TransitionObserver,
} from "#bridge/shared/state/dispatcher.ts";
import type { KeyedTimerSet } from "#bridge/shared/state/keyed-timer-set.ts";
import type { TaskScope } from "#bridge/shared/state/task-scope.ts";
import type { TransitionResult } from "#bridge/shared/state/transition.ts";
import type { CapturedSink, SinkRevisionPolicy } from "./captured-sink.ts";
import type { TrackedOperationRequest } from "./tracked-operation.ts";

type MaybePromise<T> = T | Promise<T>;

/** The records that one machine works with; all of them are plain, unchanging data. */
export interface MachineTypes extends WindowMachineTypes {
  state: unknown;
  /** Everything that the transition takes: the intents of windows and the host's own events. */
  event: unknown;
  command: unknown;
  outcome: unknown;
}

/**
 * A machine: one actor for each key runs the pure transition, and the commands that it asks for.
 * (Members are methods so that tables can hold machines of different types.)
 */
export interface MachineDefinition<T extends MachineTypes = MachineTypes> {
  id: string;
  /** The placement of the host that runs it. */
  host: string;
  /** May read stored data; a throw refuses the actor. */
  initialState(key: T["key"]): T["state"];
  transition(
    state: T["state"],
    event: T["event"],
    key: T["key"],
  ): TransitionResult<T["state"], T["command"], T["outcome"]>;
  /** Default: all commands of a transition start at once, in their order. */
  createScheduler?(key: T["key"]): CommandScheduler<T["command"]>;
  createCommandRunner(context: MachineContext<T>): CommandRunner<T>;
  /** Default "captured". */
  commandSinkRevisionPolicy?: SinkRevisionPolicy;
  createObserver?(
    context: MachineContext<T>,
  ): TransitionObserver<T["state"], T["event"], T["command"]>;
  createBeforeCommit?(context: MachineContext<T>): BeforeCommitHook<T>;
  createOutcomePublisher?(context: MachineContext<T>): OutcomePublisher<T["outcome"]>;
  lifecycle: MachineLifecyclePolicy<T>;
  remote: RemoteMachineConfig<T>;
  /** The rules for the intents of windows. Every new machine has them. */
  remoteIntent?: RemoteIntentContract<T>;
  /** Only says which intents are tracked, for a machine without `remoteIntent`. */
  remoteIntentDeclaration?: Pick<WindowIntentContract, "intents">;
  /** Required when intents are tracked. */
  remoteOperation?: RemoteOperationContract<T>;
}

/**
 * Starts one command; its events go to `send`. The promise ends with the work. Without one, the
 * actor's key can never be fenced again.
 */
export type CommandRunner<T extends MachineTypes = MachineTypes> = {
  run(command: T["command"], send: (event: T["event"]) => void): Promise<void> | void;
}["run"];

/** Called just before a new state is committed. */
type BeforeCommitHook<T extends MachineTypes = MachineTypes> = {
  run(previous: T["state"], next: T["state"]): void;
}["run"];

/** Which actor it was, and how far it had come. */
export type ActorMetadata = RemoteActorPosition;

/** What the parts of one actor are built with. */
export interface MachineContext<T extends MachineTypes = MachineTypes> {
  readonly key: T["key"];
  readonly actorInstanceId: string;
  readonly ids: IdSource;
  /** Cleaned up when the actor goes. */
  readonly tasks: TaskScope;
  readonly timers: KeyedTimerSet<T["event"]>;
  getMetadata(): ActorMetadata;
  getSnapshot(): T["state"];
  send(event: T["event"]): void;
  captureSink(options?: { revisionPolicy?: SinkRevisionPolicy }): CapturedSink<T["event"]>;
}

/** How long an actor stays once nobody needs it. */
export type Retention = { kind: "retain" } | { kind: "dispose-after"; delayMs: number };

export interface MachineLifecyclePolicy<T extends MachineTypes = MachineTypes> {
  subscriptionCreates: boolean;
  dispatchCreates: boolean;
  /** Counts while nobody subscribes to the actor. */
  idleEviction: Retention;
  /** Counts while the state is terminal. */
  terminalRetention: Retention;
  entityDeletion: "dispose" | "retain";
  /** Whether `flush` also runs when the application quits. */
  flushOnShutdown: boolean;
  isTerminal?(state: T["state"]): boolean;
  // The steps of a disposal, in their order; timers and tasks end before `flush`.
  settleWaiters?(record: ActorDisposalRecord<T>): MaybePromise<void>;
  projectTerminal?(record: ActorDisposalRecord<T>): MaybePromise<void>;
  flush?(record: ActorDisposalRecord<T>): MaybePromise<void>;
  onDisposed?(record: ActorDisposalRecord<T>): MaybePromise<void>;
}

/** The machines of the host live as long as it does, and only windows that watch create actors. */
export const hostHeldLifecycle = {
  subscriptionCreates: true,
  dispatchCreates: false,
  idleEviction: { kind: "retain" },
  terminalRetention: { kind: "retain" },
  entityDeletion: "dispose",
  flushOnShutdown: false,
} as const satisfies MachineLifecyclePolicy;

export type ActorDisposalCause =
  | "explicit"
  | "entity-deletion"
  | "machine-disposal"
  | "shutdown"
  | "idle"
  | "terminal";

/** An actor as it was when its disposal was decided. */
export interface ActorDisposalRecord<T extends MachineTypes = MachineTypes> {
  key: T["key"];
  cause: ActorDisposalCause;
  metadata: ActorMetadata;
  snapshot: T["state"];
}

/** The page that asks. */
export interface RemoteSender {
  webContentsId: number;
  windowSessionId: string;
}

/** How windows see the machine. */
interface RemoteMachineConfig<T extends MachineTypes = MachineTypes> extends RemoteCodecs<T> {
  maxDispatchEnvelopeBytes?: number;
  maxSnapshotEnvelopeBytes?: number;
  projectSnapshot(state: T["state"], key: T["key"], metadata: ActorMetadata): T["snapshot"];
  /** Throws to refuse; an error of kind "auth" denies, any other one fails the request. */
  authorizeSubscribe(request: { sender: RemoteSender; key: T["key"] }): MaybePromise<void>;
  /** Throws to refuse an intent. Without `remoteIntent` it may write the sender into the intent. */
  authorizeDispatch(request: {
    sender: RemoteSender;
    key: T["key"];
    event: T["intent"];
    currentState: T["state"];
  }): MaybePromise<void>;
  /**
   * Without `remoteIntent`: whether the window must have seen the current revision.
   * Default "allow-stale".
   */
  revisionPolicy?(intent: T["intent"]): "reject-stale" | "allow-stale";
}

/** What a window is notified when its intent is refused. */
export interface RemoteRefusalMap {
  authorization: RemoteRejectionReason;
  keyIntentMismatch: RemoteRejectionReason;
  actorChanged: RemoteRejectionReason;
  revisionChanged: RemoteRejectionReason;
  transportClosed: RemoteRejectionReason;
}

interface RemoteIntentContract<T extends MachineTypes = MachineTypes> extends WindowIntentContract {
  /** Makes the trusted event; the intent itself can't be changed. */
  toInternalEvent(request: {
    key: T["key"];
    intent: T["intent"];
    sender: RemoteSender;
    /** Present for tracked intents. */
    requestIdentity?: RequestIdentity;
  }): T["event"];
  /** Refuses an intent that names another entity than the key. */
  keyIntentRelationship?: {
    kind: "validate";
    validate(key: T["key"], intent: T["intent"]): boolean;
  };
  /** Where it differs from the usual answers. */
  refusalMap?: Partial<RemoteRefusalMap>;
  /** Required for intents that depend on the revision of a domain. */
  resolveDomainRevision?(request: {
    name: string;
    key: T["key"];
    intent: T["intent"];
    currentState: T["state"];
  }): number | undefined;
}

type PreparedOperation = Pick<
  TrackedOperationRequest<unknown, unknown>,
  "registry" | "identity" | "createInvocationRef"
>;

/** How intents of windows become operations of the machine's own registry. */
export interface RemoteOperationContract<T extends MachineTypes = MachineTypes> {
  /** Returns nothing for an intent that starts no operation. */
  prepare(request: {
    key: T["key"];
    intent: T["intent"];
    event: T["event"];
    sender: RemoteSender;
    actor: ActorMetadata;
    currentState: T["state"];
    requestIdentity?: RequestIdentity;
    /** Stands for the content of the request. */
    fingerprint: string;
  }): PreparedOperation | undefined;
  /** The outcome when the machine ignored the event. Without it, the operation never was. */
  ignoredOutcome?(reason: string): unknown;
  /** Ends what a window started that is gone. */
  disposeWindowSession?(windowSessionId: string): void;
  /** Ends everything: no window will be notified of it any more. */
  releaseManager?(): void;
}

/** For machines that tell how each of their intents is completed: checks and freezes them. */
export function defineFrameworkCoveredMachine<T extends MachineTypes>(
  definition: MachineDefinition<T>,
): MachineDefinition<T> {
  const { id, remoteIntent, remoteIntentDeclaration, remoteOperation } = definition;
  const contract = remoteIntent ?? remoteIntentDeclaration;
  if (!contract) throw new Error(`Framework-covered machine ${id} has no remote intent contract`);
  const policies = Object.values(contract.intents);
  if (
    policies.some(({ observedRevision }) => observedRevision.kind === "domain") &&
    !remoteIntent?.resolveDomainRevision
  )
    throw new Error("Native remote domain revision policies require resolveDomainRevision");
  if (policies.some(({ completion }) => completion === "tracked-completion") && !remoteOperation)
    throw new Error(
      `Framework-covered machine ${id} declares tracked completion without remoteOperation`,
    );
  return Object.freeze(definition);
}
