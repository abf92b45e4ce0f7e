/*
 * Connects the stores of this window with the host. While started, the client passes each
 * snapshot, disposal and outcome to the store it is addressed to, and each change of status to all
 * stores. Dispatches go the other way and end with a receipt or with the loss of the connection.
 * `stop` can be followed by another `start`, whereas `dispose` is final.
 */
import { defaultIdSource, type IdSource } from "#bridge/shared/invocation-ref.ts";
import type {
  WindowMachineDefinition,
  WindowMachineTypes,
} from "#bridge/shared/machines/window-machine.ts";
import { domainAddress } from "#bridge/shared/remote-protocol/identities.ts";
import {
  type RemoteDispatchReceipt,
  remoteDispatchReceiptSchema,
  type RemoteMachineAddress,
} from "#bridge/shared/remote-protocol/records.ts";
import type { ConnectionStatus, RemoteMachineConnection } from "./connection.ts";
import { createDispatchEnvelope, type DispatchOptions } from "./dispatch-envelope.ts";
import { RemoteActorStore, type StoreOwner } from "./remote-actor-store.ts";
import {
  connectionLost,
  RemoteMachineTransportError,
  rendererDestroyed,
} from "./transport-error.ts";

/** The window's side of the machines that the host runs: one store for each actor in view. */
export class RemoteMachineClient implements StoreOwner {
  readonly #ids: IdSource;
  readonly #reportError: ((error: unknown) => void) | undefined;
  /** By machine and text of the key, so that equal keys share a store. */
  readonly #stores = new Map<string, RemoteActorStore>();
  /** The machines that this window has asked for, by their ids. */
  readonly #machines = new Map<string, WindowMachineDefinition>();
  /** How to fail the dispatches that wait for their receipt. */
  readonly #waiting = new Set<(error: unknown) => void>();
  readonly #connection: RemoteMachineConnection;
  #status: ConnectionStatus;
  /**
   * Also tells whether the client is started: null before `start` and after `stop`.
   */
  #stopListening: (() => void)[] | null = null;
  #disposed = false;

  constructor(
    connection: RemoteMachineConnection,
    ids: IdSource = defaultIdSource,
    reportError?: (error: unknown) => void,
  ) {
    this.#connection = connection;
    this.#status = connection.getStatus();
    this.#ids = ids;
    this.#reportError = reportError;
  }

