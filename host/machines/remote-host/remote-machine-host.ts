/*
 * Puts the actors of the host within reach of windows. Each request is checked here and then goes
 * to one of two collaborators, for subscriptions or for dispatches, that share one context.
 * Subscribing and unsubscribing resolve an address to a machine definition and a parsed key, and
 * throw when that fails; a dispatch looks up its machine itself and answers an unknown machine or
 * version with a rejected receipt. Listeners for unregistered windows and disposed actors keep the
 * subscriptions in step until disposal, after which requests throw.
 */
import { distributedMachineEvents } from "#bridge/contracts/distributed-machine.ts";
import { safeSend } from "#bridge/host/broadcast.ts";
import { ErrorKind, preconditionError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { fitsStructuredByteBudget } from "#bridge/shared/remote-protocol/byte-budget.ts";
import { remoteProtocolLimits } from "#bridge/shared/remote-protocol/limits.ts";
import type {
  RemoteDispatchEnvelope,
  RemoteDispatchReceipt,
  RemoteMachineAddress,
  RemoteProtocolMismatchNotice,
  RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import type { WindowEndpoint } from "#host/desktop/types.ts";
import type { MachineDefinition } from "../definition.ts";
import { type RemoteContext } from "./context.ts";
import { Dispatches } from "./dispatches.ts";
import { rejected } from "./prepared-dispatch.ts";
import { Subscriptions } from "./subscriptions.ts";

export type RemoteMachineHostOptions = Pick<
  RemoteContext,
  "host" | "manifest" | "windows" | "clock" | "reportError"
> & { limits?: Partial<RemoteContext["limits"]> };

/** Lets windows watch the actors of the host and send them intents. */
export class RemoteMachineHost {
  readonly #context: RemoteContext;
  readonly #subscriptions: Subscriptions;
  readonly #dispatches: Dispatches;
  readonly #stopListening: (() => void)[];
  #disposed = false;

  /** Registers the machines of the manifest with the actor host. */
  constructor(options: RemoteMachineHostOptions) {
    const { host, manifest, windows } = options;
    // The caller's limits are spread last, so a partial set overrides only the fields it names:
    // with just `addressBytes` given, the other limits keep their defaults.
    this.#context = { ...options, limits: { ...remoteProtocolLimits, ...options.limits } };
    for (const definition of manifest.definitions) host.register(definition);
    this.#subscriptions = new Subscriptions(this.#context);
    // Takes the finished Subscriptions, so those have to be built first.
    this.#dispatches = new Dispatches(this.#context, this.#subscriptions);
    // Each registration returns the function that undoes it; `dispose` calls them.
    this.#stopListening = [
      windows.onUnregister((endpointId) => this.#forgetWindow(endpointId)),
      host.onActorDisposed((notice) => this.#subscriptions.forgetActor(notice)),
    ];
  }

  /** Returns the actor's current snapshot; the window receives every later one as an event. */
  async subscribe(
    endpoint: WindowEndpoint,
    address: RemoteMachineAddress,
  ): Promise<RemoteSnapshotEnvelope> {
    const { definition, key } = this.#resolve(endpoint, address);
    return this.#subscriptions.subscribe(endpoint, definition, key);
  }

  /**
   * Passes the same checks as subscribing, so an outdated protocol version or an invalid key
   * throws here too. A valid address that the window does not watch changes nothing.
   */
  async unsubscribe(endpoint: WindowEndpoint, address: RemoteMachineAddress): Promise<void> {
    const { definition, key } = this.#resolve(endpoint, address);
    this.#subscriptions.unsubscribe(endpoint, definition, key);
  }

  /** A refusal is an answer; only what the machine can't explain fails. */
  async dispatch(
    endpoint: WindowEndpoint,
    envelope: RemoteDispatchEnvelope,
  ): Promise<RemoteDispatchReceipt> {
    // A disposed transport throws, unlike the two refusals below, which come back as receipts.
    this.#assertOpen();
    const definition = this.#context.manifest.get(envelope.machineId);
    if (!definition) return rejected(envelope.messageId, "unknown-machine");
    // On a mismatch the window gets a notice as an event and the caller gets the rejected receipt.
    if (!this.#speaksProtocol(endpoint, definition, envelope))
      return rejected(envelope.messageId, "protocol-version");
    return this.#dispatches.dispatch(endpoint, definition, envelope);
  }

  /** The actors stay: their host owns them. */
  dispose(): void {
    if (this.#disposed) return;
    // Set before the teardown, so that a request made from within one of the hooks below is
    // already refused.
    this.#disposed = true;
    // The listeners go first. The subscriptions then drop their windows themselves, without the
    // hook for each window session; `releaseManager` is called once for each definition instead.
    for (const stop of this.#stopListening) stop();
    for (const { remoteOperation } of this.#context.manifest.definitions)
      remoteOperation?.releaseManager?.();
    this.#subscriptions.dispose();
    this.#dispatches.dispose();
  }

  /** The actors that windows watch. */
  inspectSubscriptions() {
    return this.#subscriptions.inspect();
  }

  /** The subscriptions that are still being authorized. */
  inspectPendingSubscriptions() {
    return this.#subscriptions.inspectPending();
  }

  #forgetWindow(endpointId: number): void {
    // The session id comes from the watcher that a window gets when it first subscribes. Without a
    // watcher there is no id to pass on, and the hooks are not called.
    const windowSessionId = this.#subscriptions.forgetWindow(endpointId);
    if (windowSessionId === undefined) return;
    for (const { remoteOperation } of this.#context.manifest.definitions)
      remoteOperation?.disposeWindowSession?.(windowSessionId);
  }

  #assertOpen(): void {
    if (this.#disposed) throw preconditionError("Remote machine transport is disposed");
  }

  #resolve(endpoint: WindowEndpoint, address: RemoteMachineAddress) {
    this.#assertOpen();
    // The size is checked before the lookup and the key codec, so an oversized address is refused
    // without being parsed.
    if (!fitsStructuredByteBudget(address, this.#context.limits.addressBytes))
      throw new VelkrinStudioError(
        "Remote machine address exceeds the transport limit",
        ErrorKind.Validation,
      );
    const definition = this.#context.manifest.get(address.machineId);
    if (!definition)
      throw new VelkrinStudioError(
        `Unknown remote machine: ${address.machineId}`,
        ErrorKind.NotFound,
      );
    // Comes before the key is parsed, because the codec belongs to the protocol version that the
    // host has now.
    if (!this.#speaksProtocol(endpoint, definition, address))
      throw preconditionError("Remote machine protocol mismatch; reload the renderer");
    const key = definition.remote.keyCodec.safeParse(address.encodedKey);
    if (!key.success)
      throw new VelkrinStudioError("Invalid remote machine key", ErrorKind.Validation);
    // Callers work with the codec's output, not with the `encodedKey` that arrived.
    return { definition, key: key.data };
  }

  /** Tells the window if it does not: it has to load the page of this version. */
  #speaksProtocol(
    endpoint: WindowEndpoint,
    { id, remote }: MachineDefinition,
    { protocolVersion }: RemoteMachineAddress,
  ): boolean {
    // The versions must be equal, not merely compatible: where the machine has 3, both 2 and 4 are
    // refused.
    if (protocolVersion === remote.protocolVersion) return true;
    const notice: RemoteProtocolMismatchNotice = {
      machineId: id,
      expectedProtocolVersion: remote.protocolVersion,
      receivedProtocolVersion: protocolVersion,
    };
    safeSend(endpoint, distributedMachineEvents.protocolMismatch.channel, notice);
    return false;
  }
}
