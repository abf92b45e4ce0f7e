import type { VersionPreviewSession } from "#bridge/shared/machines/version-preview.ts";
import { closed, type VersionPreviewState } from "./state.ts";

/**
 * Where a state that was read from its checkpoint goes, given the branch that the app is on now. There,
 * nothing is left to return from, whoever has gone there.
 */
export function reconcileAfterRestart(
  state: VersionPreviewState,
  branch: string | null,
): VersionPreviewState {
  if (branch !== null || state.type === "closed") return closed;
  if (state.type !== "switching-branch")
    return recoveryOf(state.session, "during a version checkout");
  const { fallback } = state;
  const wasDetached = fallback.type === "previewing" || fallback.type === "recovery-required";
  return wasDetached ? recoveryOf(fallback.session, "while switching branches") : closed;
}

function recoveryOf(session: VersionPreviewSession, when: string): VersionPreviewState {
  const message = `Morvint Studio restarted ${when}. Return to the original branch before continuing.`;
  return { type: "recovery-required", session, error: { message } };
}
