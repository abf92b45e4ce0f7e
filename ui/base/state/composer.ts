import { atom } from "jotai";
import type { AppListItem } from "#bridge/contracts/app.ts";
import type { EncodedAttachment } from "#bridge/shared/chat-turns/request.ts";

/** The user chose a chat mode in this window, so it no longer follows the default. */
export const hasManuallySelectedChatModeAtom = atom(false);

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
