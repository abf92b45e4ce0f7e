import { useMemo } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { defaultIdSource, type IdSource } from "#bridge/shared/invocation-ref.ts";
import {
  planHandoffActorKey,
  type PlanHandoffRequest,
  type PlanHandoffSnapshot,
  planHandoffWindowMachine,
  type PlanHandoffWindowTypes,
} from "#bridge/shared/machines/plan-handoff.ts";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";
import type { RemoteActorStore } from "#ui/machines/remote-actor-store.ts";
import type { RemoteMachineClient } from "#ui/machines/remote-client.ts";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";

/** `planHash` seals the plan: the host refuses another one. */
export type AcceptedPlan = Pick<
  PlanHandoffRequest,
  "sourceChatId" | "appId" | "acceptInNewChat" | "plan" | "planHash" | "originWindowSessionId"
>;

/** A failure on this side of the bridge. */
interface LocalFailure {
  message: string;
  /** The host's state could not be read, or the plan did not reach the host. */
  source: "bootstrap" | "accept";
}

/** The accepted plans of all chats, on their way to the turns that carry them out. */
export class PlanHandoffManager {
  readonly #client: RemoteMachineClient;
  readonly #ids: IdSource;
  readonly #handoffs = new Map<number, PlanHandoff>();

  constructor(client: RemoteMachineClient, ids = defaultIdSource) {
    this.#client = client;
    this.#ids = ids;
  }

  getSnapshot(sourceChatId: number): PlanHandoffSnapshot {
    return this.#ensure(sourceChatId).getSnapshot();
  }

  subscribeKey(sourceChatId: number, listener: () => void): () => void {
    return this.#ensure(sourceChatId).subscribe(listener);
  }

  /** Returns the id of the hand-off once the host has it. */
  async accept(plan: AcceptedPlan): Promise<string> {
    const handoffId = this.#ids.next("plan-handoff");
    await this.#ensure(plan.sourceChatId).accept({
      ...plan,
      schemaVersion: 1,
      handoffId,
      planId: `chat-${plan.sourceChatId}`,
      planVersion: plan.planHash,
    });
    return handoffId;
  }

  /** The chat was deleted. */
  readonly disposeKey = (sourceChatId: number): void => {
    this.#handoffs.delete(sourceChatId);
  };

  dispose(): void {
    this.#handoffs.clear();
  }

  #ensure(sourceChatId: number): PlanHandoff {
    const known = this.#handoffs.get(sourceChatId);
    if (known) return known;
    const key = planHandoffActorKey(sourceChatId);
    const handoff = new PlanHandoff(this.#client.actor(planHandoffWindowMachine, key));
    this.#handoffs.set(sourceChatId, handoff);
    return handoff;
  }
}

/** The plan of one chat. Whatever fails in this window shows as a failure of the hand-off. */
class PlanHandoff {
  readonly #actor: RemoteActorStore<PlanHandoffWindowTypes>;
  readonly #failure = new SnapshotStore<LocalFailure | null>(null);
  #shown: { base: PlanHandoffSnapshot; snapshot: PlanHandoffSnapshot } | null = null;

  constructor(actor: RemoteActorStore<PlanHandoffWindowTypes>) {
    this.#actor = actor;
  }

  getSnapshot(): PlanHandoffSnapshot {
    const base = this.#actor.getSnapshot();
    const failure = this.#failure.getSnapshot()?.message;
    if (failure === undefined) return base;
    if (this.#shown?.base !== base || this.#shown.snapshot.failure !== failure)
      this.#shown = { base, snapshot: { ...base, planHash: null, phase: "failed", failure } };
    return this.#shown.snapshot;
  }

  subscribe(listener: () => void): () => void {
    let isListening = true;
    const ends = [
      this.#failure.subscribe(listener),
      this.#actor.subscribe(() => {
        if (this.#actor.getStatus() === "ready") this.#forgetFailure("bootstrap");
        listener();
      }),
    ];
    this.#actor.resync().catch((error: unknown) => {
      if (!isListening) return;
      console.error("[plan-handoff] Remote bootstrap failed", error);
      this.#failure.setState({ message: errorMessage(error), source: "bootstrap" });
    });
    return () => {
      isListening = false;
      for (const end of ends) end();
    };
  }

  async accept(intent: PlanHandoffRequest): Promise<void> {
    this.#failure.setState(null);
    const { release } = this.#actor.retain();
    try {
      await this.#deliver(intent);
    } catch (error) {
      // The plan may have arrived, and only the answer not.
      await this.#actor.resync().catch(() => {});
      if (this.#actor.getSnapshot().handoffId === intent.handoffId) return;
      this.#failure.setState({ message: errorMessage(error), source: "accept" });
      throw error;
    } finally {
      release();
    }
  }

  async #deliver(intent: PlanHandoffRequest): Promise<void> {
    await this.#actor.resync();
    const receipt = await this.#actor.dispatch({ type: "ACCEPT", intent });
    if (receipt.kind === "applied") return;
    if (receipt.kind === "ignored") {
      // Another window may have accepted it first: a failure would lead the user to pay for it twice.
      await this.#actor.resync();
      if (this.#actor.getSnapshot().planHash === intent.planHash) return;
    }
    // Not translated: a fault of the program.
    throw new Error(`Plan handoff ${receipt.kind}: ${String(receipt.reason)}`);
  }

  #forgetFailure(source: LocalFailure["source"]): void {
    if (this.#failure.getSnapshot()?.source === source) this.#failure.setState(null);
  }
}

const planHandoff = createManagerProvider<PlanHandoffManager>({
  name: "PlanHandoff",
  useOwnedManager: () => {
    const client = useRemoteMachineManager();
    return useMemo(() => new PlanHandoffManager(client), [client]);
  },
  useOnMount: (manager) => useEntityDeletedHandler("chat", manager.disposeKey),
});

/** Gives views the plans that were accepted. */
export const PlanHandoffProvider = planHandoff.Provider;
export const usePlanHandoffManager = planHandoff.useManager;
