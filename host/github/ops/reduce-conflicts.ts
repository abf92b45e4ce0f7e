// What the probes of the repository find, and the resolution of conflicts by a chat.
import {
  type GitHubOpsBanner,
  type GitHubOpsOrigin,
  type GitHubOpsResumeTarget,
  type GitHubOpsState,
  isRebaseOperation,
  syncContinuationOf,
} from "#bridge/shared/machines/github-ops.ts";
import {
  appliedTransition,
  deepEqual,
  ignoredTransition,
} from "#bridge/shared/state/transition.ts";
import { GitErrorCode } from "#host/git/errors.ts";
import { normalPush } from "./reduce-operations.ts";
import type { DomainResult, EventOf, StateOf } from "./state.ts";

/**
 * A conflict that somebody has to settle. Without a `resolution` it is left to the user; with one,
 * a chat or a check is at work or the result is ready to sync.
 */
type Conflicted = StateOf<"conflicted">;

const rebasePausedBanner: GitHubOpsBanner = {
  kind: "error",
  code: GitErrorCode.RebaseInProgress,
  message: "A rebase is already in progress. Choose how to proceed.",
};

/** The attempt whose results the state waits for, while it verifies a resolution. */
export function currentVerification(state: GitHubOpsState): number | undefined {
  const isChecking = state.type === "conflicted" && state.resolution === "checking";
  return isChecking ? state.verificationAttempt : undefined;
}

/**
 * Outside a check the state waits for no attempt, so nothing counts as stale. While attempt 2 is
 * checked, results of attempt 1 and results without a number are both stale.
 */
function isOfOtherVerification(state: GitHubOpsState, attempt: number | undefined): boolean {
  return (currentVerification(state) ?? attempt) !== attempt;
}

/**
 * Starts a chain: the git state is probed first, and `onGitState` then asks for the conflicts.
 */
export function onReconcile(state: GitHubOpsState): DomainResult {
  if (state.type === "running") return ignoredTransition(state, "op-in-flight");
  // A failed check stays until it is retried. A new probe that found files would replace the state
  // and lose its error.
  if (state.type === "conflicted" && state.resolution === "verification-failed")
    return ignoredTransition(state, "no-change");
  // During a check the probe carries the number of that attempt, or its results would be dropped
  // as stale.
  const verificationAttempt = currentVerification(state);
  return appliedTransition(state, [{ type: "probe-git-state", verificationAttempt }]);
}

export function onGitState(state: GitHubOpsState, event: EventOf<"GIT_STATE">): DomainResult {
  const { rebaseInProgress, verificationAttempt } = event;
  if (isOfOtherVerification(state, verificationAttempt))
    return ignoredTransition(state, "stale-op");
  if (state.type === "running") return ignoredTransition(state, "op-in-flight");

  let next: GitHubOpsState = state;
  // The origin is corrected before the conflicts are known, because `onConflicts` carries it over
  // or derives the next state from it.
  if (state.type === "conflicted") next = { ...state, origin: originNow(state, rebaseInProgress) };
  else if (state.type === "rebase-paused" && !rebaseInProgress)
    // An error was about the rebase that is over.
    next = { type: "idle", banner: state.banner?.kind === "error" ? null : state.banner };
  else if (state.type === "idle") next = idleOrPaused(state.banner, rebaseInProgress);
  // The conflicts are probed even if the state stayed the same, and the attempt number is passed
  // on so that both results belong to one check.
  return appliedTransition(next, [{ type: "probe-conflicts", verificationAttempt }]);
}

function idleOrPaused(banner: GitHubOpsBanner | null, isRebasing: boolean): GitHubOpsState {
  if (!isRebasing) return { type: "idle", banner };
  // An error that is already shown is kept, while a success message or an empty banner gives way
  // to the general notice.
  return { type: "rebase-paused", banner: banner?.kind === "error" ? banner : rebasePausedBanner };
}

/** A rebase may have been started or finished by someone else. */
function originNow({ origin, resolution }: Conflicted, isRebasing: boolean): GitHubOpsOrigin {
  const wasRebasing = isRebaseOperation(origin.type);
  // While a resolution is under way its origin stays, even if a rebase now runs.
  if (isRebasing) return resolution || wasRebasing ? origin : { type: "rebase" };
  if (!wasRebasing) return origin;
  if (!resolution) return { type: "reconcile" };
  // The rebase ended during a resolution. If a sync was to follow, a normal push takes its place,
  // since no rebase is left to continue.
  return syncContinuationOf(origin) ? normalPush : origin;
}

export function onConflicts(state: GitHubOpsState, event: EventOf<"CONFLICTS">): DomainResult {
  const { files, rebaseInProgress, verificationAttempt } = event;
  if (isOfOtherVerification(state, verificationAttempt))
    return ignoredTransition(state, "stale-op");
  // The operation waited to learn whether it ended in conflicts. None were found, so it ends here,
  // and its banner, if it has one, is also sent as a notification.
  if (state.type === "running" && state.awaitingConflicts && files.length === 0) {
    const { banner } = state;
    const notices = banner ? [{ type: "notify-error", message: banner.message } as const] : [];
    return appliedTransition(idleOrPaused(banner, rebaseInProgress), notices);
  }
  const next = files.length > 0 ? withConflicts(state, files) : withoutConflicts(state, event);
  // The helpers may build a new object with the same content, so the states are compared by value
  // to keep a repeated probe from counting as a change.
  return deepEqual(state, next) ? ignoredTransition(state, "no-change") : appliedTransition(next);
}

