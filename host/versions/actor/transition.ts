import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import type {
  VersionPreviewInvocationRef,
  VersionPreviewKey,
  VersionPreviewSettlement,
} from "#bridge/shared/machines/version-preview.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import { reconcileAfterRestart } from "./reconcile.ts";
import { reduceVersionPreview } from "./reducer.ts";
import type {
  CommandResult,
  VersionPreviewActorState,
  VersionPreviewCommand,
  VersionPreviewEvent,
} from "./state.ts";

/** An operation stays the active one through all commands that follow from it, and settles once. */
export function transitionVersionPreview(
  actor: VersionPreviewActorState,
  event: VersionPreviewEvent,
  { appId }: VersionPreviewKey,
): TransitionResult<VersionPreviewActorState, VersionPreviewCommand> {
  if (event.type === "RECONCILE_REQUESTED")
    return appliedTransition(actor, [{ type: "reconcile" }]);
  if (event.type === "RECONCILED") {
    const state = reconcileAfterRestart(actor.state, event.branch);
    if (deepEqual(state, actor.state)) return ignoredTransition(actor, "no-change");
    return appliedTransition({ ...actor, state, activeInvocationRef: null });
  }

  const active = actor.activeInvocationRef;
  const isResult = "invocationRef" in event;
  if (isResult && !(active && isSameInvocationRef(active, event.invocationRef)))
    return ignoredTransition(actor, "stale-operation");
  const step = reduceVersionPreview(appId, actor.state, event);
  if (!step) return ignoredTransition(actor, "invalid-in-current-state");

  const { state, command } = step;
  const invocationRef: VersionPreviewInvocationRef = isResult
    ? event.invocationRef
    : { kind: "version-preview-operation", entityKey: appId, operationId: event.operationId };
  const commands = command ? [{ ...command, invocationRef }] : [];
  if (command && command.type !== "notify-error")
    return appliedTransition({ ...actor, state, activeInvocationRef: invocationRef }, commands);
  if (!isResult) {
    const activeInvocationRef = state.type === "closed" ? null : active;
    return appliedTransition({ ...actor, state, activeInvocationRef });
  }
  const lastSettlement = settlementOf(event, invocationRef.operationId);
  return appliedTransition({ state, activeInvocationRef: null, lastSettlement }, commands);
}

function settlementOf(result: CommandResult, operationId: string): VersionPreviewSettlement {
  if ("error" in result) return { operationId, outcome: "failed", error: result.error };
  const hasFailed = result.type === "ORIGIN_RESOLUTION_FAILED";
  return { operationId, outcome: hasFailed ? "failed" : "succeeded" };
}
