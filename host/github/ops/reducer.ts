/*
 * Routes each event by its type to the function that works out the next state and the commands,
 * and keeps no state of its own. Operation events go to one module; probe results, reconciling and
 * the resolution of conflicts go to the other. Only an expired claim and a dismissed banner are
 * settled right here.
 */
import type { GitHubOpsState } from "#bridge/shared/machines/github-ops.ts";
import { appliedTransition, ignoredTransition } from "#bridge/shared/state/transition.ts";
import { onConflicts, onGitState, onReconcile, onResolutionEvent } from "./reduce-conflicts.ts";
import {
  onAbortAndSwitch,
  onBlockedDismissed,
  onOpFailed,
  onOpRequested,
  onOpSucceeded,
} from "./reduce-operations.ts";
import type { DomainResult, GitHubOpsEvent } from "./state.ts";

export function reduceGitHubOps(state: GitHubOpsState, event: GitHubOpsEvent): DomainResult {
  switch (event.type) {
    case "OP_REQUESTED":
      return onOpRequested(state, event.op);
    case "OP_SUCCEEDED":
      return onOpSucceeded(state, event);
    case "OP_FAILED":
      return onOpFailed(state, event);
    case "ABORT_AND_SWITCH_CONFIRMED":
      return onAbortAndSwitch(state);
    case "BLOCKED_DISMISSED":
      return onBlockedDismissed(state);
    case "RECONCILE_REQUESTED":
    case "CONFLICT_RESOLUTION_CANCELLED":
      return onReconcile(state);
    case "GIT_STATE":
      return onGitState(state, event);
    case "CONFLICTS":
      return onConflicts(state, event);
    case "CONFLICT_RESOLUTION_CLAIM_EXPIRED":
      // Applied although nothing changes: after an ignored result transitionGitHubOps returns at
      // once and would keep the expired claim.
      return appliedTransition(state);
    case "BANNER_DISMISSED":
      return state.banner
        ? appliedTransition({ ...state, banner: null })
        : ignoredTransition(state, "no-change");
    default:
      return onResolutionEvent(state, event);
  }
}
