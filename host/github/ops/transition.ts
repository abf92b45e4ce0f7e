/*
 * Wraps the reducer with the bookkeeping of who may change the state. An event first has to pass
 * the checks on its invocation and its claim; then the reducer decides, and the next invocation
 * and claim are derived from the event and the new state. Each command of the reducer is sent out
 * with an invocation attached.
 */
import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import type {
  GitHubOpInvocationRef,
  GitHubOpsKey,
  GitHubOpsState,
} from "#bridge/shared/machines/github-ops.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import { reduceGitHubOps } from "./reducer.ts";
import type { GitHubOpsActorState, GitHubOpsCommand, GitHubOpsEvent } from "./state.ts";

/** Adds to the reducer who owns the state: the invocation, and the claim on its conflicts. */
export function transitionGitHubOps(
  actor: GitHubOpsActorState,
  event: GitHubOpsEvent,
  { appId }: GitHubOpsKey,
): TransitionResult<GitHubOpsActorState, GitHubOpsCommand> {
  if (isStale(actor, event, appId)) return ignoredTransition(actor, "stale-operation");
  // One claim at a time: a second window can't take over the conflicts while the first still holds
  // them.
  if (event.type === "RESOLVE_WITH_AI_STARTED" && actor.conflictResolutionClaimId !== null)
    return ignoredTransition(actor, "invalid-in-current-state");

  const result = reduceGitHubOps(actor.state, event);
  if (result.kind === "ignored") return ignoredTransition(actor, result.reason);
  const next: GitHubOpsActorState = {
    state: result.state,
    activeInvocationRef: nextInvocationRef(actor, event, result.state, appId),
    conflictResolutionClaimId: nextClaimId(actor, event, result.state),
  };
  // On the way to idle the next invocation is null, but commands such as notify-error still have
  // to name the operation that has just ended.
  const invocationRef = next.activeInvocationRef ?? actor.activeInvocationRef;
  const commands: GitHubOpsCommand[] = result.commands.map((one) => ({ ...one, invocationRef }));
  if (event.type === "RESOLVE_WITH_AI_STARTED")
    commands.push({ type: "schedule-conflict-claim-expiry", claimId: event.claimId });
  // Keeps the same object when nothing has changed; the commands go out either way.
  return appliedTransition(deepEqual(actor, next) ? actor : next, commands);
}

function isStale(actor: GitHubOpsActorState, event: GitHubOpsEvent, appId: number): boolean {
  const { activeInvocationRef: active, conflictResolutionClaimId } = actor;
  // Without an active invocation, a result that names one is stale too.
  if ("invocationRef" in event) return !active || !isSameInvocationRef(event.invocationRef, active);
  if (event.type === "OP_REQUESTED")
    return (event.activeInvocationRef?.entityKey ?? appId) !== appId;
  // RESOLVE_WITH_AI_STARTED brings a new claim, so there is nothing yet to compare it with.
  const usesClaim = "claimId" in event && event.type !== "RESOLVE_WITH_AI_STARTED";
  return usesClaim && event.claimId !== conflictResolutionClaimId;
}

function nextInvocationRef(
  { activeInvocationRef }: GitHubOpsActorState,
  event: GitHubOpsEvent,
  next: GitHubOpsState,
  appId: number,
): GitHubOpInvocationRef | null {
  if (next.type === "idle") return null;
  // A follow-up operation starts from OP_SUCCEEDED, which has no operationId of its own, and so
  // keeps the invocation of the first.
  if ("operationId" in event)
    return { kind: "github-operation", entityKey: appId, operationId: event.operationId };
  const isProbe = event.type === "GIT_STATE" || event.type === "CONFLICTS";
  // A probe's own invocation counts only if none is active.
  return activeInvocationRef ?? (isProbe ? (event.recoveryInvocationRef ?? null) : null);
}

function nextClaimId(
  { conflictResolutionClaimId }: GitHubOpsActorState,
  event: GitHubOpsEvent,
  next: GitHubOpsState,
): string | null {
  if (event.type === "RESOLVE_WITH_AI_STARTED") return event.claimId;
  // Every other event with a claim uses it, gives it back, or says that it has expired.
  return "claimId" in event || next.type !== "conflicted" ? null : conflictResolutionClaimId;
}
