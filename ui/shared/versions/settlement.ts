import type { VersionPreviewWindowTypes } from "#bridge/shared/machines/version-preview.ts";
import type { RemoteActorStore, RemoteActorView } from "#ui/machines/remote-actor-store.ts";

export type VersionPreviewActor = RemoteActorStore<VersionPreviewWindowTypes>;
type View = RemoteActorView<VersionPreviewWindowTypes["snapshot"]>;

/** How the host took an operation: as an intent applied at a revision, or as the close of a lease. */
export type Acceptance = { appliedAtRevision: number } | "closing";

/**
 * Follows an operation from before it is sent, so that a settlement which a later one overwrites is
 * not missed. `stop` must be called in every case.
 */
export function watchOperation(actor: VersionPreviewActor, operationId: string) {
  const end = Promise.withResolvers<Error | null>();
  let acceptance: Acceptance | null = null;
  const check = () => {
    const outcome = outcomeOf(actor.getView(), operationId, acceptance);
    if (outcome !== "running") end.resolve(outcome);
  };
  return {
    stop: actor.subscribe(check),
    async waitForEnd(accepted: Acceptance): Promise<void> {
      acceptance = accepted;
      check();
      const failure = await end.promise;
      if (failure) throw failure;
    },
  };
}

/** Null is success. Some operations never get a settlement of their own, so the state counts too. */
function outcomeOf(
  { state: snapshot, snapshot: availability, connection }: View,
  operationId: string,
  acceptance: Acceptance | null,
): "running" | Error | null {
  const { lastSettlement, activeInvocationRef, revision, state } = snapshot;
  if (lastSettlement?.operationId === operationId)
    return lastSettlement.outcome === "succeeded"
      ? null
      : new SettledFailure(lastSettlement.error?.message);
  if (acceptance === null) return "running";
  if (availability.kind === "unavailable") {
    if (connection === "connecting") return "running";
    // An actor that is gone has nothing left to close.
    return acceptance === "closing" && connection === "ready" ? null : failure();
  }
  if (acceptance !== "closing" && revision < acceptance.appliedAtRevision) return "running";
  if (state.type === "recovery-required") return failure(state.error);
  if (acceptance === "closing") return state.type === "closed" ? null : "running";
  return activeInvocationRef?.operationId === operationId ? "running" : null;
}

/** The end of an operation of which the host has told the user. */
export class SettledFailure extends Error {}

const failure = (error?: { message: string }) =>
  // Not translated: a fault of the program.
  new Error(error?.message ?? "Version operation failed");
