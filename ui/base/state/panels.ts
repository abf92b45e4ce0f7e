import { atom } from "jotai";
import type { ChatTabPresentation } from "#bridge/shared/window-sessions.ts";

// What the chat page shows beside the chat. A chat tab remembers all of it (see `chat-tabs`).

export const previewModeAtom = atom<ChatTabPresentation["previewMode"]>("preview");
export const isPreviewOpenAtom = atom(true);
export const isChatPanelHiddenAtom = atom(false);

/** The agent's browser, which can take the place of the preview. */
export const browserTabAtom = atom<"closed" | "behind" | "shown">("closed");

/** Brings a mode of the preview to the front, whatever stands there. */
export const showPreviewModeAtom = atom(
  null,
  (_get, set, mode: ChatTabPresentation["previewMode"]) => {
    set(previewModeAtom, mode);
    set(isPreviewOpenAtom, true);
    set(browserTabAtom, (tab) => (tab === "shown" ? "behind" : tab));
  },
);

/** The chats whose terminal panel was opened or closed. */
export const terminalOpenByChatAtom = atom<ReadonlyMap<number, boolean>>(new Map());

/** Components picked in the preview for the next prompt. */
export const selectedComponentsAtom = atom<ChatTabPresentation["selectedComponents"]>([]);

/** The file in the code view, and the line to show. */
export const selectedCodeFileAtom = atom<ChatTabPresentation["selectedFile"]>(null);
export const editorCursorAtom = atom<ChatTabPresentation["editorCursor"]>(null);

/** Shows a line in the code view, also if its file is open already. */
export const showCodeLineAtom = atom(
  null,
  (_get, set, { appId, path, line }: { appId: number | null; path: string; line: number }) => {
    set(selectedCodeFileAtom, { path, line });
    // Else the file might open where its cursor was before, or stay where it was scrolled to.
    set(editorCursorAtom, { appId, path, lineNumber: line, column: 1 });
  },
);

/** The file whose uncommitted changes the code view shows. */
export const stagedDiffFileAtom = atom<ChatTabPresentation["stagedDiffFile"]>(null);
