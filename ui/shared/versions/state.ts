import type {
  VersionPreviewProjectedState,
  VersionPreviewSession,
} from "#bridge/shared/machines/version-preview.ts";
import type { VersionDiffFile } from "./events.ts";
import type { VersionPaneState } from "./pane-store.ts";

type WindowSession = Omit<VersionPreviewSession, "selectedDiffFile"> & {
  selectedDiffFile: VersionDiffFile | null;
};
type WithWindowSession<State> = State extends { session: unknown }
  ? Omit<State, "session"> & { session: WindowSession }
  : State;

/** The host's state with the diff that this window has selected. */
export type VersionPreviewState = WithWindowSession<VersionPreviewProjectedState>;

export const closedVersionPreview: VersionPreviewState = { type: "closed" };

export function mergeVersionPaneState(
  appId: number,
  host: VersionPreviewProjectedState,
  pane: VersionPaneState,
): VersionPreviewState {
  // The host is back at "browsing" when it could not check out the version chosen in the history.
  const hasSelectionFailed =
    host.type === "browsing" && pane.type === "viewing-diff" && pane.paneVisible;
  const diff = pane.type === "viewing-diff" && !hasSelectionFailed ? pane : null;
  switch (host.type) {
    case "resolving-origin":
    case "checking-out":
    case "previewing":
    case "restoring": {
      const { targetVersionId } = host.session;
      // Beside the history the host decides: after a failed checkout it stays on the version before.
      const isDiffVisible =
        diff !== null && (diff.paneVisible || diff.versionId === targetVersionId);
      const selectedDiffFile =
        isDiffVisible && diff.file?.versionId === targetVersionId ? diff.file : null;
      return { ...host, session: { ...host.session, isDiffVisible, selectedDiffFile } };
    }
    // Nothing is checked out, so the pane alone decides.
    case "closed":
    case "browsing":
    case "viewing-diff":
      if (pane.type === "closed") return closedVersionPreview;
      return {
        type: diff ? "viewing-diff" : "browsing",
        session: {
          appId,
          originBranch: null,
          targetVersionId: diff?.versionId ?? null,
          checkedOutVersionId: null,
          exitIntent: { type: "none" },
          selectedDiffFile: diff?.file ?? null,
          isDiffVisible: diff !== null,
        },
      };
    default:
      return host;
  }
}

export interface VersionPreviewCapabilities {
  canRestore: boolean;
  canSelectVersion: boolean;
  canSwitchBranch: boolean;
}

export const noCapabilities: VersionPreviewCapabilities = {
  canRestore: false,
  canSelectVersion: false,
  canSwitchBranch: false,
};
const allCapabilities = { canRestore: true, canSelectVersion: true, canSwitchBranch: true };

const capabilitiesByState: Record<VersionPreviewState["type"], VersionPreviewCapabilities> = {
  browsing: allCapabilities,
  "viewing-diff": allCapabilities,
  previewing: allCapabilities,
  closed: { ...allCapabilities, canSelectVersion: false },
  "resolving-origin": { ...noCapabilities, canSelectVersion: true },
  "recovery-required": { ...noCapabilities, canSwitchBranch: true },
  "checking-out": noCapabilities,
  restoring: noCapabilities,
  returning: noCapabilities,
  "switching-branch": noCapabilities,
};

export const versionPreviewCapabilities = (state: VersionPreviewState) =>
  capabilitiesByState[state.type];

/** The app's folder holds an old version instead of a branch. */
export function isVersionCheckedOut(state: VersionPreviewState): boolean {
  if (state.type === "switching-branch")
    return state.fallback.type === "previewing" || state.fallback.type === "recovery-required";
  return state.type !== "closed" && state.session.checkedOutVersionId !== null;
}

/** The version whose diff is shown, else the old one that is checked out. */
export function selectViewedVersionId(state: VersionPreviewState): string | null {
  const checkedOut = isVersionCheckedOut(state) ? heldSessionOf(state)?.checkedOutVersionId : null;
  return selectDiffTargetVersionId(state) ?? checkedOut ?? null;
}

/** The session that holds what is checked out. */
function heldSessionOf(state: VersionPreviewState) {
  const holder = state.type === "switching-branch" ? state.fallback : state;
  return holder.type === "closed" ? null : holder.session;
}

/**
 * The branch to which the folder returns from an old version, whose own history is shorter and has
 * other numbers; null while it stays on its branch. It is known before the folder leaves the branch.
 */
export function originBranchOf(state: VersionPreviewState): string | null {
  return heldSessionOf(state)?.originBranch ?? null;
}

/** The host is changing the repository. */
export function isVersionPaneTransitioning({ type }: VersionPreviewState): boolean {
  return ["checking-out", "restoring", "returning", "switching-branch"].includes(type);
}

/** The version whose diff the code view shows. */
export function selectDiffTargetVersionId(state: VersionPreviewState): string | null {
  const session = diffSessionOf(state);
  return session?.isDiffVisible ? session.targetVersionId : null;
}

export function selectDiffFile(state: VersionPreviewState): VersionDiffFile | null {
  return diffSessionOf(state)?.selectedDiffFile ?? null;
}

function diffSessionOf(state: VersionPreviewState): WindowSession | null {
  const hasNoDiff = ["returning", "recovery-required"];
  return "session" in state && !hasNoDiff.includes(state.type) ? state.session : null;
}
