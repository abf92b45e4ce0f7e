// Starting an operation, and what follows from its end.
import {
  type GitHubOp,
  type GitHubOpsBanner,
  type GitHubOpsResumeTarget,
  type GitHubOpsState,
  isAbortOperation,
  syncContinuationOf,
} from "#bridge/shared/machines/github-ops.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
} from "#bridge/shared/state/transition.ts";
import { GitErrorCode } from "#host/git/errors.ts";
import type { DomainCommand, DomainResult, EventOf } from "./state.ts";
import { completionBanner } from "./success-notices.ts";

/**
 * Follows a rebase, a connection with thenAutoPush, and a rebase-continue that starts from
 * conflicts that are ready to sync.
 */
export const normalPush: GitHubOp = { type: "push", mode: "normal" };

export function onOpRequested(state: GitHubOpsState, op: GitHubOp): DomainResult {
  switch (state.type) {
    case "idle":
      return start(state, op);
    case "running":
      return ignoredTransition(state, "op-in-flight");
    case "switch-blocked":
      return ignoredTransition(state, "invalid-in-current-state");
    case "rebase-paused": {
      const isWayOut =
        ["rebase-abort", "rebase-continue", "switch"].includes(op.type) ||
        (op.type === "push" && op.mode === "lease");
      return isWayOut ? start(state, op) : ignoredTransition(state, "invalid-in-current-state");
    }
    // The conflicted state is what is left. The order of the checks matters: while the resolution
    // is resolving or checking, even an abort or a switch is refused.
    default: {
      const { resolution, origin } = state;
      if (resolution === "resolving" || resolution === "checking")
        return ignoredTransition(state, "op-in-flight");
      if (isAbortOperation(op.type) || op.type === "switch") return start(state, op);
      // The whole operation has to equal the continuation of the origin, not just its type.
      if (resolution !== "ready-to-sync" || !deepEqual(op, syncContinuationOf(origin)))
        return ignoredTransition(state, "blocked-by-conflicts");
      // Passing undefined makes start use its default, followUpOf(op). A rebase-continue is thus
      // followed by a push from here, but not from rebase-paused, where followUpOf has nothing for
      // it.
      return start(state, op, op.type === "rebase-continue" ? normalPush : undefined);
    }
  }
}

/**
 * Clears the old banner unless the operation is a fetch. Follow-up and resume target are left out
 * as fields when there are none, since spreading false or undefined adds nothing.
 */
function start(state: GitHubOpsState, op: GitHubOp, next = followUpOf(op)): DomainResult {
  const blockedSwitchResume = op.type === "switch" && resumeTargetOf(state);
  return appliedTransition(
    {
      type: "running",
      op,
      banner: op.type === "fetch" ? state.banner : null,
      ...(next && { next }),
      ...(blockedSwitchResume && { blockedSwitchResume }),
    },
    [{ type: "run-op", op }],
  );
}

function followUpOf(op: GitHubOp): GitHubOp | undefined {
  if (op.type === "create-branch" && op.thenSwitch) return { type: "switch", branch: op.name };
  const pushes = op.type === "rebase" || (op.type === "connect-repo" && op.thenAutoPush);
  return pushes ? normalPush : undefined;
}

/**
 * Keeps what a switch leaves behind, in case git refuses it. From a state other than these two the
 * result is undefined, and onBlockedDismissed then falls back to idle.
 */
function resumeTargetOf(state: GitHubOpsState): GitHubOpsResumeTarget | undefined {
  if (state.type === "conflicted")
    return { type: "conflicted", files: state.files, origin: state.origin };
  return state.type === "rebase-paused" ? { type: "rebase-paused" } : undefined;
}

/** Some notices have no full stop, which they need before another sentence. */
const toSentence = (notice: string) => notice.replace(/[^.!]$/, "$&.");

