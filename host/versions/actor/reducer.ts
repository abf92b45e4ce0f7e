/*
 * Decides, without doing any work itself, which state a version preview goes to on an event and
 * which command is to be run for it. Intents start an operation and lead to a state that waits;
 * the result of the command comes back as another event and ends that state. The session travels
 * through the states with the branch to return to, the version checked out and the wish to leave.
 * Exits are handled before all else, and operations that end in an idle state do so through
 * `settle`, which also honours an exit noted meanwhile.
 */
import type {
  VersionPreviewExitIntent,
  VersionPreviewIntent,
  VersionPreviewSession,
} from "#bridge/shared/machines/version-preview.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import {
  closed,
  type CommandResult,
  emptySession,
  type OperationCommand,
  type StateOf,
  type VersionPreviewState,
} from "./state.ts";

type Event = VersionPreviewIntent | CommandResult;
type Session = VersionPreviewSession;

/**
 * A step without a command starts no work: the new state is idle, or it still waits for the
 * command that is already running.
 */
export interface Step {
  state: VersionPreviewState;
  command?: OperationCommand;
}

/** Returns null for an event that has no meaning in the state. */
export function reduceVersionPreview(
  appId: number,
  state: VersionPreviewState,
  event: Event,
): Step | null {
  // Looked at before the state, so the handlers below don't have to deal with closing or a change
  // of app.
  const exitIntent = exitIntentOf(event);
  if (exitIntent) return requestExit(state, exitIntent);

  switch (state.type) {
    case "closed":
    case "browsing":
    case "previewing":
      return whileIdle(appId, state, event);
    case "resolving-origin":
      return whileResolvingOrigin(state.session, event);
    case "checking-out":
      return whileCheckingOut(state.session, event);
    case "restoring":
      return whileRestoring(state, event);
    case "returning":
      if (event.type === "RETURN_SUCCEEDED") return { state: closed };
      if (event.type !== "RETURN_FAILED") return null;
      // The session is kept, and with it the origin branch, which a later RETRY_RETURN needs.
      return { state: { type: "recovery-required", session: state.session, error: event.error } };
    case "switching-branch":
      if (event.type === "SWITCH_BRANCH_SUCCEEDED") return { state: closed };
      // The fallback is the whole state from before the switch, so a failure in a preview leads
      // back to that preview, and one during recovery back to recovery.
      return event.type === "SWITCH_BRANCH_FAILED" ? { state: state.fallback } : null;
    case "recovery-required":
      // Recovery accepts a new try or a switch to a branch. A close is ignored, as it would forget
      // that the app is still detached.
      if (event.type === "RETRY_RETURN") return startReturn(state.session);
      return event.type === "SWITCH_BRANCH" ? switchBranch(appId, state, event.branch) : null;
    default:
      return null;
  }
}

function exitIntentOf(event: Event): VersionPreviewExitIntent | null {
  if (event.type === "CLOSE") return { type: "close" };
  return event.type === "APP_CHANGED" ? { type: "switch-app", nextAppId: event.nextAppId } : null;
}

/**
 * Leaves at once if no operation is changing the folder, or else notes the wish in the session.
 * Returns null if there is nothing to leave, or if the same wish is already noted.
 */
function requestExit(
  state: VersionPreviewState,
  exitIntent: VersionPreviewExitIntent,
): Step | null {
  switch (state.type) {
    case "browsing":
    case "resolving-origin":
    case "previewing":
      // While the origin is being resolved nothing is checked out yet, so this closes at once. The
      // answer that still comes then meets the closed state and is ignored.
      return leave({ ...state.session, exitIntent });
    // Carried out when the running operation is over.
    case "checking-out":
    case "restoring":
    case "returning":
      // The same exit asked for twice changes nothing, while a different one replaces the first.
      if (deepEqual(state.session.exitIntent, exitIntent)) return null;
      return { state: { ...state, session: { ...state.session, exitIntent } } };
    default:
      return null;
  }
}

function whileIdle(
  appId: number,
  state: StateOf<"closed" | "browsing" | "previewing">,
  event: Event,
): Step | null {
  const session = state.type === "closed" ? emptySession(appId) : state.session;
  // Set when a version is checked out, since a restore must then get back to the origin branch
  // before it commits. In the closed and browsing states it is null.
  const targetBranch = session.checkedOutVersionId === null ? null : session.originBranch;
  switch (event.type) {
    case "SELECT_VERSION":
      // The origin is looked up for the first version alone. Going on from version A to B, HEAD is
      // already detached, so the branch found before A is kept.
      if (state.type !== "previewing") return resolveOrigin(session, event.versionId);
      if (event.versionId === session.checkedOutVersionId) return null;
      return checkOut(session, event.versionId);
    case "SWITCH_BRANCH":
      return switchBranch(appId, state, event.branch);
    case "RESTORE": {
      const { versionId, leavesData, toldLoss } = event;
      // The state before is remembered by its type, because the session looks the same whether it
      // was just made for a closed preview or taken from an open one.
      return {
        state: {
          type: "restoring",
          session: { ...session, targetVersionId: versionId },
          fallback: state.type,
        },
        command: { type: "restore", versionId, leavesData, toldLoss, targetBranch },
      };
    }
    case "RESTORE_TO_MESSAGE": {
      const { type: _, operationId: __, ...point } = event;
      return {
        state: { type: "restoring", session, fallback: state.type },
        command: { type: "restore-to-message", ...point, targetBranch },
      };
    }
    case "UNDO":
    case "REDO": {
      const { type: _, operationId: __, ...turn } = event;
      return {
        state: { type: "restoring", session, fallback: state.type },
        command: { type: "change-turn", ...turn },
      };
    }
    default:
      return null;
  }
}

