/*
 * Connects the page to remote machines through the host and reports whether that connection is
 * usable. Calls and machine events go straight to the bridge, while the status is kept here.
 * Starting listens for a protocol mismatch, and the function it returns ends that and reports a
 * disconnect.
 */
import type {
  RemoteDispatchEnvelope,
  RemoteDispatchReceipt,
  RemoteDisposedEnvelope,
  RemoteMachineAddress,
  RemoteOperationOutcomeEnvelope,
  RemoteSnapshotEnvelope,
} from "#bridge/shared/remote-protocol/records.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";

/** "incompatible": the host speaks another protocol; only a new page helps. */
export type ConnectionStatus = "connected" | "incompatible" | "disconnected";

/**
 * Registers a listener and returns the function that removes it.
 */
type Subscribe<Payload> = (listener: (payload: Payload) => void) => () => void;

/** The way to the machines of the host. */
export interface RemoteMachineConnection {
  getStatus(): ConnectionStatus;
  /**
   * Reports changes only; a new listener must read the present status from `getStatus`.
   */
  readonly onStatusChange: Subscribe<ConnectionStatus>;
  readonly onSnapshot: Subscribe<RemoteSnapshotEnvelope>;
  readonly onDisposed: Subscribe<RemoteDisposedEnvelope>;
  readonly onOperationOutcome: Subscribe<RemoteOperationOutcomeEnvelope>;
  subscribe(address: RemoteMachineAddress): Promise<RemoteSnapshotEnvelope>;
  unsubscribe(address: RemoteMachineAddress): Promise<void>;
  dispatch(envelope: RemoteDispatchEnvelope): Promise<RemoteDispatchReceipt>;
}

/** Over the page's bridge to the host. Whoever makes one starts it. */
export class IpcRemoteMachineConnection implements RemoteMachineConnection {
  /**
   * Already "connected" before `start`, so the first start notifies nobody.
   */
  #status: ConnectionStatus = "connected";
  readonly #listeners = new Set<(status: ConnectionStatus) => void>();

  readonly onSnapshot = ipcClient.events.distributedMachine.onSnapshot;
  readonly onDisposed = ipcClient.events.distributedMachine.onDisposed;
  readonly onOperationOutcome = ipcClient.events.distributedMachine.onOperationOutcome;
  readonly subscribe = ipcClient.distributedMachine.subscribe;
  readonly unsubscribe = ipcClient.distributedMachine.unsubscribe;
  readonly dispatch = ipcClient.distributedMachine.dispatch;

  /**
   * An arrow field keeps `this` when passed on as a bare function. The set holds a listener once,
   * even if it is added twice.
   */
  readonly onStatusChange = (listener: (status: ConnectionStatus) => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  getStatus(): ConnectionStatus {
    return this.#status;
  }

  /** The returned function ends the connection; it can be started again. */
  start(): () => void {
    // Clears an earlier "incompatible" or "disconnected" when the connection is started again.
    this.#setStatus("connected");
    const stopListening = ipcClient.events.distributedMachine.onProtocolMismatch(() =>
      this.#setStatus("incompatible"),
    );
    return () => {
      stopListening();
      this.#setStatus("disconnected");
    };
  }

  #setStatus(status: ConnectionStatus): void {
    if (status === this.#status) return;
    // Stored before the listeners run, so one that calls `getStatus` sees the new value.
    this.#status = status;
    for (const listener of this.#listeners) listener(status);
  }
}
