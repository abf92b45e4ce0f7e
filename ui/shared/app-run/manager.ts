import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { defaultIdSource, type IdSource } from "#bridge/shared/invocation-ref.ts";
import {
  appRunActorKey,
  type AppRunOperationOutcome,
  type AppRunSnapshot,
  appRunWindowMachine,
  type AppRunWindowTypes,
} from "#bridge/shared/machines/app-run.ts";
import { createCompletionAwareRequester } from "#ui/machines/prepared-request/completion-aware.ts";
import { PreparedRequestScope } from "#ui/machines/prepared-request/scope.ts";
import type { RemoteActorStore } from "#ui/machines/remote-actor-store.ts";
import type { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { PreviewConsoleStore } from "./console-store.ts";
import {
  type AppRunOperation,
  type AppRunRequest,
  type AppRunSettlement,
  buildIntent,
  classifyFailure,
  settledOutcome,
} from "./requests.ts";

type RunStateListener = (appId: number, snapshot: AppRunSnapshot) => void;

/** Refusals after which there is nothing left to do. */
const harmlessRefusals = new Set(["not-running", "host-disposing", "disposed"]);
const livePhases = new Set<AppRunSnapshot["phase"]>(["starting", "ready", "reloading"]);

/** Starts, restarts and stops apps through their actors in the host, and keeps their consoles. */
export class AppRunRemoteManager {
  readonly previewConsole = new PreviewConsoleStore();
  readonly #client: RemoteMachineClient;
  readonly #ids: IdSource;
  readonly #scope: PreparedRequestScope;
  readonly #listeners = new Set<RunStateListener>();
  /** Many views watch one app; listeners receive each of its snapshots once. */
  readonly #reported = new Map<number, AppRunSnapshot>();

  constructor(client: RemoteMachineClient, ids = defaultIdSource) {
    this.#client = client;
    this.#ids = ids;
    this.#scope = new PreparedRequestScope(ids.next("app-run-window-session"));
  }

  getSnapshot(appId: number): AppRunSnapshot {
    return this.#actor(appId).getSnapshot();
  }

  subscribeKey(appId: number, listener: () => void): () => void {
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
    this.#withActor(appId, async (actor) => {
      const receipt = await actor.dispatch({
        type: "MANUAL_RELOAD",
        operationId: this.#ids.next("app-run-reload"),
        startedAt: Date.now(),
      });
      if (receipt.kind === "rejected")
        throw new Error(`App reload request rejected: ${receipt.reason}`);
    }).catch((error: unknown) => console.error("[app-run] Preview reload dispatch failed:", error));
  };

  /** Resolves when the operation has ended; rejects when it failed or was refused. */
  async dispatch(appId: number, operation: AppRunOperation): Promise<void> {
    const settlement = await this.prepareRequest(appId, operation).settled;
    await this.applyPublicSettlement(appId, operation, settlement);
  }

  prepareRequest(appId: number, operation: AppRunOperation): AppRunRequest {
    const actor = this.#actor(appId);
    const operationId = this.#ids.next("app-run-invocation");
    const observedByUser = actor.getObservedRevision();
    return createCompletionAwareRequester<
      AppRunWindowTypes,
      AppRunOperation,
      unknown,
      string,
      AppRunOperationOutcome
    >({
      actor,
      ids: this.#ids,
      scope: this.#scope,
      retry: { kind: "none" },
      classifyFailure,
      fingerprint: (_identity, input) => JSON.stringify({ appId, operation: input }),
      prepareIntent: (input) => {
        const expected = observedByUser ?? actor.getObservedRevision() ?? undefined;
        const snapshot = actor.getSnapshot();
        const revision = expected?.revision ?? snapshot.revision;
        const intent = buildIntent(input, operationId, snapshot, revision);
        return intent ? { intent, expected } : { kind: "refused", reason: "not-running" };
      },
      admissionFromReceipt: (receipt) =>
        receipt.kind === "applied"
          ? { kind: "admitted", admission: receipt }
          : { kind: "refused", reason: String(receipt.reason) },
      selectOutcome: ({ state }, requestId) => settledOutcome(state, [requestId, operationId]),
      observeView: () => this.#report(appId),
      outcomeOnUnavailable: () => ({ kind: "cancelled", reason: "actor-disposed" }),
    }).request(operation);
  }

  /** Turns the end of a request into a result or an error for the caller. */
  async applyPublicSettlement(
    appId: number,
    operation: AppRunOperation,
    settlement: AppRunSettlement,
    mayRetry = true,
  ): Promise<void> {
    if (settlement.kind === "completed" && settlement.outcome.kind === "failed") {
      const { message, kind } = settlement.outcome.error;
      throw kind ? new VelkrinStudioError(message, kind) : new Error(message);
    }
    if (settlement.kind !== "not-admitted") return;
    const reason = settlement.reason === "refused" ? settlement.refusal : settlement.reason;
    if (harmlessRefusals.has(reason)) return;
    if (operation.type === "START" && reason === "revision-conflict") {
      // Another window may have started the app at the same moment.
      if (await this.#isLiveAfterResync(appId)) return;
      if (mayRetry) {
        const second = await this.prepareRequest(appId, operation).settled;
        await this.applyPublicSettlement(appId, operation, second, false);
        return;
      }
    }
    throw new Error(`App run request rejected: ${reason}`);
  }

  /** The app was deleted. */
  readonly disposeKey = (appId: number): void => {
    this.#reported.delete(appId);
    this.previewConsole.clear(appId);
  };

  dispose(): void {
    this.#listeners.clear();
    this.previewConsole.dispose();
    this.#scope.dispose();
  }

  #actor(appId: number) {
    return this.#client.actor(appRunWindowMachine, appRunActorKey(appId));
  }

  #isLiveAfterResync(appId: number): Promise<boolean> {
    return this.#withActor(appId, async (actor) => {
      await actor.resync();
      return livePhases.has(actor.getSnapshot().phase);
    });
  }

  async #withActor<Result>(
    appId: number,
    work: (actor: RemoteActorStore<AppRunWindowTypes>) => Promise<Result>,
  ): Promise<Result> {
    const actor = this.#actor(appId);
    const lease = actor.retain();
    try {
      await lease.ready;
      return await work(actor);
    } finally {
      lease.release();
    }
  }

  #report(appId: number): void {
    const snapshot = this.getSnapshot(appId);
    if (this.#reported.get(appId) === snapshot) return;
    this.#reported.set(appId, snapshot);
    for (const listener of this.#listeners) {
      try {
        listener(appId, snapshot);
      } catch (error) {
        console.error("[app-run] Remote state listener failed:", error);
      }
    }
  }
}
