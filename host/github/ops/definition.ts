import { isSameInvocationRef } from "#bridge/shared/invocation-ref.ts";
import {
  type GitHubOpInvocationRef,
  type GitHubOpsIntent,
  type GitHubOpsKey,
  gitHubOpsRejectsStale,
  type GitHubOpsSnapshot,
  type GitHubOpsState,
  type GitHubOpsWindowTypes,
  gitHubOpsWindowMachine,
} from "#bridge/shared/machines/github-ops.ts";
import { denial, requireApp } from "#host/machines/access.ts";
import { hostHeldLifecycle, type MachineDefinition } from "#host/machines/definition.ts";
import { standIn } from "#host/machines/stand-in.ts";

export interface GitHubOpsActorState {
  state: GitHubOpsState;
  /** The operation that owns the state. */
  activeInvocationRef: GitHubOpInvocationRef | null;
  /** Of the one window that is handing the conflicts to a chat; it never leaves the host. */
  conflictResolutionClaimId: string | null;
}

interface GitHubOpsTypes extends GitHubOpsWindowTypes {
  state: GitHubOpsActorState;
  event: GitHubOpsIntent;
  command: never;
  outcome: never;
}

/** Runs the git and GitHub operations of each app, one at a time. */
export const gitHubOpsMachine: MachineDefinition<GitHubOpsTypes> = {
  ...standIn,
  id: gitHubOpsWindowMachine.id,
  host: "main",
  initialState: () => ({
    state: { type: "idle", banner: null },
    activeInvocationRef: null,
    conflictResolutionClaimId: null,
  }),
  lifecycle: { ...hostHeldLifecycle, flushOnShutdown: true },
  remote: {
    ...gitHubOpsWindowMachine.remote,
    projectSnapshot: (state, key, { snapshotRevision }) =>
      projectGitHubOpsSnapshot(state, key, snapshotRevision),
    revisionPolicy: (intent) => (gitHubOpsRejectsStale(intent) ? "reject-stale" : "allow-stale"),
    authorizeSubscribe: ({ key }) => {
      if (key.appId !== 0) requireApp(key.appId);
    },
    authorizeDispatch: ({ key, event, currentState }) => {
      if (key.appId === 0) throw denial("A real app is required for GitHub operations");
      requireApp(key.appId);
      if (isAbort(event) && !targetsActiveOperation(event, currentState))
        throw denial("Cancellation does not target the active Git operation");
    },
  },
};

export function projectGitHubOpsSnapshot(
  { state, activeInvocationRef, conflictResolutionClaimId }: GitHubOpsActorState,
  { appId }: GitHubOpsKey,
  revision: number,
): GitHubOpsSnapshot {
  if (activeInvocationRef && activeInvocationRef.entityKey !== appId)
    throw new Error("GitHub operation invocation does not match its actor key");
  const conflictResolutionClaimed = conflictResolutionClaimId !== null;
  return { appId, revision, state, activeInvocationRef, conflictResolutionClaimed };
}

type OpRequest = Extract<GitHubOpsIntent, { type: "OP_REQUESTED" }>;

function isAbort(intent: GitHubOpsIntent): intent is OpRequest {
  return (
    intent.type === "OP_REQUESTED" &&
    (intent.op.type === "rebase-abort" || intent.op.type === "merge-abort")
  );
}

function targetsActiveOperation(
  { activeInvocationRef: target }: OpRequest,
  { activeInvocationRef: active }: GitHubOpsActorState,
): boolean {
  return target !== undefined && active !== null && isSameInvocationRef(target, active);
}
