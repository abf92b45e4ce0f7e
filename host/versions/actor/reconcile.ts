import type { VersionPreviewSession } from "#bridge/shared/machines/version-preview.ts";
import { closed, type VersionPreviewState } from "./state.ts";

/** Where a state that was read from its checkpoint goes, given the branch that the app is on now. */
export function reconcileAfterRestart(
  state: VersionPreviewState,
  branch: string | null,
): VersionPreviewState {
  if (state.type === "switching-branch") {
    const { fallback } = state;
    const wasDetached = fallback.type === "previewing" || fallback.type === "recovery-required";
    if (!wasDetached || branch === state.branch) return closed;
    return closeOnOrigin(fallback.session, branch, "while switching branches");
  }
  if (state.type === "closed") return state;
  return closeOnOrigin(state.session, branch, "during a version checkout");
}

function closeOnOrigin(
  session: VersionPreviewSession,
  branch: string | null,
  when: string,
): VersionPreviewState {
  if (branch === session.originBranch) return closed;
  const message = `Velkrin Studio restarted ${when}. Return to the original branch before continuing.`;
  return { type: "recovery-required", session, error: { message } };
}
