/*
 * Keeps a copy of each provider's sign-in flow and forwards the commands that start, cancel and
 * acknowledge one. The first subscription or start registers for host events and then loads a
 * snapshot; both feed `#accept`, which drops outdated revisions. Commands that carry the known
 * revision can be refused as conflicts, after which the store reloads.
 */
import {
  type ConnectionFlowInvocationRef,
  type ConnectionFlowProvider as Provider,
  connectionFlowProviderSchema,
  type ConnectionFlowState,
  initialConnectionFlows,
} from "#bridge/contracts/connection-flow.ts";
import { isConflict } from "#bridge/shared/errors.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";

/** Mirrors the host's sign-in flows, from its first use until the page closes. */
export class ConnectionFlowStore {
  readonly #states = new SnapshotStore(initialConnectionFlows);
  readonly #returnHandlers = new Set<{ provider: Provider; handle: () => void }>();
  /** Sign-ins that ended while nothing on the screen was listening. */
  readonly #pendingReturns = new Set<Provider>();
  /**
   * Set once by `#connect`, so later callers share the same listeners and first load.
   */
  #loading: Promise<void> | undefined;

  getState(provider: Provider): ConnectionFlowState {
    return this.#states.getSnapshot()[provider];
  }

  /**
   * An arrow property, so it can be passed around without losing `this`.
   */
  readonly subscribe = (listener: () => void): (() => void) => {
    void this.#connect();
    return this.#states.subscribe(listener);
  };

  /** `handle` is called when tokens were stored although no flow was waiting for them. */
  onUnsolicitedReturn(provider: Provider, handle: () => void): () => void {
    void this.#connect();
    // A fresh object per call, so registering the same function twice gives two entries that are
    // removed separately.
    const registration = { provider, handle };
    this.#returnHandlers.add(registration);
    // `delete` is true only if a return was waiting, so the first handler to register gets it,
    // once.
    if (this.#pendingReturns.delete(provider)) handle();
    return () => void this.#returnHandlers.delete(registration);
  }

  /** Joins the provider's active flow, with `started` false, if there is one. */
  async start(
    provider: Provider,
    { appId = null }: { appId?: number | null } = {},
  ): Promise<{ invocationRef: ConnectionFlowInvocationRef; started: boolean }> {
    await this.#connect();
    // A function rather than a ready request, because the retry must read the revision again. If
    // the store knows 3 and the host is at 5, the first call conflicts, the reload brings 5 and
    // the second call sends 5. A second conflict goes to the caller.
    const send = () =>
      ipcClient.connectionFlow.start({
        provider,
        appId,
        expectedRevision: this.getState(provider).revision,
      });
    return send().catch(async (error: unknown) => {
      if (!isConflict(error)) throw error;
      await this.#reload();
      return send();
    });
  }

  cancel(provider: Provider, invocationRef: ConnectionFlowInvocationRef): Promise<void> {
    return ipcClient.connectionFlow.cancel({ provider, invocationRef });
  }

  /** Another window may have been faster, which is no failure. */
  async acknowledge(provider: Provider, invocationRef: ConnectionFlowInvocationRef): Promise<void> {
    const expectedRevision = this.getState(provider).revision;
    try {
      await ipcClient.connectionFlow.acknowledge({ provider, invocationRef, expectedRevision });
    } catch (error) {
      if (!isConflict(error)) throw error;
      await this.#reload();
    }
  }

  #connect(): Promise<void> {
    this.#loading ??= this.#listenAndLoad();
    return this.#loading;
  }

  /**
   * Listens before it loads, so a change during the load isn't missed. Providers that were pushed
   * meanwhile are left out of the snapshot, which may be older.
   */
  async #listenAndLoad(): Promise<void> {
    const pushed = new Set<Provider>();
    ipcClient.events.connectionFlow.onStateChanged(({ provider, state }) => {
      pushed.add(provider);
      this.#accept(provider, state);
    });
    ipcClient.events.connectionFlow.onUnsolicitedReturn(({ provider }) => {
      // Copied into an array first, so a handler may unregister itself while the loop runs.
      const handlers = [...this.#returnHandlers].filter((one) => one.provider === provider);
      if (handlers.length === 0) this.#pendingReturns.add(provider);
      for (const { handle } of handlers) handle();
    });
    // A failed load is logged and not thrown, so `start` can still go on with the states known so
    // far.
    await this.#reload(pushed).catch((error: unknown) =>
      console.error("Failed to load connection flow states:", error),
    );
  }

  async #reload(except?: ReadonlySet<Provider>): Promise<void> {
    const snapshot = await ipcClient.connectionFlow.getStates();
    for (const provider of connectionFlowProviderSchema.options)
      if (!except?.has(provider)) this.#accept(provider, snapshot[provider]);
  }

  #accept(provider: Provider, state: ConnectionFlowState): void {
    // An equal revision is accepted, a lower one dropped: after 8, a late 7 changes nothing. The
    // new object keeps the other providers' states.
    if (state.revision >= this.getState(provider).revision)
      this.#states.setState({ ...this.#states.getSnapshot(), [provider]: state });
  }
}
