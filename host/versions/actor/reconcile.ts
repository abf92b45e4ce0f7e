import type { VersionPreviewSession } from "#bridge/shared/machines/version-preview.ts";
import type { RecoveredRepository } from "../operations/recover-repository.ts";
import { closed, type StateOf, type VersionPreviewState } from "./state.ts";

const returnFirst = "Return to the original branch before continuing.";

/** Where a state that was read from its checkpoint goes, given the repository as it is now. */
export function reconcileAfterRestart(
  state: VersionPreviewState,
  repository: RecoveredRepository,
): VersionPreviewState {
  switch (state.type) {
    case "checking-out":
    case "previewing":
    case "returning":
    case "recovery-required":
      return closeOnOrigin(state.session, repository, "during a version checkout");
    case "switching-branch": {
      const { fallback } = state;
      const wasDetached = fallback.type === "previewing" || fallback.type === "recovery-required";
      if (!wasDetached || repository.branch === state.branch) return closed;
      return closeOnOrigin(fallback.session, repository, "while switching branches");
    }
    case "restoring":
    case "restore-recovery-required":
      return reconcileInterruptedRestore(state, repository);
    default:
      return state;
  }
}

function closeOnOrigin(
  session: VersionPreviewSession,
  { branch }: RecoveredRepository,
  when: string,
): VersionPreviewState {
  if (branch === session.originBranch) return closed;
  const message = `Velkrin Studio restarted ${when}. ${returnFirst}`;
  return { type: "recovery-required", session, error: { message } };
}

function reconcileInterruptedRestore(
  state: StateOf<"restoring" | "restore-recovery-required">,
  repository: RecoveredRepository,
): VersionPreviewState {
  const { session, restoreRecovery } = state;
  if (restoreRecovery && repository.isSound) {
    if (session.checkedOutVersionId === null) return closed;
    return closeOnOrigin(session, repository, "during a version checkout");
  }
  if (state.type === "restore-recovery-required") return state;
  const message =
    "Velkrin Studio restarted during an interrupted version restore. Inspect and repair the repository before continuing.";
  return { type: "restore-recovery-required", session, error: { message }, restoreRecovery };
}