export function onOpSucceeded(
  state: GitHubOpsState,
  { op, rebaseInProgress, note: newNote }: EventOf<"OP_SUCCEEDED">,
): DomainResult {
  // Every field of the operation has to match: the end of a forced push doesn't end a normal one.
  if (state.type !== "running" || !deepEqual(state.op, op))
    return ignoredTransition(state, "stale-op");
  // Notes add up along a chain, so the banner of a later step can still tell those of the earlier
  // ones.
  const note = [state.note, newNote].filter(Boolean).join(" ");
  const completed = completionBanner(op);
  const banner =
    completed && note
      ? { ...completed, message: `${toSentence(completed.message)} ${note}` }
      : completed;
  // rebaseInProgress is looked at only where a chain ends: a lease push during a paused rebase,
  // for example, returns to rebase-paused.
  if (!state.next)
    return appliedTransition({ type: rebaseInProgress ? "rebase-paused" : "idle", banner }, [
      { type: "refresh-app" },
    ]);
  // The follow-up starts with the banner of the step before it, from which onOpFailed can tell
  // what did succeed.
  return appliedTransition({ type: "running", op: state.next, banner, ...(note && { note }) }, [
    { type: "refresh-app" },
    { type: "run-op", op: state.next },
  ]);
}

export function onOpFailed(
  state: GitHubOpsState,
  { op, rebaseInProgress, failure }: EventOf<"OP_FAILED">,
): DomainResult {
  if (state.type !== "running" || !deepEqual(state.op, op))
    return ignoredTransition(state, "stale-op");
  const { code, message } = failure;
  // If the push after a rebase fails with "X", the message becomes "Rebase completed successfully.
  // The follow-up operation failed: X".
  const succeeded = state.banner?.kind === "success" && toSentence(state.banner.message);
  // Nothing is wrong: the user has to say something first.
  const isQuestion = code === GitErrorCode.NeedsReview;
  const banner: GitHubOpsBanner = {
    kind: isQuestion ? "info" : "error",
    ...(code && { code }),
    message: [succeeded, succeeded && !isQuestion && "The follow-up operation failed:", message]
      .filter(Boolean)
      .join(" "),
  };
  // A failed operation may have changed files too, and an editor must not save over them.
  const end = (next: GitHubOpsState, ...commands: DomainCommand[]) =>
    appliedTransition(next, [{ type: "refresh-app" } as const, ...commands]);

  const isRebasing = code === GitErrorCode.RebaseInProgress;
  const isMerging = code === GitErrorCode.MergeInProgress;
  // Has to come before the two checks below, which would lose the target of the switch.
  // hasConflicts starts as true, and the probe's result can correct it.
  if (op.type === "switch" && (isRebasing || isMerging)) {
    const resume = state.blockedSwitchResume;
    const blockingOp = isRebasing ? "rebase" : "merge";
    return end(
      {
        type: "switch-blocked",
        target: op.branch,
        blockingOp,
        hasConflicts: true,
        banner,
        ...(resume && { resume }),
      },
      { type: "probe-conflicts" },
    );
  }
  if (isRebasing) return end({ type: "rebase-paused", banner });
  // The state stays running, which keeps other requests out until the probe has answered.
  if (isMerging || code === GitErrorCode.MergeConflict) {
    return end(
      { type: "running", op, banner, awaitingConflicts: true },
      { type: "probe-conflicts", settleOnError: true },
    );
  }
  const notify = isQuestion ? [] : [{ type: "notify-error", message } as const];
  // A rebase that stops at a conflict fails without a code.
  return rebaseInProgress
    ? end({ type: "rebase-paused", banner }, ...notify, { type: "probe-conflicts" })
    : end({ type: "idle", banner }, ...notify);
}

export function onAbortAndSwitch(state: GitHubOpsState): DomainResult {
  if (state.type !== "switch-blocked") return ignoredTransition(state, "invalid-in-current-state");
  // A blockingOp of "merge" gives "merge-abort". The switch is passed as the follow-up because
  // followUpOf has none for an abort, and it runs only once the abort has succeeded.
  const abort = { type: `${state.blockingOp}-abort` } as const;
  return start(state, abort, { type: "switch", branch: state.target });
}

export function onBlockedDismissed(state: GitHubOpsState): DomainResult {
  if (state.type !== "switch-blocked") return ignoredTransition(state, "invalid-in-current-state");
  // The resume target has no banner of its own, so the one that explains the refusal stays visible
  // after the return.
  const { resume = { type: "idle" } as const, banner } = state;
  return appliedTransition({ ...resume, banner });
}