function withConflicts(state: GitHubOpsState, files: string[]): GitHubOpsState {
  // Built from scratch, so the chat, the attempt number and the error of an earlier resolution are
  // gone.
  const conflicted = (origin: GitHubOpsOrigin): Conflicted => ({
    type: "conflicted",
    files,
    origin,
    banner: null,
  });
  switch (state.type) {
    case "idle":
      return conflicted({ type: "reconcile" });
    case "rebase-paused":
      return conflicted({ type: "rebase" });
    case "running":
      return state.awaitingConflicts ? conflicted(state.op) : state;
    case "switch-blocked": {
      const { resume } = state;
      // The blocked switch stays in front. The new files go into the state it resumes to, so the
      // list is current by then.
      return blocked(state, true, resume?.type === "conflicted" ? { ...resume, files } : resume);
    }
    default:
      // A chat at work keeps its stage, and only the list of files follows its progress.
      if (state.resolution === "resolving") return { ...state, files };
      // The same files with no resolution leave the state and its banner alone. Files found in a
      // check, or after one, hand the conflict back to the user.
      return !state.resolution && deepEqual(state.files, files) ? state : conflicted(state.origin);
  }
}

function withoutConflicts(
  state: GitHubOpsState,
  { rebaseInProgress, mergeInProgress }: EventOf<"CONFLICTS">,
): GitHubOpsState {
  if (state.type === "switch-blocked") {
    if (state.resume?.type !== "conflicted") return blocked(state, false, state.resume);
    // The conflict to resume to no longer exists. A blocking rebase resumes as paused, and
    // otherwise there is nothing to resume.
    return blocked(
      state,
      false,
      state.blockingOp === "rebase" ? { type: "rebase-paused" } : undefined,
    );
  }
  // An open merge without conflicts still needs a commit, so it becomes ready to sync rather than
  // idle.
  if (state.type === "idle" || (state.type === "conflicted" && isLeftToUser(state)))
    return mergeInProgress ? readyToSync(state) : idleOrPaused(state.banner, rebaseInProgress);
  // Only a check may conclude a resolution. While a chat is still resolving, a probe without
  // conflicts changes nothing.
  if (state.type !== "conflicted" || state.resolution !== "checking") return state;
  // The attempt number stays in the state, which is how `isLeftToUser` tells this result from one
  // that the user reached alone.
  return syncContinuationOf(state.origin)
    ? { ...state, resolution: "ready-to-sync", banner: null }
    : { type: "idle", banner: { kind: "success", message: "Merge conflicts resolved." } };
}

/** No chat resolves the conflicts, or has done so. */
const isLeftToUser = ({ resolution, verificationAttempt }: Conflicted) =>
  !resolution || (resolution === "ready-to-sync" && verificationAttempt === undefined);

/** The merge is still open, so it can also be cancelled. A sync concludes it. */
const readyToSync = (state: Conflicted | StateOf<"idle">): Conflicted => ({
  type: "conflicted",
  files: [],
  origin: (state.type === "conflicted" && syncContinuationOf(state.origin)) || normalPush,
  resolution: "ready-to-sync",
  banner: null,
});

function blocked(
  state: StateOf<"switch-blocked">,
  hasConflicts: boolean,
  resume: GitHubOpsResumeTarget | undefined,
): GitHubOpsState {
  // `resume` is taken out and put back only if there is one, so the key is absent rather than
  // undefined.
  const { resume: _, ...rest } = state;
  return { ...rest, hasConflicts, ...(resume && { resume }) };
}

/** The stage in which each event of a resolution has a meaning. */
const stageOfEvent = {
  RESOLVE_WITH_AI_STARTED: undefined,
  CONFLICT_RESOLUTION_STARTED: undefined,
  CONFLICT_RESOLUTION_FINISHED: "resolving",
  CONFLICT_VERIFICATION_FAILED: "checking",
  RETRY_CONFLICT_VERIFICATION: "verification-failed",
} as const;

export function onResolutionEvent(
  state: GitHubOpsState,
  event: EventOf<keyof typeof stageOfEvent>,
): DomainResult {
  // An undefined stage matches only a conflict without a resolution, so a second chat cannot start
  // while one is at work.
  if (state.type !== "conflicted" || state.resolution !== stageOfEvent[event.type])
    return ignoredTransition(state, "invalid-in-current-state");
  switch (event.type) {
    case "RESOLVE_WITH_AI_STARTED":
      // Nothing changes yet: the stage begins with `CONFLICT_RESOLUTION_STARTED`, which brings the
      // id of the chat.
      return appliedTransition(state);
    case "CONFLICT_RESOLUTION_STARTED":
      return appliedTransition({
        ...state,
        resolution: "resolving",
        resolutionChatId: event.chatId,
        banner: null,
      });
    case "CONFLICT_RESOLUTION_FINISHED":
      return event.chatId === state.resolutionChatId
        ? verify(state)
        : ignoredTransition(state, "stale-op");
    case "CONFLICT_VERIFICATION_FAILED":
      // A late failure of attempt 1 must not end attempt 2.
      if (event.verificationAttempt !== state.verificationAttempt)
        return ignoredTransition(state, "stale-op");
      return appliedTransition({
        ...state,
        resolution: "verification-failed",
        verificationError: event.message,
      });
    default:
      return verify(state);
  }
}

function verify(conflicted: Conflicted): DomainResult {
  const { verificationError: _, ...state } = conflicted;
  // The first check gets 1 and a retry after it 2, so results that are still on their way from the
  // earlier one can be told apart.
  const verificationAttempt = (state.verificationAttempt ?? 0) + 1;
  return appliedTransition({ ...state, resolution: "checking", verificationAttempt }, [
    { type: "probe-git-state", verificationAttempt },
  ]);
}
