import { atom } from "jotai";
import type { AppListItem } from "#bridge/contracts/app.ts";
import type { EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";

/**
 * The mode that the user has chosen on this window's home screen; null while it follows the default. The
 * settings hold the newest choice of all windows.
 */
export const homeChatModeAtom = atom<ChatMode | null>(null);

/** Prompts of this window let the model read and change planner cards and scheduled tasks. */
export const includePlannerTasksAtom = atom(false);

export type HomeActionType = "chat" | "research" | "chatProject";

// The composer of the home screen keeps these while the user looks at other screens.
export const homeChatInputValueAtom = atom("");
export const homeSelectedAppAtom = atom<AppListItem | null>(null);
export const homeActionTypeAtom = atom<HomeActionType>("chat");

/** A file that goes with a prompt. */
export interface ChatAttachment {
  file: File;
  type: EncodedAttachment["attachmentType"];
}

/** What is attached in each chat's composer and, under null, in that of the home screen. */
export const composerAttachmentsAtom = atom<ReadonlyMap<number | null, readonly ChatAttachment[]>>(
  new Map(),
);
