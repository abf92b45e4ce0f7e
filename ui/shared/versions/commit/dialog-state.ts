// Ties the two commit dialogs of a window to the diff that the code view shows for them.
import { atom } from "jotai";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { showPreviewModeAtom, stagedDiffFileAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

export interface CommitDialogRequest {
  /** The banner above the chat, or the code view. */
  source: "banner" | "editor";
  appId: number;
}

export const isSameRequest = (a: CommitDialogRequest | null, b: CommitDialogRequest): boolean =>
  a?.source === b.source && a.appId === b.appId;

/** The dialog that is open. */
export const commitDialogRequestAtom = atom<CommitDialogRequest | null>(null);
/** The dialog that opens again when the user goes back from a file's diff. */
const stagedDiffReturnToAtom = atom<CommitDialogRequest | null>(null);
/** What the user has typed, by app; both dialogs show it. */
export const commitMessageDraftsAtom = atom<ReadonlyMap<number, string>>(new Map());

export const setCommitDraftAtom = atom(null, (_get, set, appId: number, draft: string | null) =>
  set(commitMessageDraftsAtom, (drafts) =>
    draft === null ? withoutEntry(drafts, appId) : withEntry(drafts, appId, draft),
  ),
);

export const openStagedDiffAtom = atom(
  null,
  (_get, set, { path, returnTo }: { path: string; returnTo: CommitDialogRequest | null }) => {
    set(commitDialogRequestAtom, null);
    set(stagedDiffReturnToAtom, returnTo);
    set(stagedDiffFileAtom, path);
    set(showPreviewModeAtom, "code");
  },
);

export const backFromStagedDiffAtom = atom(null, (get, set) => {
  set(stagedDiffFileAtom, null);
  set(commitDialogRequestAtom, get(stagedDiffReturnToAtom));
  set(stagedDiffReturnToAtom, null);
});

/** Leaves the diff without a way back to the dialog. */
export const leaveStagedDiffAtom = atom(null, (get, set, appId: number | null) => {
  if (appId === null || appId !== get(selectedAppIdAtom)) return;
  set(stagedDiffFileAtom, null);
  set(stagedDiffReturnToAtom, null);
  set(setCommitDraftAtom, appId, null);
});

export const closeCommitDialogAtom = atom(null, (get, set, request: CommitDialogRequest) => {
  for (const holder of [commitDialogRequestAtom, stagedDiffReturnToAtom]) {
    if (!isSameRequest(get(holder), request)) continue;
    set(holder, null);
    set(setCommitDraftAtom, request.appId, null);
  }
});

export const clearCommitDialogStateAtom = atom(null, (_get, set) => {
  set(commitDialogRequestAtom, null);
  set(stagedDiffReturnToAtom, null);
});
