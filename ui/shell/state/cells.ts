import { atom } from "jotai";
import type { ChatTabPresentation } from "#bridge/shared/window-sessions.ts";
import { SettingsSectionId } from "../sidebar/settings/setting-ids.ts";

export const selectedAppIdAtom = atom<number | null>(null);
export const selectedChatIdAtom = atom<number | null>(null);

export const previewModeAtom = atom<ChatTabPresentation["previewMode"]>("preview");

/** The user chose a chat mode in this window, so it no longer follows the default. */
export const hasManuallySelectedChatModeAtom = atom(false);

/** `uploadChatId` opens the help dialog at the upload of that chat. */
export const helpDialogAtom = atom<{ open: boolean; uploadChatId?: number }>({ open: false });

/** The section that the settings page shows. */
export const activeSettingsSectionAtom = atom<SettingsSectionId>(SettingsSectionId.general);
