/*
 * Derives from a state of the GitHub operations what the controls may do and what the panels show.
 * The functions keep nothing and read only their argument. Both results take the error code from
 * the banner through the same helper, so an offered remedy and the displayed error agree.
 */
import {
  type GitHubOpsState,
  isRebaseOperation,
  syncContinuationOf,
} from "#bridge/shared/machines/github-ops.ts";

/** What the controls may do in a state; nothing while the window does not know the state. */
export function gitHubOpsCapabilities(state: GitHubOpsState | null) {
  const isIdle = state?.type === "idle";
  const isPaused = state?.type === "rebase-paused";
  // Null both for an unknown state and for one without conflicts.
  const stage = state && conflictRecoveryStageOf(state);
  // A sync with conflicts can be cancelled except while they are being resolved or the result is
  // being checked.
  const canCancelSync = stage !== null && stage !== "resolving" && stage !== "checking";
  return {
    canSync: isIdle,
    canDisconnect: isIdle,
    canConnectRepository: isIdle,
    canMutateBranches: isIdle,
    canSwitchBranches: isIdle || isPaused || canCancelSync,
    canForcePush: isIdle && errorCodeOf(state) === "NON_FAST_FORWARD",
    canRebaseAndSync: isIdle && errorCodeOf(state) === "DIVERGENT_BRANCHES",
    /** Abort it, continue it, or push with lease. */
    canRecoverRebase: isPaused,
    canResolveConflicts: stage === "conflicted",
    canCancelSync,
    canContinueSync: stage === "ready-to-sync",
    canRetryConflictVerification: stage === "verification-failed",
    canAnswerBlockedSwitch: state?.type === "switch-blocked",
  };
}

/** What the panels show of a state. */
export function projectGitHubOps(state: GitHubOpsState) {
  // Null unless something runs. A running fetch appears here but does not count as syncing.
  const runningOperation = state.type === "running" ? state.op : null;
  return {
    banner: state.banner,
    errorCode: errorCodeOf(state),
    runningOperation,
    isSyncing: runningOperation?.type === "push" || runningOperation?.type === "rebase",
    switchBlocked: state.type === "switch-blocked" ? state : null,
    conflicts:
      state.type === "conflicted"
        ? {
            ...state,
            stage: state.resolution ?? ("conflicted" as const),
            /** Null when it was no sync that ran into them. */
            continuation: syncContinuationOf(state.origin),
            abortOperation: isRebaseOperation(state.origin.type)
              ? ({ type: "rebase-abort" } as const)
              : ({ type: "merge-abort" } as const),
          }
        : null,
  };
}

type GitHubOpsProjection = ReturnType<typeof projectGitHubOps>;
export type Conflicts = NonNullable<GitHubOpsProjection["conflicts"]>;

/**
 * Conflicts that nobody has begun to resolve have no resolution yet and count as "conflicted".
 */
function conflictRecoveryStageOf(state: GitHubOpsState) {
  return state.type === "conflicted" ? (state.resolution ?? "conflicted") : null;
}

/**
 * The code of an info or success banner is ignored. A force push is therefore offered only as long
 * as the error banner with "NON_FAST_FORWARD" is there.
 */
function errorCodeOf({ banner }: GitHubOpsState): string | undefined {
  return banner?.kind === "error" ? banner.code : undefined;
}