  start(): void {
    if (this.#disposed || this.#stopListening) return;
    const connection = this.#connection;
    this.#stopListening = [
      connection.onStatusChange((status) => this.#setStatus(status)),
      connection.onSnapshot((envelope) => this.#find(envelope)?.receiveSnapshot(envelope)),
      connection.onDisposed((envelope) => this.#find(envelope)?.receiveDisposed(envelope)),
      connection.onOperationOutcome((envelope) =>
        this.#find(envelope)?.receiveOperationOutcome(envelope),
      ),
    ];
    // Read again, as the status may have changed while nobody listened. The stores are told even
    // if it is the same, because `stop` took their connection away and `#setStatus` would skip an
    // equal status.
    this.#status = connection.getStatus();
    this.#tellStores();
  }

  /** The stores keep what they show; the next start brings them up to date. */
  stop(): void {
    for (const stop of this.#stopListening ?? []) stop();
    this.#stopListening = null;
    for (const store of this.#stores.values()) store.pause();
  }

  /** The store of the actor; the same one for every equal key. */
  actor<T extends WindowMachineTypes>(
    definition: WindowMachineDefinition<T>,
    key: T["key"],
  ): RemoteActorStore<T> {
    if (this.#disposed) throw new Error("RemoteMachineClient is disposed");
    const { id, remote } = definition;
    const checked = remote.keyCodec.safeParse(key);
    if (!checked.success) throw new Error(`Invalid key for ${id}`);
    // Uses the parsed key, as `#find` does for incoming messages, so that both arrive at the same
    // name.
    const name = domainAddress(id, remote.keyToString(checked.data));
    const known = this.#stores.get(name);
    if (known) return known as RemoteActorStore<T>;
    const address = {
      protocolVersion: remote.protocolVersion,
      machineId: id,
      encodedKey: checked.data,
    };
    const store = new RemoteActorStore(this, definition, checked.data, address);
    this.#stores.set(name, store);
    this.#machines.set(id, definition);
    // Before the start a store only gathers interest; `start` tells it then.
    if (this.#stopListening) this.#tell(store);
    return store;
  }

  /** A refusal is a receipt too; a lost connection, a wrong intent or a failing host throws. */
  async dispatch<T extends WindowMachineTypes>(
    store: RemoteActorStore<T>,
    intent: T["intent"],
    options: DispatchOptions = {},
  ): Promise<RemoteDispatchReceipt> {
    if (this.#disposed) throw rendererDestroyed();
    if (this.#status !== "connected") throw connectionLost(this.#status);
    const envelope = createDispatchEnvelope(store, intent, options, this.#ids);
    // Never resolves; `#failWaiting` rejects it, so that a dispatch ends even if the host's answer
    // never comes.
    const lost = Promise.withResolvers<never>();
    this.#waiting.add(lost.reject);
    // Keeps a subscribed store from leaving during the dispatch, without asking for a snapshot.
    // Taken after the envelope is made, so a refused intent leaves nothing to release.
    const release = store.hold();
    try {
      const answer = await Promise.race([this.#connection.dispatch(envelope), lost.promise]);
      const receipt = remoteDispatchReceiptSchema.safeParse(answer);
      if (!receipt.success || receipt.data.messageId !== envelope.messageId)
        throw new RemoteMachineTransportError("invalid-payload", "Invalid remote dispatch receipt");
      // This rejects the dispatch's own `lost` promise too, but the race is already decided and
      // the receipt is still returned.
      if (receipt.data.kind === "rejected" && receipt.data.reason === "protocol-version")
        this.#setStatus("incompatible");
      return receipt.data;
    } finally {
      this.#waiting.delete(lost.reject);
      release();
    }
  }

  dispose(): void {
    if (this.#disposed) return;
    // Pauses the stores, which then have no connection to unsubscribe over. The client does it for
    // them below, and must do so before the map is cleared.
    this.stop();
    this.#disposed = true;
    this.#failWaiting(rendererDestroyed());
    this.#unsubscribeStores();
    for (const store of this.#stores.values()) store.dispose();
    this.#stores.clear();
  }

  reportSubscriberError(error: unknown): void {
    if (this.#reportError) this.#reportError(error);
    else console.error("Remote machine subscriber failure:", error);
  }

  #setStatus(status: ConnectionStatus): void {
    if (this.#disposed || status === this.#status) return;
    this.#status = status;
    // Waiting dispatches fail with the new status as their reason; stores hear of it afterwards.
    if (status !== "connected") this.#failWaiting(connectionLost(status));
    this.#tellStores();
  }

  #tellStores(): void {
    for (const store of this.#stores.values()) this.#tell(store);
  }

  #tell(store: RemoteActorStore): void {
    if (this.#status === "connected") store.connect(this.#connection);
    else store.disconnect(this.#status);
  }

  #failWaiting(error: unknown): void {
    for (const fail of this.#waiting) fail(error);
  }

  #unsubscribeStores(): void {
    // Without a connection there is nobody to tell.
    if (this.#status !== "connected") return;
    for (const store of this.#stores.values())
      if (store.isSubscribed()) this.#connection.unsubscribe(store.address).catch(() => {});
  }

  /** The store that a message of the host is for. */
  #find({
    machineId,
    encodedKey,
    protocolVersion,
  }: RemoteMachineAddress): RemoteActorStore | undefined {
    const remote = this.#machines.get(machineId)?.remote;
    // No store here has asked for this machine, so the message is dropped.
    if (!remote) return undefined;
    if (protocolVersion !== remote.protocolVersion) {
      // One message in another protocol version disconnects all stores, not just those of its
      // machine.
      this.#setStatus("incompatible");
      return undefined;
    }
    // A key that does not parse finds no store, and the callers' `?.` drops the message.
    const key = remote.keyCodec.safeParse(encodedKey);
    return key.success
      ? this.#stores.get(domainAddress(machineId, remote.keyToString(key.data)))
      : undefined;
  }
}