/**
 * Choosing another version during the lookup replaces the target and starts the lookup again.
 * Choosing the same one gives null, so the running lookup goes on.
 */
function whileResolvingOrigin(session: Session, event: Event): Step | null {
  const { targetVersionId } = session;
  if (event.type === "SELECT_VERSION" && event.versionId !== targetVersionId)
    return resolveOrigin(session, event.versionId);
  if (event.type === "ORIGIN_RESOLVED" && targetVersionId !== null)
    return checkOut({ ...session, originBranch: event.branch }, targetVersionId);
  if (event.type !== "ORIGIN_RESOLUTION_FAILED") return null;
  const message =
    "Unable to determine the current Git branch. Version preview was cancelled to avoid switching branches.";
  // Nothing is checked out in this state, so `settle` brings no return command that the notice
  // could overwrite.
  return { ...settle(session), command: { type: "notify-error", message } };
}

function whileCheckingOut(session: Session, event: Event): Step | null {
  // The target becomes what is checked out here and not earlier. If A is shown and the checkout of
  // B fails, the session still names A, and `settle` leads back to it.
  if (event.type === "CHECKOUT_SUCCEEDED")
    return settle({ ...session, checkedOutVersionId: session.targetVersionId });
  return event.type === "CHECKOUT_FAILED" ? settle(session) : null;
}

function whileRestoring({ session, fallback }: StateOf<"restoring">, event: Event): Step | null {
  // A restore begun while closed ends closed, and the session made for it is dropped.
  const fallBack = () => (fallback === "closed" ? { state: closed } : settle(session));
  switch (event.type) {
    case "RESTORE_SUCCEEDED":
      return event.repositoryOutcome === "target-applied" ? { state: closed } : fallBack();
    case "RESTORE_FAILED":
      // A restore can fail after it has left the preview for the branch. The previewed version is
      // then no longer in the folder, so going back to "previewing" would be untrue.
      return event.isOnBranch && fallback === "previewing" ? { state: closed } : fallBack();
    default:
      return null;
  }
}

/** Ends an operation on what is checked out now, or leaves when a window has asked for that. */
function settle(before: Session): Step {
  // Drops a target that wasn't reached: after a failed move from A to B, both fields name A.
  const session = { ...before, targetVersionId: before.checkedOutVersionId };
  if (session.exitIntent.type !== "none") return leave(session);
  // With nothing checked out the origin is cleared, as the user may change branches before the
  // next selection, which looks it up anew.
  return session.checkedOutVersionId === null
    ? { state: { type: "browsing", session: { ...session, originBranch: null } } }
    : { state: { type: "previewing", session } };
}

/**
 * Git has work to do only if a version is checked out; otherwise the app has not left its branch.
 */
function leave(session: Session): Step {
  return session.checkedOutVersionId === null ? { state: closed } : startReturn(session);
}

function resolveOrigin(session: Session, targetVersionId: string): Step {
  return {
    state: { type: "resolving-origin", session: { ...session, targetVersionId } },
    command: { type: "resolve-origin" },
  };
}

/**
 * Only the target is changed. `checkedOutVersionId` goes on naming the version in the folder until
 * the checkout has succeeded.
 */
function checkOut(session: Session, targetVersionId: string): Step {
  return {
    state: { type: "checking-out", session: { ...session, targetVersionId } },
    command: { type: "checkout", ref: targetVersionId, originBranch: session.originBranch },
  };
}

function startReturn(session: Session): Step {
  return {
    state: { type: "returning", session },
    command: { type: "return", ref: session.originBranch ?? "" },
  };
}

/**
 * Takes the whole previous state as the fallback and not just its session, so that a failed switch
 * can put it back unchanged.
 */
function switchBranch(
  appId: number,
  fallback: StateOf<"switching-branch">["fallback"],
  branch: string,
): Step {
  return {
    state: { type: "switching-branch", appId, branch, fallback },
    command: { type: "switch-branch", ref: branch },
  };
}
