import type {
  GitHubOp,
  GitHubOpInvocationRef,
  GitHubOpsIntent,
  GitHubOpsState,
  GitHubOpsWindowTypes,
} from "#bridge/shared/machines/github-ops.ts";
import type { TransitionResult } from "#bridge/shared/state/transition.ts";

export interface GitHubOpsActorState {
  state: GitHubOpsState;
  /** The operation or the probe that led to the state; null while it is idle. */
  activeInvocationRef: GitHubOpInvocationRef | null;
  /** Names the one window that is handing the conflicts to a chat; it never leaves the host. */
  conflictResolutionClaimId: string | null;
}

export const initialGitHubOpsActorState: GitHubOpsActorState = {
  state: { type: "idle", banner: null },
  activeInvocationRef: null,
  conflictResolutionClaimId: null,
};

interface GitHubOpsFailure {
  code?: string;
  /** Safe to show in a window. */
  message: string;
}

interface ProbeResult {
  rebaseInProgress: boolean;
  recoveryInvocationRef?: GitHubOpInvocationRef;
  verificationAttempt?: number;
}

interface OpResult {
  op: GitHubOp;
  invocationRef: GitHubOpInvocationRef;
  /** Whatever the operation was: a rebase may stop at each of its commits. */
  rebaseInProgress: boolean;
}

export type GitHubOpsHostEvent =
  | ({ type: "OP_SUCCEEDED"; note?: string } & OpResult)
  | ({ type: "OP_FAILED"; failure: GitHubOpsFailure } & OpResult)
  | ({ type: "GIT_STATE" } & ProbeResult)
  | ({ type: "CONFLICTS"; files: string[]; mergeInProgress: boolean } & ProbeResult)
  | { type: "CONFLICT_VERIFICATION_FAILED"; verificationAttempt: number; message: string }
  | { type: "CONFLICT_RESOLUTION_CLAIM_EXPIRED"; claimId: string };

export type GitHubOpsEvent = GitHubOpsIntent | GitHubOpsHostEvent;
export type EventOf<Type> = Extract<GitHubOpsEvent, { type: Type }>;
export type StateOf<Type> = Extract<GitHubOpsState, { type: Type }>;

export type DomainCommand =
  | { type: "run-op"; op: GitHubOp }
  | { type: "probe-git-state"; verificationAttempt?: number }
  /** With `settleOnError`, a failure counts as no conflicts: the state waits for a result. */
  | { type: "probe-conflicts"; verificationAttempt?: number; settleOnError?: boolean }
  | { type: "notify-error"; message: string }
  | { type: "refresh-app" };

export type DomainResult = TransitionResult<GitHubOpsState, DomainCommand>;

export type GitHubOpsCommand =
  | (DomainCommand & { invocationRef: GitHubOpInvocationRef | null })
  | { type: "schedule-conflict-claim-expiry"; claimId: string };

export interface GitHubOpsTypes extends GitHubOpsWindowTypes {
  state: GitHubOpsActorState;
  event: GitHubOpsEvent;
  command: GitHubOpsCommand;
  outcome: never;
}
