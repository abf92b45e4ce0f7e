/*
 * Sends run requests for apps to their remote actors and passes the actors' snapshots on to
 * listeners. A request takes a lease on the app's actor, waits until it is ready, builds an intent
 * from the current snapshot and turns the outcome or refusal into a resolved or rejected promise.
 * In the other direction, a change in an actor first reaches the run state listeners, once for
 * each snapshot object, and then the view that subscribed.
 */
import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { defaultIdSource, type IdSource } from "#bridge/shared/invocation-ref.ts";
import {
  appRunActorKey,
  type AppRunOperationOutcome,
  type AppRunSnapshot,
  appRunWindowMachine,
  type AppRunWindowTypes,
} from "#bridge/shared/machines/app-run.ts";
import type { ObservedActorRevision, RemoteActorStore } from "#ui/machines/remote-actor-store.ts";
import type { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { runOperation } from "#ui/machines/run-operation.ts";
import { RemoteMachineTransportError } from "#ui/machines/transport-error.ts";
import { PreviewConsoleStore } from "./console-store.ts";
import { type AppRunOperation, buildIntent, settledOutcome } from "./requests.ts";

type RunStateListener = (appId: number, snapshot: AppRunSnapshot) => void;

/**
 * Phases in which a start that met a revision conflict counts as done.
 */
const livePhases = new Set<AppRunSnapshot["phase"]>(["starting", "ready", "reloading"]);

/** Starts, restarts and stops apps through their actors in the host, and keeps their consoles. */
export class AppRunRemoteManager {
  readonly previewConsole = new PreviewConsoleStore();
  readonly #client: RemoteMachineClient;
  readonly #ids: IdSource;
  readonly #listeners = new Set<RunStateListener>();
  /** Many views watch one app; listeners receive each of its snapshots once. */
  readonly #reported = new Map<number, AppRunSnapshot>();

  constructor(client: RemoteMachineClient, ids = defaultIdSource) {
    this.#client = client;
    this.#ids = ids;
  }

  getSnapshot(appId: number): AppRunSnapshot {
    return this.#actor(appId).getSnapshot();
  }

  subscribeKey(appId: number, listener: () => void): () => void {
    // With several views on one app this runs once per view, and #report drops the repeats.
    return this.#actor(appId).subscribe(() => {
      this.#report(appId);
      listener();
    });
  }

  /** Only for apps that a view watches or that have an open request. */
  subscribeRunStateChanged(listener: RunStateListener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Reloads the app's preview in every window. A failure is only logged. */
  readonly requestManualReload = (appId: number): void => {
    // Nobody awaits this promise, so the catch below also has to take a failed lease or dispatch.
    this.#withActor(appId, async (actor) => {
      const receipt = await actor.dispatch({
        type: "MANUAL_RELOAD",
        operationId: this.#ids.next("app-run-reload"),
        startedAt: Date.now(),
      });
      if (receipt.kind === "rejected")
        // Not translated: a fault of the program.
        throw new Error(`App reload request rejected: ${receipt.reason}`);
    }).catch((error: unknown) => console.error("[app-run] Preview reload dispatch failed:", error));
  };

  /** Resolves when the operation has ended; rejects when it failed or was refused. */
  async dispatch(appId: number, operation: AppRunOperation): Promise<void> {
    // Read before anything is awaited: once the lease is ready, the actor may hold a newer
    // revision than the one the user acted on.
    const observedByUser = this.#actor(appId).getObservedRevision();
    // The empty listener is enough, since subscribing is what makes #report run while no view
    // watches the app.
    const stopReporting = this.subscribeKey(appId, () => {});
    try {
      await this.#withActor(appId, (actor) => this.#run(actor, operation, observedByUser));
    } catch (error) {
      // The host may still carry the operation out.
      if (!isConnectionLost(error)) throw error;
    } finally {
      stopReporting();
    }
  }

  async #run(
    actor: RemoteActorStore<AppRunWindowTypes>,
    operation: AppRunOperation,
    observedByUser: ObservedActorRevision | null,
    mayRetry = true,
  ): Promise<void> {
    const operationId = this.#ids.next("app-run-invocation");
    // The user's revision goes first; a retry passes null and so takes the actor's own. With
    // neither, the intent falls back to the snapshot's revision.
    const expected = observedByUser ?? actor.getObservedRevision() ?? undefined;
    const snapshot = actor.getSnapshot();
    const revision = expected?.revision ?? snapshot.revision;
    const intent = buildIntent(operation, operationId, snapshot, revision);
    if (!intent) return;
    const end = await runOperation<AppRunWindowTypes, AppRunOperationOutcome>(actor, intent, {
      expected,
      outcomeIn: (state, requestId) => settledOutcome(state, [requestId, operationId]),
      outcomeWithoutActor: { kind: "cancelled", reason: "actor-disposed" },
    });
    // A cancelled outcome resolves just as a success does.
    if ("outcome" in end) {
      if (end.outcome.kind !== "failed") return;
      const { message, kind } = end.outcome.error;
      throw kind ? new VelkrinStudioError(message, kind) : new Error(message);
    }
    if (end.refusal === "host-disposing") return;
    if (end.refusal === "revision-conflict") {
      // Must come before the next read, which compares the fresh state with the snapshot taken
      // before sending.
      await actor.resync();
      const { invocationRef, phase } = actor.getSnapshot();
      const isStart = operation.type === "START";
      // Another window may have started the app at the same moment.
      if (isStart && livePhases.has(phase)) return;
      // Updates of the app's pages move the revision, too.
      const isSameRun = invocationRef?.operationId === snapshot.invocationRef?.operationId;
      // A stop or restart is repeated only against the run it was meant for. If a stop for run "a"
      // is refused because a page update moved revision 5 to 6, it is sent again with 6; if run
      // "b" has replaced "a", it throws.
      if (mayRetry && (isStart || isSameRun)) {
        await this.#run(actor, operation, null, false);
        return;
      }
    }
    // Not translated: a fault of the program.
    throw new Error(`App run request rejected: ${end.refusal}`);
  }

  /** The app was deleted. */
  readonly disposeKey = (appId: number): void => {
    this.#reported.delete(appId);
    this.previewConsole.clear(appId);
  };

  dispose(): void {
    this.#listeners.clear();
    this.previewConsole.dispose();
  }

  #actor(appId: number) {
    return this.#client.actor(appRunWindowMachine, appRunActorKey(appId));
  }

  async #withActor<Result>(
    appId: number,
    work: (actor: RemoteActorStore<AppRunWindowTypes>) => Promise<Result>,
  ): Promise<Result> {
    const actor = this.#actor(appId);
    const lease = actor.retain();
    try {
      await lease.ready;
      // The await matters: a plain return would release the lease while the work is still going
      // on.
      return await work(actor);
    } finally {
      lease.release();
    }
  }

  #report(appId: number): void {
    const snapshot = this.getSnapshot(appId);
    if (this.#reported.get(appId) === snapshot) return;
    // Stored before the listeners run, so a listener that causes another report of this snapshot
    // does not start a second round.
    this.#reported.set(appId, snapshot);
    for (const listener of this.#listeners) {
      // One listener that throws must not keep the snapshot from the others.
      try {
        listener(appId, snapshot);
      } catch (error) {
        console.error("[app-run] Remote state listener failed:", error);
      }
    }
  }
}

const isConnectionLost = (error: unknown): boolean =>
  error instanceof RemoteMachineTransportError &&
  (error.code === "disconnected" || error.code === "renderer-destroyed");
